#pragma once

#include "model/connection/Connection.h"
#include "platform/LatestRequest.h"

#include <QCoroTask>
#include <QObject>

class ConnectionManager;

/// What the user does with saved connections. Questions and failures appear over the window of `view`.
class ConnectionActions final : public QObject {
    Q_OBJECT
public:
    ConnectionActions(ConnectionManager &manager, QWidget *view);

    /// Announces the attempt and how it ends. Ignored while another connect runs.
    QCoro::Task<> connectTo(Connection connection);
    /// The one that `connectTo` is opening.
    const std::optional<Connection> &pendingConnection() const { return m_pendingConnection; }
    void stopConnecting() { m_connectRequest.stop(); }
    /// Without a connection it makes a new one.
    void presentEditor(const std::optional<Connection> &existing);
    QCoro::Task<> confirmAndDelete(Connection connection);
    /// Installs the demo database if need be, and connects to it read-only.
    QCoro::Task<> exploreDemo();

signals:
    void pendingConnectionChanged();

private:
    void setPendingConnection(std::optional<Connection> connection);
    Connection savedDemoConnection(const QString &path);

    ConnectionManager &m_manager;
    QWidget *m_view;
    LatestRequest m_connectRequest;
    std::optional<Connection> m_pendingConnection;
    bool m_isInstallingDemo = false;
};
