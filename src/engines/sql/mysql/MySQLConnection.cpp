/*
 * Runs one session with a MySQL or MariaDB server: login, statements, results, clean-up and
 * cancelling. Sending a statement and reading its answer are separate steps, so clean-up can be
 * sent without waiting; the answers still owed are listed in m_unanswered and must be read, in
 * order, before that of a later statement. Logging in first tries a server whose certificate is
 * known and otherwise checks it anew. A running statement is ended through a second, short-lived
 * connection, since the handle of the first may be busy. LimitedWaits puts a deadline on the
 * library's waits during login, preparation, clean-up and cancelling.
 */
#include "engines/sql/mysql/MySQLConnection.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/OpenLine.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLColumns.h"
#include "engines/sql/mysql/MySQLErrorText.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "engines/sql/mysql/MySQLServerCheck.h"
#include "model/UserSettings.h"
#include "model/engine/DatabaseError.h"
#include "model/result/LastResult.h"
#include "model/sql/SQLLexer.h"
#include "platform/Log.h"

#include <QHostAddress>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <errmsg.h>
#include <fcntl.h>
#include <mysql.h>
#include <mysqld_error.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// Holds for a login when the user has set no limit, and in any case for preparing, for clean-up
// answers and for the connection beside.
constexpr std::chrono::seconds usualLimit = 10s;
constexpr auto utf8Names = "SET NAMES utf8mb4";

template <typename Value> void setOption(MYSQL *handle, mysql_option option, Value *value)
{
    if (mysql_optionsv(handle, option, value) != 0)
        throw DatabaseError::connectionFailed(QString("The MySQL client library lacks option %1.").arg(option));
}

/// As long as it lives, what the library waits for on this thread ends with the deadline.
class LimitedWaits {
public:
    // Before a login there is no socket yet: duplicating it fails, m_socket stays -1, and the hook
    // supplies the first real one later.
    LimitedWaits(MYSQL *handle, const ConnectDeadline &deadline)
        : m_handle(handle),
          m_deadline(deadline),
          m_rollback(current, this),
          m_watch([this](const std::stop_token &done) { cutWhenOver(done); })
    {
        noteSocket(mysql_get_socket(handle));
        setOption(handle, MARIADB_OPT_IO_WAIT, wait);
    }

    // The order matters. The hook goes first, then assigning an empty thread stops and joins the
    // watcher, and only then is the duplicate closed. Closed earlier, its number could be reused
    // and the watcher might shut down a stranger's socket.
    ~LimitedWaits()
    {
        mysql_optionsv(m_handle, MARIADB_OPT_IO_WAIT, nullptr);
        m_watch = {};
        close(m_socket);
    }

    Q_DISABLE_COPY_MOVE(LimitedWaits)

private:
    /// The library's hook, which takes no context.
    static int wait(my_socket socket, my_bool isRead, int)
    {
        // `current` belongs to the thread that created the object, so the library must be called
        // on that same thread while the hook is installed.
        current->noteSocket(socket);
        return current->m_deadline.waitFor(socket, isRead ? POLLIN : POLLOUT);
    }

    // Only the first valid socket is kept. Shutting down a duplicate ends the connection for the
    // library's descriptor as well, as both refer to one socket.
    void noteSocket(int socket)
    {
        if (m_socket < 0)
            m_socket = fcntl(socket, F_DUPFD_CLOEXEC, 0);
    }

    /// Under TLS the library reads without asking the hook.
    void cutWhenOver(const std::stop_token &done) const
    {
        const FileDescriptor wakeUp(eventfd(0, EFD_CLOEXEC));
        // If the stop was requested before this line, the callback runs at once, so the wake-up
        // cannot be missed. A wake-up means the work is done and the socket is left alone;
        // otherwise the shutdown makes a blocked read return.
        const std::stop_callback onDone(done, [&] { eventfd_write(wakeUp.get(), 1); });
        if (!m_deadline.waitFor(wakeUp.get(), POLLIN))
            shutdown(m_socket, SHUT_RDWR);
    }

