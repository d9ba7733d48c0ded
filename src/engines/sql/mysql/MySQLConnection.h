#pragma once

#include "engines/sql/Leaving.h"
#include "engines/sql/mysql/MySQLLogin.h"
#include "model/result/QueryResult.h"

#include <stop_token>

class ConnectDeadline;
struct st_mysql;

/// One session with a MySQL or MariaDB server. It is synchronous and takes no locks: its owner uses it from one
/// queue, `endStatement` excepted. Failures are thrown as DatabaseError.
class MySQLConnection {
public:
    explicit MySQLConnection(const MySQLLogin &login, std::stop_token stop = {});
    ~MySQLConnection();
    Q_DISABLE_COPY_MOVE(MySQLConnection)

    /// One statement. Of the several results of a CALL, the last with columns is the answer, and says so.
    QueryResult execute(const QString &sql);
    /// For putting a setting back, without waiting for the answer. It fails only with the connection, and the setting is
    /// gone with that.
    void runQuietly(const QString &sql);
    /// Makes the session like a new one, without variables, locks and a transaction, in the same way.
    void resetQuietly();
    /// False if a statement of these has failed.
    bool readAnswersLeft();
    /// Comes before whatever depends on those settings. A stop may have hit one: that is put back again.
    void settle();
    /// Takes it back if the latest statement, which was this one, chose another character set, as dumps do: our texts
    /// stay UTF-8.
    void keepUTF8(const QString &statement);
    /// If the latest statement, which was this one, chose another database, `database` gives that also where the server does
    /// not tell of it, as older ones and some proxies.
    void followUse(const QString &statement);

    /// The rows that the latest statement changed. An UPDATE does not change one that holds the new values already.
    qint64 affectedRows() const;
    /// The rows that it inserted, deleted or found to update, changed or not.
    qint64 foundRows() const;
    /// That the latest INSERT has made, or the first of several. Zero after other statements.
    quint64 newKey() const;
    qint64 warningCount() const;
    bool hasWarnings() const { return warningCount() > 0; }
    /// Asks the server only after a failure, which brings no new status, though a deadlock ends the transaction.
    bool isInTransaction();
    /// As of the last statement that succeeded. Nothing is sent, so its warnings and row count stay.
    bool wasInTransaction() const;
    bool hasAutocommit() const;
    /// False under the SQL mode NO_BACKSLASH_ESCAPES.
    bool hasBackslashEscapes() const;
    bool isMariaDB() const;
    /// A server that was started anew counts on from the rows that it still has.
    bool reusesNumbers() const;
    /// The one that is in use now. Nothing is sent.
    QString database() const;
    /// The latest SET ROLE that succeeded.
    QString roleChoice;
    /// The server has rolled back a transaction that the user has yet to end.
    bool hasLostTransaction = false;
    /// Whether the user has made the session read-only.
    bool isReadOnly = false;
    int socket() const { return m_socket; }
    qint64 sessionNumber() const { return qint64(m_sessionID); }
    /// By which the server itself lists the session. A proxy may have greeted it with another.
    qint64 listedNumber() const { return m_listedNumber; }
    /// Of its engine, which outlives it.
    const Leaving *leaving = nullptr;

    /// On a short connection of its own, without a database, so that this session keeps its state.
    void runBeside(const std::function<void(MySQLConnection &)> &work) const;

    // From any thread
    /// Ends the running statement through a second connection. Throws DatabaseError when that does not reach the server,
    /// and this one is cut if that may be.
    void endStatement(const MayCut &mayCut) const;
    void cut() const;

private:
    friend class MySQLPipeline;

    MySQLConnection(const MySQLLogin &login, const ConnectDeadline &deadline);
    void open(const MySQLLogin &login, const ConnectDeadline &deadline);
    /// What a session needs before its first statement. False if the connection was cut over it.
    bool prepare(const std::stop_token &stop);

    bool takesStatementsAhead() const { return m_loginForCancelling.server->takesStatementsAhead; }
    void send(const QByteArray &statement);
    /// Of the statement that was sent first.
    QueryResult readAnswer();

    st_mysql *handle() const { return m_handle.get(); }
    unsigned serverStatus() const;
    /// For the port from which the session came to the server. It tells the session from one of the same number on another
    /// server. The text and the host do not: inside a procedure, function or trigger the list shows another text, and the
    /// host of its definer.
    static QString sessionQuery(const QString &number);
    /// Empty for a session that the server does not list.
    static QString clientPort(const QueryResult &listed);
    /// Nothing for a result without columns.
    std::optional<QueryResult> readResult();
    void skipRemainingResults();
    [[noreturn]] void throwLastError() const;

    std::unique_ptr<st_mysql, void (*)(st_mysql *)> m_handle;
    MySQLLogin m_loginForCancelling;
    quint64 m_sessionID = 0;
    qint64 m_listedNumber = 0;
    QString m_clientPort;
    QStringList m_unanswered;
    QStringList m_failedQuietly;
    /// A duplicate, because the library closes its own whenever the connection breaks.
    int m_socket = -1;
};
