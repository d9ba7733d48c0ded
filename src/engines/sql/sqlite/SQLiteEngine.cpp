/*
 * Runs the requests for one SQLite file one after another on m_queue. connect() opens the file,
 * enters the engine in openFiles and sets up a watch that notices when the file is moved or
 * replaced. Most requests then go through run(), which checks watch and connection, ties a stop to
 * an interrupt and turns SQLite's errors into DatabaseErrors. runBeside() adds a second connection
 * for the time of one request. When a lock is held, waitForLock() uses openFiles to find other
 * engines on the same file and stops their agents.
 */
#include "engines/sql/sqlite/SQLiteEngine.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/sqlite/SQLiteCatalog.h"
#include "engines/sql/sqlite/SQLiteExecution.h"
#include "model/engine/RequestOwner.h"
#include "platform/files/FileIdentity.h"

#include <QElapsedTimer>
#include <QFileInfo>
#include <map>
#include <thread>

using namespace std::chrono_literals;
using enum DatabaseError::Kind;

namespace {

/// Another program may be in the middle of a write. A stop does not end this wait, so it is short.
constexpr std::chrono::milliseconds longestLockWait = 3s;

// SQLite's own message would not lead to the cause in two cases: a folder in which the log cannot
// be created, and a log that does not fit the file beside it.
QString reasonOf(const SQLiteError &error, const QString &path)
{
    const QFileInfo file(path);
    const bool lacksLog = error.extendedCode() == SQLITE_READONLY_DIRECTORY
        || (error.code() == SQLITE_CANTOPEN && file.isReadable() && !QFileInfo(file.path()).isWritable());
    if (lacksLog)
        return QString("SQLite needs a log beside this file, and the folder %1 cannot be written. Copy the file to "
                       "another folder.")
            .arg(file.path());
    if (error.code() == SQLITE_CORRUPT && QFile::exists(path + "-wal"))
        return "The file is damaged, or it was replaced while another program had it open. Close that program and "
               "connect again.";
    return error.message();
}

/// The engines of this program, to find those that have a file open: by whatever name, and also if they have attached it.
struct OpenFiles {
    // The pointer is weak, so that being listed here does not keep an engine alive.
    struct Session {
        std::weak_ptr<SQLiteEngine> engine;
        QSet<QByteArray> files;
    };
    // Guards the sessions, which the threads of several engines use.
    std::mutex mutex;
    std::map<const SQLiteEngine *, Session> sessions;

    void add(const SQLiteConnection &connection, const std::shared_ptr<SQLiteEngine> &engine)
    {
        const std::lock_guard lock(mutex);
        // Engines do not sign off when they go, so their entries are cleared whenever another one
        // connects.
        std::erase_if(sessions, [](const auto &entry) { return entry.second.engine.expired(); });
        sessions.insert_or_assign(engine.get(), Session { engine, filesOf(connection) });
    }
    // Needed after each request, since ATTACH and DETACH change which files a session has open.
    void refresh(const SQLiteConnection &connection, const SQLiteEngine *engine)
    {
        const std::lock_guard lock(mutex);
        sessions[engine].files = filesOf(connection);
    }
    // The engine of that connection is among the result too. The shared pointers keep the others
    // alive while the caller works with them.
    QList<std::shared_ptr<SQLiteEngine>> sharedWith(const SQLiteConnection &connection)
    {
        const std::lock_guard lock(mutex);
        const QSet<QByteArray> files = filesOf(connection);
        QList<std::shared_ptr<SQLiteEngine>> found;
        for (const auto &[key, session] : sessions) {
            if (auto alive = session.engine.lock(); alive && session.files.intersects(files))
                found << std::move(alive);
        }
        return found;
    }
    static QSet<QByteArray> filesOf(const SQLiteConnection &connection)
    {
        QSet<QByteArray> files;
        // Number 0 is "main", 1 is "temp", and attached databases follow; a null name ends the
        // list.
        for (int number = 0; const char *name = sqlite3_db_name(connection.handle(), number); ++number) {
            const char *path = sqlite3_db_filename(connection.handle(), name);
            if (path && *path) // else it is in memory or temporary
                files << fileIdentity(path);
        }
        return files;
    }
};
/// Never destroyed: an engine's thread may outlast the statics.
OpenFiles &openFiles = *new OpenFiles;

template <typename Run> QueryResult measured(Run run)
{
    QElapsedTimer timer;
    timer.start();
    QueryResult result = run();
    result.executionTime = double(timer.nsecsElapsed()) / 1e9;
    return result;
}

// SQLite gives each step an id and the id of its parent, with parents before their children. A
// step with the id 2 and the parent 0 finds no level for 0 and gets -1 + 1 = 0. One with the
// parent 2 then gets level 1 and is indented by two blanks.
QueryPlanResult readPlan(SQLiteConnection &connection, const QString &sql)
{
    const QueryResult plan = SQLiteExecution::runReadOnly(connection, "EXPLAIN QUERY PLAN " + sql);
    const auto number = [&plan](qsizetype row, const char *column) {
        return plan.value(row, plan.columnIndex(column).value()).description().toInt();
    };
    const int detail = plan.columnIndex("detail").value();
    QHash<int, int> levels;
    QStringList lines;
    for (qsizetype row = 0; row < plan.rowCount; ++row) {
        const int level = levels.value(number(row, "parent"), -1) + 1;
        levels[number(row, "id")] = level;
        lines << QString(2 * level, ' ') + plan.value(row, detail).description();
    }
    return { QueryPlanResult::Kind::text, lines.join('\n') };
}

}

