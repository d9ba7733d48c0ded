#include "terminal/TerminalToolbarView.h"

#include "model/NotificationNames.h"
#include "terminal/presets/ClientScript.h"
#include "ui/Labels.h"

#include <QBoxLayout>
#include <QMenu>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

static QWidget *makePresetMenu(const QUuid &sessionID)
{
    QPushButton *button = makeSmallButton("Connect via…");
    button->setObjectName("bn.terminal.toolbar.presetMenu");
    button->setFont(Font::caption());
    button->setFlat(true);
    button->setFocusPolicy(Qt::TabFocus); // the keyboard stays in the terminal, where the client starts
    button->setMenu(new QMenu(button));
    for (const CliPreset preset : allCases<CliPreset>()) {
        button->menu()->addAction("Connect via " + rawValue(preset), [sessionID, preset] {
            notifications().post(brindleTerminalRunCommand, { sessionID, rawValue(preset) });
        });
    }
    return button;
}

TerminalToolbarView::TerminalToolbarView(const QUuid &sessionID, const QString &connectionName, bool showsCloseButton)
    : BNThemedView(Color::controlBackground, Qt::BottomEdge)
{
    setFixedHeight(28);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(6, 0, 6, 0);
    row->setSpacing(Metric::gap);
    row->addWidget(makePresetMenu(sessionID));
    row->addWidget(new ElidedLabel(connectionName, Font::caption(), Color::tertiaryLabel), 1);
    if (showsCloseButton) {
        QToolButton *close = makeSymbolButton("xmark", "Hide drawer");
        close->setObjectName("bn.terminal.drawer.close");
        connect(close, &QToolButton::clicked, [] { notifications().post(brindleTerminalToggleDrawer); });
        row->addWidget(close);
    }
}
