#pragma once

#include "engines/sql/sqlite/SQLiteFileWatch.h"
#include "model/engine/EngineQueue.h"
#include "model/sqlite/SQLiteConnection.h"

/// The engine for one SQLite file, plain or encrypted with SQLCipher.
class SQLiteEngine final : public SQLDatabaseEngine {
public:
    /// Asked at each connect, on the engine's queue, so it may block.
    using PassphraseProvider = std::function<std::optional<QString>()>;

    /// A file is taken to be encrypted when there is a provider. Unless `readOnly`, a missing file is created.
    explicit SQLiteEngine(QString filePath, PassphraseProvider passphraseProvider = {}, bool readOnly = false);

    DatabaseType databaseType() const override { return DatabaseType::sqlite; }
    bool isReadOnly() const override { return m_isReadOnly; }

    QFuture<void> connect(std::stop_token stop = {}) override;
    QFuture<void> disconnect() override;
    QFuture<void> checkConnection() override;
    QFuture<SchemaInfo> fetchSchema(std::stop_token stop = {}) override;

    QFuture<QueryResult> execute(QString sql, std::stop_token stop = {}) override;
    QFuture<QList<SQLStatementResult>> executeStatements(QString script, std::stop_token stop = {}) override;
    QFuture<void> executeTransaction(QList<TransactionStatement> statements, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeOwnQuery(QString sql, std::stop_token stop = {}) override;
    /// The statement never runs: SQLite cannot measure one.
    QFuture<QueryPlanResult> explain(QString sql, bool analyze, std::stop_token stop = {}) override;
    QFuture<QueryResult> executeWhole(QString sql, std::stop_token stop = {}) override;
    // These keep the session busy, since a file has one lock for all.
    QFuture<QueryResult> executeBeside(QString sql, AgentAccess access, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainBeside(QString sql, bool analyze, AgentAccess access,
                                           std::stop_token stop = {}) override;
    QFuture<void> lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop = {}) override;
    /// Does not ask: a statement of the user that meets a lock ends agents by itself.
    QFuture<bool> waitsForAgent(const SQLDatabaseEngine &agent, bool isWriting, std::stop_token stop = {}) override;

    QFuture<QueryResult> executeReadOnly(QString sql, std::stop_token stop = {}) override;
    QFuture<QueryPlanResult> explainReadOnly(QString sql, bool analyze, std::stop_token stop = {}) override;

    // SQLite has no stored routines.
    QFuture<SchemaInfo> fetchRoutines(SchemaInfo schema, std::stop_token stop = {}) override;
    QFuture<QString> fetchRoutineSource(RoutineRef routine, std::stop_token stop = {}) override;

private:
    SQLiteConnection open() const;
    /// Nothing when the file cannot be read that way.
    std::optional<SQLiteConnection> openWith(const QString &passphrase, int cipherVersion = 0) const;
    void close();
    /// Queues `work(connection, stop)`, which a stop interrupts, and reports SQLite's errors as `failure`.
    template <typename Work> auto run(std::stop_token stop, DatabaseError::Kind failure, Work work);
    /// The same with a connection of its own.
    template <typename Work> auto runBeside(std::stop_token stop, Work work);
    /// SQLite calls it, again and again, while another connection holds a lock that the running statement needs.
    static int waitForLock(void *engine, int attempt);
    QueryResult runText(SQLiteConnection &connection, const QString &sql, const std::stop_token &stop);
    QueryResult runForAgent(SQLiteConnection &connection, const QString &sql, const std::stop_token &stop);

    const QString m_filePath;
    const PassphraseProvider m_passphraseProvider;
    const bool m_isReadOnly;
    std::optional<SQLiteConnection> m_connection;
    std::optional<SQLiteFileWatch> m_watch;
    bool m_hasLostFile = false;
    /// Of the running request.
    bool m_isForAgent = false;
    EngineQueue m_queue { *this, "SQLite" };
};
