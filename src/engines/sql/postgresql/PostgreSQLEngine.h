#pragma once

#include "engines/sql/SessionsBeside.h"
#include "engines/sql/postgresql/PostgreSQLTransaction.h"
#include "model/engine/DatabaseEngine.h"
#include "model/engine/EngineQueue.h"
#include "model/engine/UserTransactionState.h"

/// PostgreSQL through libpq, on one connection. A connection that the server drops is not opened again by itself.
class PostgreSQLEngine final : public SQLDatabaseEngine, public UserTransactionState {
public:
    /// Through a tunnel `connection` names the tunnel's address, and `certificateHost` the host that the user saved.
    PostgreSQLEngine(Connection connection, std::optional<QString> password,
                     std::optional<QString> certificateHost = std::nullopt);
    explicit PostgreSQLEngine(PostgreSQLLogin login) : m_login(std::move(login)) { }

    DatabaseType databaseType() const override { return DatabaseType::postgresql; }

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
    QFuture<QueryResult> executeWhole(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeBeside(QString sql, AgentAccess access, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainBeside(QString sql, bool analyze, AgentAccess access,
                                           std::stop_token stop = {}) override;
    QFuture<void> lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop = {}) override;
    QFuture<bool> waitsForAgent(const SQLDatabaseEngine &agent, bool isWriting, std::stop_token stop = {}) override;

    QFuture<QueryResult> executeReadOnly(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainReadOnly(QString sql, bool analyze, std::stop_token stop = {}) override;

    QFuture<SchemaInfo> fetchRoutines(SchemaInfo schema, std::stop_token stop = {}) override;
    QFuture<QString> fetchRoutineSource(RoutineRef routine, std::stop_token stop = {}) override;

    /// Of this session. For any thread.
    bool hasTLS() const { return m_hasTLS; }
    /// See `PostgreSQLLogin`.
    const QString &sessionName() const { return m_login.sessionName; }

    // For copying rows from one database to another. These transactions stay open from call to call, so the caller
    // needs an engine of its own, and rolls back after a failure.

    /// Until `rollback`, all queries see one state of the database, and values in a form that no setting changes.
    QFuture<void> beginReadOnlySnapshot(std::chrono::milliseconds statementTimeout,
                                        std::chrono::milliseconds lockTimeout, std::stop_token stop = {});
    /// A transaction that writes, and reads values in that same form.
    QFuture<void> begin(std::stop_token stop = {});
    QFuture<void> commit(std::stop_token stop = {});
    /// Does nothing without a connection or a transaction.
    QFuture<void> rollback();
    /// Rows are dropped.
    QFuture<void> executeCommand(QString sql, std::stop_token stop = {});
    /// One query, in the transaction that is open. Numerics and geometry stay the text that came.
    QFuture<QueryResult> queryPreservingNumerics(QString sql, std::stop_token stop = {});
    /// The same in a read-only transaction of its own, with the settings of a snapshot. For the program's own queries.
    QFuture<QueryResult> executeReadOnlyPreservingNumerics(QString sql, std::stop_token stop = {});

private:
    /// Runs `work(PostgreSQLConnection &, std::stop_token)` in its turn, or fails with `notConnected`.
    template <typename Work> auto dispatchOnQueue(std::stop_token stop, Work work);
    friend SessionsBeside<PostgreSQLEngine>;
    using Use = SessionsBeside<PostgreSQLEngine>::Use;
    std::shared_ptr<PostgreSQLEngine> sessionFor(Use use);
    /// Of such a session, on its queue.
    PostgreSQLConnection &connectionApart(const std::stop_token &stop);
    /// Calls `run(PostgreSQLConnection &, std::stop_token)` there.
    template <typename Run> auto runApart(Use use, std::stop_token stop, Run run);
    /// The same, begun in a turn of this session, which `run` also gets the likeness of.
    template <typename Run> auto runBeside(AgentAccess access, std::stop_token stop, Run run);
    /// To be held while the user's text runs, which may begin a transaction and choose settings.
    [[nodiscard]] auto beginUsersText(PostgreSQLConnection &connection, const QString &sql);
    /// For whatever comes next: a count still under way is ended.
    PostgreSQLConnection &freeConnection();
    /// Calls `read(PostgreSQLTransaction &, std::stop_token)` with a read-only one. An agent reads beside one of the user's
    /// that would remember it.
    template <typename Read> auto runReadOnly(std::stop_token stop, Read read, const QStringList &settings = {});

    const PostgreSQLLogin m_login;
    Leaving m_leaving { &work() };
    std::atomic<bool> m_hasTLS = false;
    /// Touched only on the queue.
    std::optional<PostgreSQLConnection> m_connection;
    bool m_mayHaveNewChoices = false;
    /// The transaction of a page that has arrived, while the count behind it has not.
    std::unique_ptr<PostgreSQLTransaction> m_counting;
    QString m_countSQL;
    /// Of a session apart.
    std::chrono::system_clock::time_point m_lastUse;
    SessionsBeside<PostgreSQLEngine> m_beside;
    EngineQueue m_queue { *this, "brindle.libpq" };
};
