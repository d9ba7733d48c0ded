#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"
#include "model/engine/DatabaseError.h"
#include "model/engine/QueryPlan.h"
#include "model/engine/TransactionStatement.h"
#include "platform/sockets/ServerLine.h"

#include <QFuture>
#include <atomic>
#include <functional>
#include <mutex>
#include <stop_token>

class SessionWork;

/// What every engine offers. Engines are held by std::shared_ptr and do their work in order on a queue of their own;
/// failures arrive as DatabaseError where the future is awaited.
///
/// A stop drops a request that still waits and cancels a running one on the server; it then fails with
/// `queryCancelled`, or with `cancelUnconfirmed` when the server did not say that it has ended. Neither asking for a
/// stop nor dropping the engine holds up the calling thread.
class DatabaseEngine : public std::enable_shared_from_this<DatabaseEngine> {
public:
    DatabaseEngine();
    virtual ~DatabaseEngine() = default;

    /// What is under way on this session, and must not be ended unasked.
    SessionWork &work() const { return *m_work; }

    virtual DatabaseType databaseType() const = 0;
    virtual bool isReadOnly() const { return false; }
    /// Whether a text changes nothing, for all that its words tell.
    virtual bool onlyReads(const QString &text) const;

    virtual QFuture<void> connect(std::stop_token stop = {}) = 0;
    /// Stops what runs, then closes. Does nothing without a connection.
    virtual QFuture<void> disconnect() = 0;
    /// Fails with `connectionFailed` when the server or the file has gone. It runs no statement, so the session stays as
    /// the user has left it.
    virtual QFuture<void> checkConnection() = 0;
    virtual QFuture<SchemaInfo> fetchSchema(std::stop_token stop = {}) = 0;

    /// Before it connects: what it reaches the server through, such as a tunnel's connection.
    void setWay(std::shared_ptr<const ServerLine> way) { m_way = std::move(way); }
    /// See `ServerLine`. For any thread: it waits for nothing that runs.
    bool isServerSilent() const { return m_line.isSilent() || (m_way && m_way->isSilent()); }
    void cut() const { m_line.cut(); }
    /// By which the server has greeted this session, or a pooler in its name. Zero where sessions have none.
    qint64 sessionNumber() const { return m_sessionNumber; }
    /// That of the session now, where USE can change it; else empty. For any thread.
    QString database() const
    {
        const std::scoped_lock lock(m_databaseMutex);
        return m_database;
    }
    /// What the user has chosen for the session, such as its database or role: statements that choose it again in another.
    /// For any thread.
    QStringList choices() const
    {
        const std::scoped_lock lock(m_databaseMutex);
        return m_choices;
    }

protected:
    void noteSession(int socket, qint64 number)
    {
        m_line.follow(socket);
        m_sessionNumber = number;
    }
    void noteDatabase(const QString &name)
    {
        const std::scoped_lock lock(m_databaseMutex);
        m_database = name;
    }
    void noteChoices(const QStringList &choices)
    {
        const std::scoped_lock lock(m_databaseMutex);
        m_choices = choices;
    }

private:
    const std::shared_ptr<SessionWork> m_work;
    std::shared_ptr<const ServerLine> m_way;
    ServerLine m_line;
    std::atomic<qint64> m_sessionNumber = 0;
    mutable std::mutex m_databaseMutex;
    QString m_database;
    QStringList m_choices;
};

/// Names one function or procedure; the arguments tell PostgreSQL's overloads apart.
struct RoutineRef {
    enum class Kind { function, procedure };

    Kind kind = Kind::function;
    QString name;
    QString schema;
    QString arguments;
};

/// The rows of one table or view that are to be seen at once.
struct PageQuery {
    QString sql;
    /// Gives the number of rows that there are in all. Empty while nobody needs it.
    QString countSQL {};
    /// Set where `sql` does not sort them: they come in the order in which they are stored, whichever of them are asked for.
    std::optional<SchemaTableKind> inStoredOrderOf {};
};

struct PageAnswers {
    QFuture<QueryResult> page;
    /// Valid only where the count was sent along. Else it is to be asked for once the page has come.
    QFuture<QueryResult> count {};
};