SQLiteEngine::SQLiteEngine(QString filePath, PassphraseProvider passphraseProvider, bool readOnly)
    : m_filePath(std::move(filePath)),
      m_passphraseProvider(std::move(passphraseProvider)),
      m_isReadOnly(readOnly)
{
}

// Gives nothing only for SQLITE_NOTADB, which is the answer both to a wrong key and to an
// encrypted file without one, so that open() can try something else. Every other SQLiteError is
// final and becomes a DatabaseError.
std::optional<SQLiteConnection> SQLiteEngine::openWith(const QString &passphrase, int cipherVersion) const
{
    using enum SQLiteConnection::Mode;
    try {
        // The key must be set before anything is read, and checkReadable() is what shows whether
        // it fits. Foreign keys must be turned on for each connection, since SQLite does not keep
        // that setting in the file.
        SQLiteConnection connection(m_filePath, m_isReadOnly ? readOnly : readWriteCreate);
        if (!passphrase.isEmpty())
            connection.setKey(passphrase, cipherVersion);
        connection.setBusyTimeout(longestLockWait);
        SQLiteFileWatch::prepareToRead(connection);
        connection.checkReadable();
        if (!m_isReadOnly)
            connection.execute("PRAGMA foreign_keys = ON");
        // Nothing of ours is then only in the log when somebody copies the file, or overwrites it.
        sqlite3_wal_autocheckpoint(connection.handle(), 1);
        return connection;
    } catch (const SQLiteError &error) {
        if (error.code() == SQLITE_NOTADB)
            return std::nullopt;
        throw DatabaseError::connectionFailed(reasonOf(error, m_filePath));
    }
}

// runBeside() comes here as well, so the provider is asked for the passphrase again for each
// connection that is opened beside the session's.
SQLiteConnection SQLiteEngine::open() const
{
    if (!m_passphraseProvider) {
        if (auto connection = openWith({}))
            return std::move(*connection);
        throw DatabaseError::connectionFailed("The file is no SQLite database, or it is encrypted and needs its key.");
    }
    const QString passphrase = m_passphraseProvider().value_or("");
    if (passphrase.isEmpty())
        throw DatabaseError::connectionFailed("Encrypted SQLite requires a passphrase");
    // A wrong version looks just like a wrong key. A file that needs version 3 thus fails with 4
    // and opens at the second attempt.
    for (int cipherVersion = 4; cipherVersion >= 1; --cipherVersion) {
        if (auto connection = openWith(passphrase, cipherVersion))
            return std::move(*connection);
    }
    // If the file opens without a key, the passphrase was not wrong but needless.
    throw DatabaseError::connectionFailed(openWith({}) ? "The file is not encrypted. Turn off “Encrypted (SQLCipher)”."
                                                       : "Invalid SQLite encryption key");
}

QFuture<void> SQLiteEngine::connect(std::stop_token stop)
{
    // Whatever an earlier connect() left is closed first, which also clears the mark of a lost
    // file. The engine is entered in openFiles before waitForLock() can be called, as that
    // searches there.
    return m_queue.run(stop, [this](std::stop_token) {
        close();
        m_connection = open();
        openFiles.add(*m_connection, std::static_pointer_cast<SQLiteEngine>(shared_from_this()));
        // SQLite keeps one busy handler for each connection, so this replaces the timeout that
        // openWith() has set.
        sqlite3_busy_handler(m_connection->handle(), waitForLock, this);
        m_watch.emplace(*m_connection, weak_from_this());
        if (m_watch->hasLostFile()) {
            close();
            // All programs go by the log's index, which describes the old file until the last of them has closed it.
            throw DatabaseError::connectionFailed(
                "The file was replaced while another program had it open. Close that program and connect again.");
        }
    });
}