    static thread_local LimitedWaits *current;

    MYSQL *m_handle;
    const ConnectDeadline &m_deadline;
    // Puts back the previous `current` at the end, so that one object may live inside the scope of
    // another on the same thread.
    QScopedValueRollback<LimitedWaits *> m_rollback;
    /// A duplicate, because the library closes its own whenever the connection breaks.
    std::atomic<int> m_socket = -1;
    // Declared last because the thread starts during construction and reads the deadline and
    // m_socket, which must exist by then.
    std::jthread m_watch;
};

thread_local LimitedWaits *LimitedWaits::current = nullptr;

// Must run before mysql_real_connect, which acts on these options. A fingerprint decides on TLS:
// with one, encryption is enforced and the server's certificate is compared with it, in place of
// the library's own verification; without one, the line stays open.
void configure(MYSQL *handle, const TrustedMySQLServer &server, const ConnectDeadline &deadline)
{
    const unsigned tcp = MYSQL_PROTOCOL_TCP; // "localhost" would mean a socket file, whatever the port
    const unsigned seconds = unsigned(deadline.remaining().count());
    const unsigned off = 0;
    const my_bool usesTLS = server.fingerprint.has_value();
    const my_bool verifiesItself = false;
    setOption(handle, MYSQL_OPT_PROTOCOL, &tcp);
    setOption(handle, MYSQL_OPT_CONNECT_TIMEOUT, &seconds);
    setOption(handle, MYSQL_SET_CHARSET_NAME, "utf8mb4");
    // Otherwise a server could fetch the user's files, or ask for the password in clear text.
    setOption(handle, MYSQL_OPT_LOCAL_INFILE, &off);
    if (server.isOverheard) {
        // The first method is ours to choose; from there the server leads to that of the user.
        setOption(handle, MYSQL_DEFAULT_AUTH, "mysql_native_password");
        setOption(handle, MARIADB_OPT_RESTRICTED_AUTH, mySQLMethodsOnOpenLine);
    } else {
        setOption(handle, MARIADB_OPT_RESTRICTED_AUTH, mySQLMethods);
    }
    setOption(handle, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &verifiesItself);
    setOption(handle, MYSQL_OPT_SSL_ENFORCE, &usesTLS);
    if (usesTLS)
        setOption(handle, MARIADB_OPT_TLS_PEER_FP, server.fingerprint->constData());
}

using Handle = std::unique_ptr<MYSQL, void (*)(MYSQL *)>;

/// What the login has failed with, if so, stands in the handle.
Handle logInAt(const TrustedMySQLServer &server, const MySQLLogin &login, const ConnectDeadline &deadline)
{
    Handle handle(mysql_init(nullptr), mysql_close);
    if (!handle)
        throw std::bad_alloc();
    configure(handle.get(), server, deadline);
    // Covers the login alone. It is destroyed on return, so later statements may run as long as
    // they need.
    const LimitedWaits limited(handle.get(), deadline);
    // The return value is not needed, as a failure leaves its number in the handle.
    // CLIENT_MULTI_RESULTS lets a CALL return several results, which readAnswer then goes through.
    mysql_real_connect(handle.get(), server.address.toUtf8(), login.user.toUtf8(), login.password.value_or("").toUtf8(),
                       login.database.toUtf8(), unsigned(login.port), nullptr, CLIENT_MULTI_RESULTS);
    // An expired deadline shows up in the library as some broken connection, so the real cause is
    // thrown in its place.
    if (mysql_errno(handle.get()) != 0)
        deadline.throwIfOver();
    return handle;
}

