#pragma once

#include "engines/sql/SessionsBeside.h"
#include "engines/sql/mysql/MySQLReadOnly.h"
#include "model/engine/EngineQueue.h"
#include "model/engine/UserTransactionState.h"

/// The engine for MySQL and MariaDB.
class MySQLEngine final : public SQLDatabaseEngine, public UserTransactionState {
public:
    /// Through a tunnel, `connection` names the tunnel's end and `certificateHost` the saved host.
    MySQLEngine(const Connection &connection, std::optional<QString> password,
                const std::optional<QString> &certificateHost = {});
    explicit MySQLEngine(MySQLLogin login) : m_login(std::move(login)) { }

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
    QFuture<QueryResult> executeReading(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeBeside(QString sql, AgentAccess access, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainBeside(QString sql, bool analyze, AgentAccess access,
                                           std::stop_token stop = {}) override;
    QFuture<void> lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop = {}) override;
    QFuture<bool> waitsForAgent(const SQLDatabaseEngine &agent, bool isWriting, std::stop_token stop = {}) override;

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
    [[nodiscard]] auto beginUsersText();
    /// See `choices`.
    QStringList choicesMade() const;
    friend SessionsBeside<MySQLEngine>;
    using Use = SessionsBeside<MySQLEngine>::Use;
    std::shared_ptr<MySQLEngine> sessionFor(Use use);
    MySQLLikeness likeness() const;
    /// Calls `run(MySQLConnection &, std::stop_token)` in a new session like this one. It is begun in a turn of this session,
    /// which then goes on.
    template <typename Run> auto runBeside(Use use, std::stop_token stop, Run run);
    /// The same in the one that is kept for reading. Whoever is no agent sees this session busy meanwhile.
    template <typename Read> auto readBeside(const QString &sql, std::stop_token stop, Read read);
    /// Queues `read(connection, arguments...)`, which a stop may cancel at any point.
    template <typename Read, typename... Arguments>
    auto readCatalog(std::stop_token stop, Read read, Arguments... arguments);

    const MySQLLogin m_login;
    Leaving m_leaving { &work() };
    std::optional<MySQLConnection> m_connection;
    /// Where the login has led, as the server writes it: it may have made the name lower case.
    QString m_firstDatabase;
    bool m_beganWithAutocommit = true;
    /// The latest text of the user has failed, or the server has warned of something. They may still ask for it, but not
    /// once tables have been read there.
    bool m_hasWarnings = false;
    /// See `MySQLConnection`.
    std::atomic<qint64> m_listedNumber = 0;
    /// Of a session apart.
    MySQLReader m_reader;
    SessionsBeside<MySQLEngine> m_beside;
    EngineQueue m_queue { *this, "MySQL" };
};
