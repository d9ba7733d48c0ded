#pragma once

#include "connections/ConnectionManager.h"
#include "drift/check/DriftChecker.h"
#include "wire/ConnectRecords.h"

/// Makes what `brin` has found the window's connection: a saved one that fits, else a new one. The
/// project that comes with it is checked for drift.
class CLIConnectionHandler final : public QObject {
    Q_OBJECT
public:
    explicit CLIConnectionHandler(ConnectionManager &connectionManager, QObject *parent = nullptr);

    /// Never fails: the response says what went wrong.
    QCoro::Task<CLIConnectResponse> handle(CLIConnectRequest request);

    DriftChecker &drift() { return m_drift; }

signals:
    /// A request's connection has become the active one.
    void opened();

private:
    QCoro::Task<Connection> openSaved(Connection connection, ConnectionSecrets secrets);
    QCoro::Task<Connection> openNew(Connection connection, ConnectionSecrets secrets);

    ConnectionManager &m_connectionManager;
    DriftChecker m_drift;
};