/// Nothing unless its certificate was found good before, and it still shows that one.
std::optional<Handle> logInAtKnownServer(const MySQLLogin &login, const ConnectDeadline &deadline)
{
    // The lookup has to give exactly the one remembered address. A host that resolves to two is
    // therefore checked anew at each login.
    const auto known = login.server->certificate();
    // The host may stand for another server by now.
    if (!known || deadline.lookUp(login.host) != QStringList(known->address))
        return std::nullopt;
    Handle handle = logInAt({ .address = known->address, .fingerprint = known->fingerprint }, login, deadline);
    // An error of the client library, such as a certificate that no longer matches, leads to a new
    // check. One from the server, such as a wrong password, stays in the handle and is reported
    // without a second attempt.
    return isOfMySQLClient(mysql_errno(handle.get())) ? std::nullopt : std::optional(std::move(handle));
}

Handle logIn(const MySQLLogin &login, const ConnectDeadline &deadline)
{
    mysql_thread_init(); // if the library is missing, that is told before the server is dialled
    bool isOverheard = false;
    // Sets isOverheard as a side effect. It stays false for a known server, whose login goes by
    // fingerprint and so over TLS.
    const auto logInAnew = [&] {
        const TrustedMySQLServer server = checkMySQLServer(login, deadline);
        isOverheard = server.isOverheard;
        Handle handle = logInAt(server, login, deadline);
        if (server.fingerprint)
            login.server->trust({ server.address, *server.fingerprint });
        return handle;
    };
    auto known = logInAtKnownServer(login, deadline);
    Handle handle = known ? std::move(*known) : logInAnew();
    // On an open line this error means that the server asked for a method outside
    // mySQLMethodsOnOpenLine, which deserves a clearer message than the library's.
    if (isOverheard && mysql_errno(handle.get()) == CR_PLUGIN_NOT_ALLOWED)
        throw passwordWithheld();
    if (mysql_errno(handle.get()) != 0) {
        throw DatabaseError::connectionFailed(mySQLErrorText(mysql_errno(handle.get()), mysql_error(handle.get())),
                                              mysql_sqlstate(handle.get()));
    }
    return handle;
}

std::optional<QString> peerAddress(int socket)
{
    sockaddr_storage storage {};
    socklen_t size = sizeof storage;
    auto *address = reinterpret_cast<sockaddr *>(&storage);
    if (getpeername(socket, address, &size) != 0)
        return std::nullopt;
    return QHostAddress(address).toString();
}

// A lock timeout gets the lockNotAvailable state, because the server's own state for it is a
// general one. A killed connection is reported by the server rather than the library, yet counts
// as lost all the same.
DatabaseError queryFailure(unsigned code, const char *message, const char *sqlState)
{
    const QString text = mySQLErrorText(code, message);
    const bool isLost = code == CR_SERVER_GONE_ERROR || code == CR_SERVER_LOST || code == CR_SSL_CONNECTION_ERROR
        || code == ER_CONNECTION_KILLED;
    if (code == ER_LOCK_WAIT_TIMEOUT)
        return DatabaseError::queryFailed(text, lockNotAvailable);
    return isLost ? DatabaseError::connectionLost(text, sqlState) : DatabaseError::queryFailed(text, sqlState);
}

// The pattern has no word boundary at its end, so it finds "SET character_set_client = latin1" as
// well as "SET NAMES latin1". It may match too much, which costs one extra SET NAMES.
bool namesCharacterSet(const QString &statement)
{
    static const QRegularExpression characterSet(R"((?i)\b(NAMES|CHARSET|CHARACTER))");
    return SQLLexer::firstWord(statement, DatabaseType::mysql).isWord(u"SET") && statement.contains(characterSet);
}

}

// Preparing sends two statements at once where the server is thought to take that. If the
// connection is lost over it, this is noted in login.server and a second connection is opened that
// waits for each answer. The delegated constructor has finished by then, so the destructor still
// runs if the second login throws.
MySQLConnection::MySQLConnection(const MySQLLogin &login, std::stop_token stop)
    : MySQLConnection(login, ConnectDeadline(userConnectionTimeout().value_or(usualLimit), stop))
{
    if (prepare(stop) || !takesStatementsAhead())
        return;
    login.server->takesStatementsAhead = false;
    open(login, ConnectDeadline(userConnectionTimeout().value_or(usualLimit), stop));
    prepare(stop);
}

