#include "sidebar/switcher/ConnectionRow.h"

#include "model/connection/ConnectionDestination.h"
#include "model/connection/SnapshotSummary.h"
#include "sidebar/switcher/ConnectionSummaryView.h"
#include "sidebar/switcher/TwoLineLabel.h"
#include "ui/Labels.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"

#include <QHBoxLayout>
#include <QKeyEvent>
#include <QPainter>
#include <QToolButton>

using namespace DesignTokens;

static QWidget *makeSecondLine(const Connection &connection)
{
    if (connection.managedSnapshot)
        return new TwoLineLabel(summaryOf(*connection.managedSnapshot), Font::caption(), Color::tertiaryLabel);
    auto *address = new ElidedLabel(addressOf(connection), Font::caption(), Color::tertiaryLabel);
    address->setElideMode(Qt::ElideMiddle);
    return address;
}

static QString spokenDetails(const Connection &connection, ConnectionRow::Session session)
{
    const QString state = session == ConnectionRow::Session::connected ? ", connected"
        : session == ConnectionRow::Session::lost                      ? ", connection lost"
                                                                       : "";
    return displayName(connection.type) + ", " + rawValue(connection.environment) + ", " + addressOf(connection)
        + state;
}

ConnectionRow::ConnectionRow(const Connection &connection, Session session, QWidget *parent)
    : QAbstractButton(parent),
      m_connection(connection)
{
    setAccessibleName(connection.name);
    setAccessibleDescription(spokenDetails(connection, session));
    setToolTip(plainToolTip(connection.name));
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::StrongFocus);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);

    auto *texts = new QVBoxLayout;
    texts->setSpacing(3);
    texts->addWidget(new ConnectionSummaryView(connection));
    auto *secondLine = new QHBoxLayout;
    secondLine->setContentsMargins(ConnectionSummaryView::textIndent, 0, 0, 0);
    secondLine->addWidget(makeSecondLine(connection));
    texts->addLayout(secondLine);

    QToolButton *actions = makeSymbolButton("ellipsis", plainToolTip("Actions for " + connection.name));
    connect(actions, &QToolButton::clicked, this,
            [this, actions] { emit menuRequested(actions->mapToGlobal(actions->rect().bottomLeft())); });

    auto *layout = new QHBoxLayout(this);
    layout->setContentsMargins(Metric::gap, Metric::gap, 4, Metric::gap);
    layout->setSpacing(4);
    layout->addLayout(texts, 1);
    if (session == Session::connected) {
        layout->addWidget(new SymbolView("checkmark.circle", Color::accent, 12));
        layout->addWidget(new Label("Connected", Font::caption(), Color::secondaryLabel));
    } else if (session == Session::lost) {
        layout->addWidget(new Label("Connection lost", Font::caption(), Color::systemRed));
    }
    layout->addWidget(actions);
}

void ConnectionRow::paintEvent(QPaintEvent *)
{
    if (!hasFocus() && !underMouse())
        return;
    QPainter painter(this);
    Look::drawPanel(painter, rect(), hasFocus() ? Color::selection : Color::hover, Qt::transparent, Metric::itemRadius);
}

void ConnectionRow::keyPressEvent(QKeyEvent *event)
{
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isReturn && hasFocus()) // and not the button of its actions
        click();
    else
        QAbstractButton::keyPressEvent(event);
}

void ConnectionRow::contextMenuEvent(QContextMenuEvent *event) { emit menuRequested(event->globalPos()); }