/// What the text of an agent may do.
enum class AgentAccess {
    /// As `executeReadOnly` does. The result says if it lacks what an open transaction has changed.
    reads,
    /// As `executeWhole` does. What opens a transaction of the user ends it first.
    writes,
};

class SQLDatabaseEngine : public DatabaseEngine {
public:
    /// Runs the text as the user wrote it.
    virtual QFuture<QueryResult> execute(QString sql, std::stop_token stop = {}) = 0;
    /// Runs a script and ends at its first failure. MySQL gives one result for each statement; the others take the
    /// text in one piece and give one.
    virtual QFuture<QList<SQLStatementResult>> executeStatements(QString script, std::stop_token stop = {}) = 0;
    /// All or nothing, and a failure names the row at fault. Refused while the user has a transaction open.
    virtual QFuture<void> executeTransaction(QList<TransactionStatement> statements, std::stop_token stop = {}) = 0;
    /// One query that the program has built itself. It sees what the user's open transaction has changed, and its failure
    /// leaves that transaction sound.
    virtual QFuture<QueryResult> executeOwnQuery(QString sql, std::stop_token stop = {}) = 0;
    /// The same for a page of a table. An engine with a server sends the count along, for which the page does not wait. A
    /// stop ends both.
    virtual PageAnswers executePage(PageQuery query, std::stop_token stop = {})
    {
        return { executeOwnQuery(std::move(query.sql), std::move(stop)) };
    }
    /// The plan of one statement. With `analyze` the statement really runs.
    virtual QFuture<QueryPlanResult> explain(QString sql, bool analyze, std::stop_token stop = {}) = 0;

    /// The measured plan of a statement that changes nothing. Of any other the error `isRefusedAsReadOnly`, and nothing has
    /// changed.
    virtual QFuture<QueryPlanResult> analyzeReading(QString sql, std::stop_token stop = {})
    {
        return explainReadOnly(std::move(sql), true, std::move(stop));
    }

    // For the text of an agent in a session of the agents' own.

    /// It may write. While a transaction is open nothing runs. Nor does the text leave one open: that is rolled back, and a
    /// failure.
    virtual QFuture<QueryResult> executeWhole(QString sql, std::stop_token stop = {}) = 0;
    /// The rows of a statement that changes nothing. Of any other the error `isRefusedAsReadOnly`.
    virtual QFuture<QueryResult> executeReading(QString sql, std::stop_token stop = {})
    {
        return executeReadOnly(std::move(sql), std::move(stop));
    }

    // For an agent who works beside the user, in a session apart: with the database, the role and the search path of this
    // one, but without its temporary tables and its settings. It begins in its turn among the requests of this session,
    // whose next ones do not wait for it where there is a server.

    virtual QFuture<QueryResult> executeBeside(QString sql, AgentAccess access, std::stop_token stop = {}) = 0;
    virtual QFuture<QueryPlanResult> explainBeside(QString sql, bool analyze, AgentAccess access,
                                                   std::stop_token stop = {})
        = 0;
    /// Does `work`, which blocks, as one that may write: for what an agent writes through another engine to the same
    /// database.
    virtual QFuture<void> lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop = {}) = 0;
    /// Whether the user waits here for what an agent does: beside, or through that engine. The server is asked, in another
    /// session.
    virtual QFuture<bool> waitsForAgent(const SQLDatabaseEngine &agent, bool isWriting, std::stop_token stop = {}) = 0;

    // For text that nobody has checked, as from a model or an agent: one statement, which leaves data, files, locks
    // and sessions as they were. Only the database's own stored functions and views can still reach further.

    virtual QFuture<QueryResult> executeReadOnly(QString sql, std::stop_token stop = {}) = 0;
    /// A change of rows is never run, and MySQL does not even plan one.
    virtual QFuture<QueryPlanResult> explainReadOnly(QString sql, bool analyze, std::stop_token stop = {}) = 0;

    /// The schema as given, with the functions and procedures of all its entries. However many those are, the server is
    /// asked once.
    virtual QFuture<SchemaInfo> fetchRoutines(SchemaInfo schema, std::stop_token stop = {}) = 0;
    virtual QFuture<QString> fetchRoutineSource(RoutineRef routine, std::stop_token stop = {}) = 0;
};

/// Marks the MongoDB engine.
class DocumentDatabaseEngine : public DatabaseEngine { };