// Logs in without preparing the session, which is all that runBeside needs.
MySQLConnection::MySQLConnection(const MySQLLogin &login, const ConnectDeadline &deadline)
    : m_handle(nullptr, mysql_close),
      m_loginForCancelling(login)
{
    open(login, deadline);
}

// The login comes first: if it throws, the handle, number and socket held so far remain as they
// were.
void MySQLConnection::open(const MySQLLogin &login, const ConnectDeadline &deadline)
{
    m_handle = logIn(login, deadline);
    m_sessionID = mysql_thread_id(handle());
    // The duplicate lets cut() act without touching the handle, and the exchange closes the one
    // left from an earlier login.
    close(std::exchange(m_socket, fcntl(mysql_get_socket(handle()), F_DUPFD_CLOEXEC, 0)));
    watchForLostConnection(m_socket);
    // A name may stand for several servers, and on another the session's number is somebody else's.
    m_loginForCancelling.host = peerAddress(m_socket).value_or(login.host);
    // Ending a statement needs no database, and the login would fail if this one had been dropped
    // meanwhile.
    m_loginForCancelling.database.clear();
}

// Returns false only for a lost connection. Other failures are logged and the session is used as
// it is, while an expired deadline or a stop is thrown.
bool MySQLConnection::prepare(const std::stop_token &stop)
{
    const ConnectDeadline deadline(usualLimit, stop);
    const LimitedWaits limited(handle(), deadline);
    try {
        // The login names a collation, which need not be that of new tables, and variables would not compare with them.
        // It comes last: a proxy answers it by itself, and would not show that it takes no statement ahead.
        MySQLPipeline statements(*this, { sessionQuery("connection_id()"), utf8Names });
        const QueryResult listed = statements.next();
        // The server lists its own number for the session, which can differ from the one given at
        // login when a proxy stands between. The client port is noted only if both agree, and
        // endStatement relies on it to recognise the session.
        if (listed.rowCount > 0)
            m_listedNumber = listed.value(0, 2).description().toLongLong();
        if (m_listedNumber == sessionNumber())
            m_clientPort = clientPort(listed);
        // The answer to SET NAMES has to be read too, as its failure would otherwise go unnoticed.
        statements.next();
        return true;
    } catch (const DatabaseError &error) {
        deadline.throwIfOver();
        logError("MySQLEngine", "The session is not prepared: " + error.detail());
        return error.kind() != DatabaseError::Kind::connectionLost;
    }
}

// `number` is SQL, either an expression or digits. The callers read the columns by position: host,
// work, number. A session with a statement text counts as 'Query' whatever its command is called.
QString MySQLConnection::sessionQuery(const QString &number)
{
    return "SELECT HOST, IF(INFO IS NULL, COMMAND, 'Query'), ID FROM information_schema.PROCESSLIST WHERE ID = "
        + number;
}

// The host column reads like "somehost:51234", of which the part after the last colon is taken.
// Without a row the result is empty.
QString MySQLConnection::clientPort(const QueryResult &listed)
{
    return listed.rowCount > 0 ? listed.value(0, 0).description().section(':', -1) : QString();
}

// Closes only the duplicate; the library's own socket goes with m_handle afterwards.
MySQLConnection::~MySQLConnection() { close(m_socket); }

// Answers arrive in the order of the statements. After a quiet ROLLBACK, a SELECT can go out at
// once, but the answer to the ROLLBACK is read first, or it would be taken for that of the SELECT.
// Where nothing may be sent ahead, the old answers are read before sending.
QueryResult MySQLConnection::execute(const QString &sql)
{
    if (!takesStatementsAhead())
        readAnswersLeft();
    send(sql.toUtf8());
    readAnswersLeft();
    return readAnswer();
}

void MySQLConnection::send(const QByteArray &statement)
{
    if (mysql_send_query(handle(), statement.constData(), ulong(statement.size())) != 0)
        throwLastError();
}

