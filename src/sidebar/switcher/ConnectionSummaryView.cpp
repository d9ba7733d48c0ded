#include "sidebar/switcher/ConnectionSummaryView.h"

#include "sidebar/switcher/TwoLineLabel.h"
#include "ui/look/DatabaseEngineIcon.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/controls/ConnectionStatusDotView.h"

#include <QHBoxLayout>

using namespace DesignTokens;

ConnectionSummaryView::ConnectionSummaryView(const Connection &connection, QWidget *parent) : QWidget(parent)
{
    auto *badges = new QHBoxLayout;
    badges->setSpacing(6);
    const bool isSnapshot = connection.managedSnapshot.has_value();
    badges->addWidget(new ElidedLabel(isSnapshot ? "SNAPSHOT" : displayName(connection.type),
                                      isSnapshot ? Font::footnoteSemibold() : Font::caption(), Color::secondaryLabel));
    badges->addWidget(new Label(isSnapshot ? "LOCAL" : QString(rawValue(connection.environment)).toUpper(),
                                Font::footnoteSemibold(), displayColor(connection.environment)));
    badges->addStretch();

    auto *texts = new QVBoxLayout;
    texts->setSpacing(3);
    texts->addWidget(new TwoLineLabel(connection.name, Font::bodyMedium()));
    texts->addLayout(badges);

    auto *layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(textIndent - logoSize);
    layout->addWidget(new SymbolView(engineSymbolName(connection.type), engineTint(connection.type), logoSize));
    layout->addLayout(texts, 1);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
}
