#include "settings/SettingsWindow.h"

#include "settings/form/SettingsForm.h"
#include "ui/look/BNThemedView.h"
#include "ui/Commands.h"
#include "ui/FocusOrder.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QButtonGroup>
#include <QKeyEvent>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QTimer>
#include <QToolButton>
#include <QWindow>

using namespace DesignTokens;

static QToolButton *makeTab(const SettingsPane &pane)
{
    auto *tab = new QToolButton;
    describeForReaders(tab,
                       { .role = QAccessible::PageTab,
                         .isSelected = [tab] { return tab->isChecked(); },
                         .press = [tab] { tab->click(); } });
    tab->setAccessibleName(pane.title);
    tab->setText(pane.title);
    tab->setIcon(symbol(pane.symbolName));
    tab->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    tab->setAutoRaise(true);
    tab->setCheckable(true);
    return tab;
}

SettingsWindow::SettingsWindow(const QList<SettingsPane> &panes, QWidget *owner)
    : QWidget(owner, Qt::Window),
      m_tabs(new QButtonGroup(this)),
      m_scrollArea(new QScrollArea)
{
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Settings");
    setMinimumSize(560, 400);
    QRect frame({}, QSize(600, 736).boundedTo(screen()->availableSize() * 0.9));
    frame.moveCenter(screen()->availableGeometry().center());
    setGeometry(frame);
    // A window that belongs to another lies above it for good, and would hide the question that is asked there.
    create(); // `winId` would give each part of that window one of its own
    windowHandle()->setTransientParent(nullptr);

    auto *content = new ChangingView;
    // The bar stands in the margin, unseen while all fits, so that the cards of all panes are equally wide.
    m_scrollArea->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    content->setContentsMargins(24, 20, 24 - Metric::scrollBar, 24);
    m_scrollArea->setFrameShape(QFrame::NoFrame);
    m_scrollArea->setFocusPolicy(Qt::ClickFocus); // so that a click beside a field finishes its edit
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setWidget(content);

    auto *bar = new BNThemedView(Color::windowBackground, Qt::BottomEdge);
    bar->setFixedHeight(48);
    QHBoxLayout *row = flushRow(bar);
    row->setSpacing(4);
    row->addStretch();
    for (int index = 0; index < panes.size(); ++index) {
        m_tabs->addButton(makeTab(panes[index]), index);
        row->addWidget(m_tabs->button(index));
    }
    row->addStretch();
    stackFlush(this, { bar, m_scrollArea });

    connect(m_tabs, &QButtonGroup::idToggled, this, [=, this](int index, bool isChosen) {
        if (!isChosen)
            return;
        m_tabs->button(index)->setFocus();
        content->setContent(panes[index].make());
        m_scrollArea->verticalScrollBar()->setValue(0);
        emit paneChosen(index);
    });

    const auto step
        = [this, count = int(panes.size())](int by) { showPane((m_tabs->checkedId() + by + count) % count); };
    handleCommand(this, Command::previousTab, [step] { step(-1); });
    handleCommand(this, Command::nextTab, [step] { step(1); });
    handleCommand(this, Command::closeTab, [this] { close(); });
    for (const Command command :
         { Command::previousTab, Command::nextTab, Command::closeTab, Command::commandPalette, Command::quit })
        addAction(commandAction(command));
}

void SettingsWindow::showPane(int index) { m_tabs->button(index)->setChecked(true); }

void SettingsWindow::showControl(const QString &name)
{
    const auto controls = findChildren<QWidget *>();
    const auto found = std::ranges::find(controls, name, &QWidget::accessibleName);
    if (found == controls.end())
        return;
    (*found)->setFocus();
    // A new pane is laid out with the next events.
    QTimer::singleShot(0, *found, [this, control = *found] { m_scrollArea->ensureWidgetVisible(control); });
}

bool SettingsWindow::focusNextPrevChild(bool next) { return moveFocusInLayoutOrder(this, next); }

void SettingsWindow::keyPressEvent(QKeyEvent *event) { event->setAccepted(pressFocusedButton(this, *event)); }