// Reads all results of one statement and returns the last that has columns. A CALL with two
// SELECTs yields the second, with resultCount 2 passed on so that the hidden one can be mentioned;
// its closing status has no columns and replaces nothing.
QueryResult MySQLConnection::readAnswer()
{
    // The library forgets a failure only when it sends, and this answer may be to an earlier statement.
    handle()->net.last_errno = 0;
    if (mysql_read_query_result(handle()))
        throwLastError();

    // Also runs when reading throws halfway, so that the next read starts at the answer of the
    // next statement.
    const auto stayInStep = qScopeGuard([this] { skipRemainingResults(); });
    QueryResult answer;
    int resultCount = 0;
    for (;;) {
        if (auto result = readResult()) {
            answer = std::move(*result);
            ++resultCount;
        }
        if (!mysql_more_results(handle()))
            break;
        // Zero means another result is ready, a positive value that it failed.
        if (mysql_next_result(handle()) > 0)
            throwLastError();
    }
    noteHiddenResults(answer, resultCount);
    return answer;
}

// Gives nothing for a statement without columns, such as an UPDATE. Rows are streamed, not stored
// by the library, so they must be read to the end before the connection can serve anything else;
// freeing the source reads off what is left.
std::optional<QueryResult> MySQLConnection::readResult()
{
    const int columnCount = int(mysql_field_count(handle()));
    if (columnCount == 0)
        return std::nullopt;
    const std::unique_ptr<MYSQL_RES, decltype(&mysql_free_result)> source(mysql_use_result(handle()),
                                                                          mysql_free_result);
    if (!source)
        throwLastError();

    QList<ColumnInfo> columns;
    std::vector<ColumnFormat> formats;
    for (const MYSQL_FIELD &field : std::span(mysql_fetch_fields(source.get()), columnCount)) {
        columns << ColumnInfo { QString::fromUtf8(field.name), mySQLTypeName(field), int(columns.size()) };
        formats.push_back(mySQLColumnFormat(field));
    }

    const auto rows = ResultRows::create(std::move(formats));
    std::vector<std::string_view> cells(columnCount);
    while (const MYSQL_ROW row = mysql_fetch_row(source.get())) {
        const ulong *lengths = mysql_fetch_lengths(source.get());
        // The views point into the library's row and hold only until the next fetch. A NULL cell
        // has a null pointer and length 0, which sets it apart from an empty string.
        for (int column = 0; column < columnCount; ++column)
            cells[column] = { row[column], lengths[column] };
        try {
            rows->append(cells);
        } catch (const DatabaseError &) {
            // Comes before the rethrow because freeing the source would otherwise read a possibly
            // huge remainder just to discard it.
            endAtAnyCost(*this);
            throw;
        }
    }
    // A result that breaks off ends like a complete one.
    if (mysql_errno(handle()) != 0)
        throwLastError();
    return QueryResult { .columns = std::move(columns), .rows = rows, .rowCount = rows->count() };
}

// Stops quietly at the first error. A result without columns gives a null pointer here, which
// mysql_free_result accepts.
void MySQLConnection::skipRemainingResults()
{
    while (mysql_more_results(handle()) && mysql_next_result(handle()) == 0)
        mysql_free_result(mysql_use_result(handle()));
}

// Sends without waiting; a failure surfaces in readAnswersLeft, which logs it. The statement is
// listed before it is sent, so the list has an entry for each answer to be read.
void MySQLConnection::runQuietly(const QString &sql)
{
    if (!takesStatementsAhead())
        readAnswersLeft();
    m_unanswered << sql;
    try {
        send(sql.toUtf8());
    } catch (const DatabaseError &) {
        // The connection is lost, and so are the answers.
    }
}

