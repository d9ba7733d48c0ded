#include "sidebar/switcher/ConnectionSwitcherView.h"

#include "sidebar/switcher/ConnectionListView.h"
#include "sidebar/switcher/ConnectionSummaryView.h"
#include "ui/Labels.h"
#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/feedback/ProgressBarView.h"
#include "ui/overlays/Popover.h"

#include <QHBoxLayout>
#include <QPainter>
#include <QToolButton>

using namespace DesignTokens;

namespace {

constexpr int radius = 8;
constexpr int leastHeight = 52;

QWidget *makeNote(const QString &text)
{
    auto *note = new QWidget;
    auto *layout = new QHBoxLayout(note);
    layout->setContentsMargins(2, 0, 0, 0);
    layout->setSpacing(10);
    layout->addWidget(new SymbolView("externaldrive.connected.to.line.below", Color::secondaryLabel, 18));
    layout->addWidget(new ElidedLabel(text, Font::bodyMedium()), 1);
    return note;
}

QString spokenSummary(const Connection &connection)
{
    return QStringList { connection.name, displayName(connection.type), rawValue(connection.environment) }.join(", ");
}

}

ConnectionSwitcherView::ConnectionSwitcherView(QWidget *parent)
    : QAbstractButton(parent),
      m_layout(new QHBoxLayout(this)),
      m_lostMark(new SymbolView("exclamationmark.triangle.fill", Color::systemRed, 14)),
      m_chevron(new SymbolView("chevron.up.chevron.down", Color::secondaryLabel, 14)),
      m_stopButton(makeSymbolButton("stop.fill", "Stop Connecting")),
      m_progressBar(new ProgressBarView(this))
{
    setAccessibleName("Choose connection");
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    m_layout->setContentsMargins(10, Metric::gap, 10, Metric::gap);
    m_layout->addStrut(leastHeight - 2 * Metric::gap);
    m_layout->addWidget(m_lostMark);
    m_layout->addWidget(m_chevron);
    m_layout->addWidget(m_stopButton);
    m_stopButton->setIcon(symbol("stop.fill", Color::systemRed));
    connect(m_stopButton, &QAbstractButton::clicked, this, &ConnectionSwitcherView::stopRequested);
    connect(this, &QAbstractButton::clicked, this, &ConnectionSwitcherView::showList);
    setState({});
}

void ConnectionSwitcherView::setState(State state)
{
    m_state = std::move(state);
    const auto &active = m_state.activeConnection;
    delete m_summary;
    if (m_state.pendingConnection)
        m_summary = makeNote("Connecting to " + m_state.pendingConnection->name + "…");
    else
        m_summary = active ? new ConnectionSummaryView(*active) : makeNote("Choose a connection");
    m_layout->insertWidget(0, m_summary, 1, Qt::AlignVCenter);
    m_summary->show();
    const bool isConnecting = m_state.pendingConnection.has_value();
    m_lostMark->setVisible(m_state.isActiveLost && !isConnecting);
    m_chevron->setVisible(!isConnecting);
    m_stopButton->setVisible(isConnecting);
    isConnecting ? m_progressBar->startAnimating() : m_progressBar->stopAnimating();
    setAccessibleDescription(active ? spokenSummary(*active) + (m_state.isActiveLost ? ", connection lost" : "")
                                    : "Not connected");
    if (m_list)
        m_list->setConnections(m_state.connections, active, m_state.isActiveLost, m_state.unreadableFile);
}

void ConnectionSwitcherView::showList()
{
    if (m_list && m_list->isVisible())
        return;
    m_list = new ConnectionListView(m_addedActions);
    m_list->setConnections(m_state.connections, m_state.activeConnection, m_state.isActiveLost, m_state.unreadableFile);
    auto *popover = new Popover(m_list, Popover::Kind::Arrow, this);
    popover->setAttribute(Qt::WA_DeleteOnClose);

    const auto closeAndForward = [this, popover](auto listSignal, auto ownSignal) {
        connect(m_list, listSignal, popover, &QWidget::close);
        connect(m_list, listSignal, this, ownSignal);
    };
    closeAndForward(&ConnectionListView::connectionSelected, &ConnectionSwitcherView::connectionSelected);
    closeAndForward(&ConnectionListView::editRequested, &ConnectionSwitcherView::editRequested);
    closeAndForward(&ConnectionListView::deleteRequested, &ConnectionSwitcherView::deleteRequested);
    closeAndForward(&ConnectionListView::addRequested, &ConnectionSwitcherView::addRequested);
    connect(m_list, &ConnectionListView::closeRequested, popover, &QWidget::close);

    popover->showAt(this, rect());
    m_list->setFocus();
}

/// While the list is open Qt sends no hover events, and a part of the button would stay tinted.
void ConnectionSwitcherView::leaveEvent(QEvent *) { update(); }

void ConnectionSwitcherView::resizeEvent(QResizeEvent *)
{
    const int thickness = m_progressBar->height();
    m_progressBar->setGeometry(radius, height() - thickness - 1, width() - 2 * radius, thickness);
}

void ConnectionSwitcherView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const bool showsFocus = hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange);
    Look::drawPanel(painter, rect(), Color::controlFace, showsFocus ? Color::accent : Color::controlBorder, radius);
    if (isDown() || underMouse())
        Look::drawPanel(painter, rect(), isDown() ? Color::pressed : Color::hover, Qt::transparent, radius);
}
