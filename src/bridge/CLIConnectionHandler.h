#pragma once

#include "connections/ConnectionManager.h"
#include "connections/PasswordNeeded.h"
#include "drift/check/DriftChecker.h"
#include "wire/ConnectRecords.h"

/// Makes what `brin` has found the window's connection: a saved one that fits, else a new one. The
/// project that comes with it is checked for drift.
class CLIConnectionHandler final : public QObject {
    Q_OBJECT
public:
    explicit CLIConnectionHandler(ConnectionManager &connectionManager, DriftChecker &drift, QObject *parent = nullptr);

    /// Never fails: the response says what went wrong. A stop ends it, and takes its question back. While there is one,
    /// `question` refers to it.
    QCoro::Task<CLIConnectResponse> handle(CLIConnectRequest request, std::stop_token stop,
                                           std::shared_ptr<std::weak_ptr<const void>> question);

signals:
    /// A request's connection has become the active one.
    void opened();
    /// It has not, as no password came with the request and none is saved.
    void passwordNeeded(const Connection &connection, const PasswordNeeded &reason, const Asker &brin);

private:
    QCoro::Task<> openSaved(Connection connection, ConnectOptions options);
    QCoro::Task<> openNew(Connection connection, ConnectOptions options);
    QCoro::Task<> connectTo(Connection connection, ConnectOptions options);

    ConnectionManager &m_connectionManager;
    DriftChecker &m_drift;
};
