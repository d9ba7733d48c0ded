#include "app/toolbar/ConnectionIndicator.h"

#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"

#include <QBoxLayout>

using namespace DesignTokens;
using enum ConnectionStatusDotView::State;

static QString descriptionOf(const Connection &connection)
{
    const QString environment = rawValue(connection.environment);
    return QString("Connected to %1 (%2) — %3")
        .arg(connection.name, displayName(connection.type), environment.left(1).toUpper() + environment.mid(1));
}

ConnectionIndicator::ConnectionIndicator(const ConnectionManager &connections, QWidget *parent)
    : QWidget(parent),
      m_connections(connections),
      m_status(new ConnectionStatusDotView)
{
    m_status->setMaximumWidth(300);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(Metric::gap, 0, Metric::gap, 0);
    row->addWidget(m_status, 0, Qt::AlignRight);

    notifications().observe(brindleConnecting, this, [this](const ConnectingInfo &info) {
        m_status->setState(connecting, info.connectionName, Color::systemOrange);
    });
    notifications().observe(brindleConnectionFailed, this, [this] {
        if (m_connections.activeConnection())
            showActiveConnection();
        else
            m_status->setState(disconnected, "Connection failed", Color::systemRed);
    });
    notifications().observe(brindleConnected, this, [this] { showActiveConnection(); });
    notifications().observe(brindleDisconnected, this, [this] { showActiveConnection(); });
    const auto refresh = [this] {
        if (m_connections.activeConnection() && !m_connections.isConnecting())
            showActiveConnection();
    };
    connect(&connections, &ConnectionManager::sessionReachChanged, this, refresh);
    notifications().observe(brindleConnectionsChanged, this, refresh);
    settings().observe(UserSettings::showConnectionColorDot, this, refresh);
    showActiveConnection();
}

/// Wide enough for most texts, so that the neighbours stay in place while it changes.
QSize ConnectionIndicator::sizeHint() const { return QWidget::sizeHint().expandedTo({ 136, 0 }); }

void ConnectionIndicator::showActiveConnection()
{
    const std::optional<Connection> &connection = m_connections.activeConnection();
    if (!connection)
        return m_status->setState(disconnected, "Not connected", Color::tertiaryLabel);
    if (m_connections.isSessionLost())
        return m_status->setState(disconnected, "Connection lost", Color::systemRed,
                                  "Lost the connection to " + connection->name);
    if (m_connections.isSessionOutOfReach())
        return m_status->setState(disconnected, "No answer", Color::systemRed, connection->name + " does not answer");
    const bool showsDot = settings().value(UserSettings::showConnectionColorDot);
    m_status->setState(connected, connection->name,
                       showsDot ? std::optional(displayColor(connection->color)) : std::nullopt,
                       descriptionOf(*connection));
}