int SQLiteEngine::waitForLock(void *engine, int attempt)
{
    // An agent that reads for long in a session of its own would make the user's change fail.
    const auto &self = *static_cast<SQLiteEngine *>(engine);
    // Only a wait of the user's stops agents. Agents that wait for each other run into the limit
    // below.
    if (!self.m_isForAgent) {
        for (const auto &other : openFiles.sharedWith(*self.m_connection)) {
            if (other.get() != &self)
                other->m_queue.stopAgents();
        }
    }
    // SQLite counts the attempts from 0, and 3 s / 10 ms is 300. The attempts 0 to 299 ask it to
    // try again; at 300 it gives up with SQLITE_BUSY.
    constexpr auto pause = 10ms;
    std::this_thread::sleep_for(pause);
    return attempt < longestLockWait / pause;
}

QFuture<void> SQLiteEngine::disconnect()
{
    // The stop comes before close() is queued, so that it ends the work ahead of close() and not
    // close() itself. The empty token keeps callers from cancelling it.
    m_queue.stopAll();
    return m_queue.run({}, [this](std::stop_token) { close(); });
}

void SQLiteEngine::close()
{
    // The watch was made from the connection, so it goes first.
    m_watch.reset();
    m_connection.reset();
    m_hasLostFile = false;
}

// The way to the session's connection. The work gets it only if the file is still the one that was
// opened; a SQLiteError from the work becomes the kind of failure that the caller names, while a
// DatabaseError passes as it is.
template <typename Work> auto SQLiteEngine::run(std::stop_token stop, DatabaseError::Kind failure, Work work)
{
    // Read while the request is being made, as its turn may come when another owner is set.
    // waitForLock() later goes by the copy in m_isForAgent.
    const bool isForAgent = requestOwner == RequestOwner::agent;
    return m_queue.run(stop, [this, failure, isForAgent, work = std::move(work)](std::stop_token stop) {
        m_isForAgent = isForAgent;
        // close() clears the mark, so it is set afterwards. It then stays until the next connect()
        // or disconnect(), and requests until then hear that the file is gone, not merely that
        // there is no connection.
        if (m_watch && m_watch->hasLostFile()) {
            close();
            m_hasLostFile = true;
        }
        if (m_hasLostFile)
            throw DatabaseError::connectionFailed(
                "The file has been moved, replaced or deleted. Connect again to go on.");
        if (!m_connection)
            throw DatabaseError::notConnected();
        // A guard, because a script that fails halfway may still have written or attached
        // something.
        const auto noteChanges = qScopeGuard([this] {
            m_watch->noteOwnChanges();
            openFiles.refresh(*m_connection, this);
        });
        // Lives only as long as the work, so that a late stop does not interrupt the next request.
        const CancelOnStop cancel(stop, [this] { m_connection->interrupt(); });
        try {
            return work(*m_connection, stop);
        } catch (const SQLiteError &error) {
            throw failure == schemaFetchFailed ? DatabaseError::schemaFetchFailed(error.message())
                                               : DatabaseError::queryFailed(error.message());
        }
    });
}

QFuture<void> SQLiteEngine::checkConnection()
{
    // run() does the actual check: it throws if the file is lost or nothing is connected.
    return run({}, queryFailed, [this](SQLiteConnection &, std::stop_token) {
        if (!m_isReadOnly)
            m_watch->copyPausedLog();
    });
}

QFuture<SchemaInfo> SQLiteEngine::fetchSchema(std::stop_token stop)
{
    return run(stop, schemaFetchFailed,
               [](SQLiteConnection &connection, std::stop_token) { return SQLiteCatalog::readSchema(connection); });
}

QueryResult SQLiteEngine::runText(SQLiteConnection &connection, const QString &sql, const std::stop_token &stop)
{
    // The text is searched, not parsed, so a comment with this word counts too. The watch must
    // know before the script runs.
    if (sql.contains("journal_mode", Qt::CaseInsensitive))
        m_watch->expectNewMode();
    return measured([&] { return SQLiteExecution::runScript(connection, sql, stop); });
}

QFuture<QueryResult> SQLiteEngine::execute(QString sql, std::stop_token stop)
{
    return run(stop, queryFailed, [this, sql](SQLiteConnection &connection, std::stop_token stop) {
        return runText(connection, sql, stop);
    });
}

QFuture<QList<SQLStatementResult>> SQLiteEngine::executeStatements(QString script, std::stop_token stop)
{
    return run(stop, queryFailed, [this, script](SQLiteConnection &connection, std::stop_token stop) {
        // One result for the whole script, however many statements it has.
        return QList { SQLStatementResult { script, runText(connection, script, stop) } };
    });
}