// The reset also undoes the character set of the session, hence the SET NAMES after it. The empty
// entry stands for the answer to the reset, which keeps the list in step with what was sent.
void MySQLConnection::resetQuietly()
{
    readAnswersLeft();
    m_unanswered << QString();
    // The library's own function would wait.
    handle()->methods->db_command(handle(), COM_RESET_CONNECTION, nullptr, 0, true, nullptr);
    runQuietly(utf8Names);
}

// Returns false if any clean-up failed. One failure does not end the loop, since the answers
// behind it still have to be taken off the line. Failed statements are kept for settle.
bool MySQLConnection::readAnswersLeft()
{
    if (m_unanswered.isEmpty())
        return true;
    const ConnectDeadline deadline(usualLimit, {});
    const LimitedWaits limited(handle(), deadline);
    bool haveSucceeded = true;
    for (const QString &sql : std::exchange(m_unanswered, {})) {
        try {
            readAnswer();
        } catch (const DatabaseError &error) {
            logError("MySQLEngine", "Clean-up failed: " + error.detail());
            haveSucceeded = false;
            m_failedQuietly << sql;
        }
    }
    return haveSucceeded;
}

// Gives failed clean-up one more try, then forgets it. The list is taken out before the loop
// because runQuietly may read answers and add to it meanwhile.
void MySQLConnection::settle()
{
    readAnswersLeft();
    for (const QString &sql : std::exchange(m_failedQuietly, {}))
        runQuietly(sql);
    readAnswersLeft();
    m_failedQuietly.clear();
}

// The library reports an error as the largest unsigned number, which the cast turns into -1.
qint64 MySQLConnection::affectedRows() const { return qint64(mysql_affected_rows(handle())); }

// An UPDATE that sets a row to the value it already has affects 0 rows but finds 1. Without an
// info text there is no match and the affected rows are returned.
qint64 MySQLConnection::foundRows() const
{
    // "Rows matched: 1  Changed: 0  Warnings: 0", in the language of the session.
    static const QRegularExpression firstNumber("\\d+");
    const auto match = firstNumber.match(QString::fromUtf8(mysql_info(handle())));
    return match.hasMatch() ? match.captured().toLongLong() : affectedRows();
}

quint64 MySQLConnection::newKey() const { return mysql_insert_id(handle()); }

qint64 MySQLConnection::warningCount() const { return mysql_warning_count(handle()); }

// An error answer carries no status flags, so those in the handle may predate it, for instance
// when a deadlock has rolled the transaction back. The extra statement brings fresh ones.
bool MySQLConnection::isInTransaction()
{
    settle();
    if (mysql_errno(handle()) != 0)
        execute("SHOW WARNINGS LIMIT 0"); // which leaves them there for the user
    return wasInTransaction();
}

// Goes by the flags of the last answer read and asks the server nothing.
bool MySQLConnection::wasInTransaction() const { return serverStatus() & SERVER_STATUS_IN_TRANS; }

// Belongs directly after the statement, because the next answer replaces what was reported. After
// "SET NAMES latin1" the pair character_set_client, latin1 is found and utf8mb4 is set again. The
// texts are copied first, as that execute would overwrite them.
void MySQLConnection::keepUTF8(const QString &statement)
{
    // The server reports the variables that a statement has set, as names and values in turn.
    QByteArrayList reported;
    const char *text = nullptr;
    size_t size = 0;
    for (auto read = mysql_session_track_get_first; read(handle(), SESSION_TRACK_SYSTEM_VARIABLES, &text, &size) == 0;
         read = mysql_session_track_get_next)
        reported << QByteArray(text, qsizetype(size));
    for (qsizetype at = 0; at + 1 < reported.size(); at += 2) {
        const bool isOfSession = reported[at] == "character_set_client" || reported[at] == "character_set_connection"
            || reported[at] == "character_set_results";
        if (isOfSession && reported[at + 1] != "utf8mb4")
            return void(execute(utf8Names));
    }
    // Older servers and some proxies report nothing.
    if (reported.isEmpty() && namesCharacterSet(statement))
        execute(utf8Names);
}

