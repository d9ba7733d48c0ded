#pragma once

#include "engines/sql/mysql/MySQLReadOnly.h"
#include "model/engine/EngineQueue.h"
#include "model/engine/UserTransactionState.h"

/// The engine for MySQL and MariaDB.
class MySQLEngine final : public SQLDatabaseEngine, public UserTransactionState {
public:
    /// Through a tunnel, `connection` names the tunnel's end and `certificateHost` the saved host.
    MySQLEngine(const Connection &connection, std::optional<QString> password,
                const std::optional<QString> &certificateHost = {});

    DatabaseType databaseType() const override { return DatabaseType::mysql; }

    /// Of this session. For any thread.
    bool hasTLS() const { return m_login.server->certificate().has_value(); }

    QFuture<void> connect(std::stop_token stop = {}) override;
    QFuture<void> disconnect() override;
    QFuture<void> checkConnection() override;
    QFuture<SchemaInfo> fetchSchema(std::stop_token stop = {}) override;

    QFuture<QueryResult> execute(QString sql, std::stop_token stop = {}) override;
    QFuture<QList<SQLStatementResult>> executeStatements(QString script, std::stop_token stop = {}) override;
    QFuture<void> executeTransaction(QList<TransactionStatement> statements, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeOwnQuery(QString sql, std::stop_token stop = {}) override;
    PageAnswers executePage(PageQuery query, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explain(QString sql, bool analyze, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> analyzeReading(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeWhole(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeBeside(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainBeside(QString sql, std::stop_token stop = {}) override;
    QFuture<void> lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop = {}) override;

    // These run in a session of their own, so also while the engine is not connected.
    QFuture<QueryResult> executeReadOnly(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainReadOnly(QString sql, bool analyze, std::stop_token stop = {}) override;

    QFuture<SchemaInfo> fetchRoutines(SchemaInfo schema, std::stop_token stop = {}) override;
    QFuture<QString> fetchRoutineSource(RoutineRef routine, std::stop_token stop = {}) override;

private:
    /// Throws `notConnected`.
    MySQLConnection &connection();
    /// For the program's own queries, which need not wait for the answers that are left.
    MySQLConnection &unsettledConnection();
    /// To be held while the user's text runs, which may begin a transaction and change the database.
    [[nodiscard]] auto noteStateAfterwards();
    /// With the database that is in use now.
    MySQLLogin loginHere() const;
    /// Runs `run(MySQLConnection &, std::stop_token)` on a connection of its own, while this one rests.
    template <typename Run> auto runBeside(std::stop_token stop, Run run);
    /// Queues `read(connection, arguments...)`, which a stop may cancel at any point.
    template <typename Read, typename... Arguments>
    auto readCatalog(std::stop_token stop, Read read, Arguments... arguments);

    const MySQLLogin m_login;
    Leaving m_leaving { &work() };
    std::optional<MySQLConnection> m_connection;
    MySQLReader m_reader;
    EngineQueue m_queue { *this, "MySQL" };
};