QFuture<void> SQLiteEngine::executeTransaction(QList<TransactionStatement> statements, std::stop_token stop)
{
    return run(stop, queryFailed, [statements](SQLiteConnection &connection, std::stop_token stop) {
        SQLiteExecution::runTransaction(connection, statements, stop);
    });
}

QFuture<QueryResult> SQLiteEngine::executeOwnQuery(QString sql, std::stop_token stop) { return execute(sql, stop); }

// Waits for a lock only as long as an agent may, and reports a held lock as such. Other errors
// pass unchanged.
QueryResult SQLiteEngine::runForAgent(SQLiteConnection &connection, const QString &sql, const std::stop_token &stop)
{
    connection.setBusyTimeout(agentsLockWait);
    try {
        return runText(connection, sql, stop);
    } catch (const DatabaseError &error) {
        if (error.sqlState() != QString::number(SQLITE_BUSY))
            throw;
        throw lockIsHeld(error);
    }
}

QFuture<QueryResult> SQLiteEngine::executeWhole(QString sql, std::stop_token stop)
{
    return run(stop, queryFailed, [this, sql](SQLiteConnection &connection, std::stop_token stop) {
        return runForAgent(connection, sql, stop);
    });
}

// The work gets a connection of its own to the same file, so it sees neither temporary tables nor
// uncommitted changes of the session. It still takes the session's turn in the queue, and the
// connection closes when it ends.
template <typename Work> auto SQLiteEngine::runBeside(std::stop_token stop, Work work)
{
    return run(stop, queryFailed, [this, work](SQLiteConnection &session, std::stop_token stop) {
        SQLiteConnection connection = open();
        // A new connection starts without this setting, and would allow what the session forbids.
        if (session.isWritingForbidden())
            connection.execute("PRAGMA query_only = 1");
        // The interrupt in run() reaches only the session's connection, not this one.
        const CancelOnStop cancel(stop, [&connection] { connection.interrupt(); });
        return work(connection, stop);
    });
}

QFuture<QueryResult> SQLiteEngine::executeBeside(QString sql, AgentAccess access, std::stop_token stop)
{
    return runBeside(stop, [=, this](SQLiteConnection &connection, std::stop_token stop) {
        if (access == AgentAccess::reads)
            return measured([&] { return SQLiteExecution::runReadOnly(connection, sql); });
        QueryResult result = runForAgent(connection, sql, stop);
        // The number is 0 until a connection has inserted a row. As this one is new, any other
        // number comes from this script and not from an earlier insert.
        if (const qint64 row = sqlite3_last_insert_rowid(connection.handle()))
            result.newKey = "last_insert_rowid() is " + QString::number(row);
        return result;
    });
}

// The flag and the access are ignored: EXPLAIN QUERY PLAN never runs the statement, and readPlan()
// reads only.
QFuture<QueryPlanResult> SQLiteEngine::explainBeside(QString sql, bool, AgentAccess, std::stop_token stop)
{
    return runBeside(stop, [sql](SQLiteConnection &connection, std::stop_token) { return readPlan(connection, sql); });
}

// Goes to the queue directly and not through run(), so the work gets its turn even without a
// connection.
QFuture<void> SQLiteEngine::lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop)
{
    return m_queue.run(stop, std::move(work));
}

QFuture<bool> SQLiteEngine::waitsForAgent(const SQLDatabaseEngine &, bool, std::stop_token)
{
    return QtFuture::makeReadyFuture(false);
}

// On the session's own connection, so unlike executeBeside() it sees temporary tables and changes
// not yet committed.
QFuture<QueryResult> SQLiteEngine::executeReadOnly(QString sql, std::stop_token stop)
{
    return run(stop, queryFailed, [sql](SQLiteConnection &connection, std::stop_token) {
        return measured([&] { return SQLiteExecution::runReadOnly(connection, sql); });
    });
}

QFuture<QueryPlanResult> SQLiteEngine::explain(QString sql, bool, std::stop_token stop)
{
    return run(stop, queryFailed,
               [sql](SQLiteConnection &connection, std::stop_token) { return readPlan(connection, sql); });
}

// explain() already reads only, so there is nothing to add.
QFuture<QueryPlanResult> SQLiteEngine::explainReadOnly(QString sql, bool analyze, std::stop_token stop)
{
    return explain(sql, analyze, stop);
}

// SQLite stores no routines, so the schema comes back as it was, and the source below is empty.
QFuture<SchemaInfo> SQLiteEngine::fetchRoutines(SchemaInfo schema, std::stop_token stop)
{
    return m_queue.run(stop, [schema](std::stop_token) { return schema; });
}

QFuture<QString> SQLiteEngine::fetchRoutineSource(RoutineRef, std::stop_token stop)
{
    return m_queue.run(stop, [](std::stop_token) { return QString(); });
}