// A USE sent as plain text need not reach the library's own record, which database() reads. The
// server is asked for the name, which avoids parsing the quotes, and selecting it through the
// library brings the record up to date.
void MySQLConnection::followUse(const QString &statement)
{
    if (!SQLLexer::firstWord(statement, DatabaseType::mysql).isWord(u"USE"))
        return;
    const QString name = execute("SELECT DATABASE()").value(0, 0).description();
    if (name != database())
        mysql_select_db(handle(), name.toUtf8());
}

bool MySQLConnection::hasAutocommit() const { return serverStatus() & SERVER_STATUS_AUTOCOMMIT; }

bool MySQLConnection::hasBackslashEscapes() const { return !(serverStatus() & SERVER_STATUS_NO_BACKSLASH_ESCAPES); }

// The flags come from the last answer that carried any, so all callers see the state as of then.
unsigned MySQLConnection::serverStatus() const
{
    unsigned status = 0;
    mariadb_get_infov(handle(), MARIADB_CONNECTION_SERVER_STATUS, &status);
    return status;
}

bool MySQLConnection::isMariaDB() const { return mariadb_connection(handle()); }

// Versions are one number, major * 10000 + minor * 100 + patch: 10.2.4 becomes 100000 + 200 + 4 =
// 100204.
bool MySQLConnection::reusesNumbers() const
{
    return mysql_get_server_version(handle()) < (isMariaDB() ? 100'204 : 80'000);
}

QString MySQLConnection::database() const
{
    const char *name = nullptr;
    mariadb_get_infov(handle(), MARIADB_CONNECTION_SCHEMA, &name);
    return QString::fromUtf8(name);
}

// Leaves this connection's handle alone, as another thread may be waiting in it. The attempt ends
// after the usual limit, or earlier if the connection to be helped hangs up.
void MySQLConnection::runBeside(const std::function<void(MySQLConnection &)> &work) const
{
    const StopWhenHungUp gone(m_socket);
    const ConnectDeadline deadline(usualLimit, gone.token());
    MySQLConnection other(m_loginForCancelling, deadline);
    const LimitedWaits limited(other.handle(), deadline);
    work(other);
}

void MySQLConnection::endStatement(const MayCut &mayCut) const
{
    // A known client port must match the listed one, or nothing is killed. With no port known, the
    // kill goes out only if the session looks idle or is not listed, as behind a proxy that
    // translates the number; a busy one might be somebody else's.
    const auto end = [this](MySQLConnection &other) {
        // Behind a load balancer this may be another server, where the number is that of somebody else's session. A proxy
        // that numbers sessions by itself translates it, unless it passes all on: then it may hit whoever is listed.
        const QueryResult listed = other.execute(sessionQuery(QString::number(m_sessionID)));
        const QString work = listed.rowCount > 0 ? listed.value(0, 1).description() : "Sleep";
        const bool isOurs = !m_clientPort.isEmpty() && clientPort(listed) == m_clientPort;
        if (leaving && leaving->users())
            leaving->users()->noteUndoing(isOurs && work == "Query");
        if (!isOurs && (!m_clientPort.isEmpty() || work != "Sleep"))
            throw DatabaseError::connectionFailed("The server that answers does not list the session.");
        other.execute(QString("KILL QUERY %1").arg(m_sessionID));
    };
    try {
        runBeside(end);
    } catch (const DatabaseError &) {
        // If the statement could not be ended, closing the line is the last resort and needs the
        // caller's consent. The error is passed on either way.
        if (mayCut())
            cut();
        throw;
    }
}

// Works from any thread, since it uses only the duplicate. A read blocked in the library then
// returns with a lost connection.
void MySQLConnection::cut() const { shutdown(m_socket, SHUT_RDWR); }

// Has to come before any further call on the handle, which could overwrite the error.
void MySQLConnection::throwLastError() const
{
    throw queryFailure(mysql_errno(handle()), mysql_error(handle()), mysql_sqlstate(handle()));
}
