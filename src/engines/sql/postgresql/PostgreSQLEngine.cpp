/*
 * Carries out requests to a PostgreSQL server as tasks on one queue, which keeps the blocking
 * calls on the single connection in order. Work on that connection usually enters through one
 * place, which first gives up a count that is still running. Work for an agent can go to further
 * engines of the same class, with queues and connections of their own. A page may leave its
 * transaction behind in a member, from which a later task takes the count. Connecting has to come
 * first, as work on the session fails without a connection.
 */
#include "engines/sql/postgresql/PostgreSQLEngine.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/postgresql/PostgreSQLAgentText.h"
#include "engines/sql/postgresql/PostgreSQLCatalog.h"
#include "engines/sql/postgresql/PostgreSQLExecution.h"
#include "engines/sql/postgresql/PostgreSQLPlans.h"
#include "engines/sql/postgresql/PostgreSQLReadOnly.h"
#include "engines/sql/postgresql/PostgreSQLTransaction.h"
#include "engines/sql/postgresql/WaitingForLocks.h"
#include "model/engine/RequestOwner.h"
#include "model/sql/SQLLexer.h"
#include "platform/Log.h"

using namespace std::chrono_literals;
using Access = PostgreSQLTransaction::Access;
using Decoding = PostgreSQLTypes::Decoding;
using Stop = const std::stop_token &;

namespace {

/// Values travel as text, whose form these decide. And compiling a query of many lookups takes longer than running it.
/// An extension's "=" is found only on the search path: elsewhere citext keys would be compared as text, without a word.
const QStringList settingsForCopying {
    "SET LOCAL DateStyle = ISO",
    "SET LOCAL IntervalStyle = postgres",
    "SET LOCAL TimeZone = 'UTC'",
    "SET LOCAL bytea_output = hex",
    "SET LOCAL extra_float_digits = 3",
    "SET LOCAL lc_monetary = 'C'",
    "SET LOCAL jit = off",
    "SELECT pg_catalog.set_config('search_path', pg_catalog.concat_ws(', ', "
    "nullif(pg_catalog.current_setting('search_path'), ''), extnamespace::pg_catalog.regnamespace), true) "
    "FROM pg_catalog.pg_extension WHERE extname IN ('citext', 'ltree')",
};

/// For texts that go back to the server, as the keys of edited rows do. In another style it writes "CST" for the time of
/// Shanghai and reads it as that of Chicago, and with fewer digits two numbers look alike.
const QStringList writesExactly { "SET LOCAL DateStyle = ISO", "SET LOCAL extra_float_digits = 1" };

/// Otherwise a scan of a large table begins where the latest one has stopped, such as a count that was cancelled, and
/// several workers give their rows in whatever order they find them.
/// A filter could be answered from an index for the first pages and from the table for later ones. But a view may need its
/// indexes.
QStringList readsAsStored(SchemaTableKind kind)
{
    // SET LOCAL is undone at the end of the transaction, or on going back to a savepoint before
    // it. executePage relies on the latter for its count.
    QStringList settings { "SET LOCAL synchronize_seqscans = off", "SET LOCAL max_parallel_workers_per_gather = 0" };
    if (kind != SchemaTableKind::view)
        settings << "SET LOCAL enable_indexscan = off" << "SET LOCAL enable_indexonlyscan = off";
    return settings;
}

/// All that the user has set: see `choices`. Nobody is told of a role in the list of settings, and a pooler sets the name of
/// the session there, which the next one must not take over.
constexpr auto choicesQuery = R"(
SELECT 'SET SESSION AUTHORIZATION ' || pg_catalog.quote_ident(session_user)
FROM pg_catalog.pg_stat_activity WHERE pid = pg_catalog.pg_backend_pid() AND usename <> session_user
UNION ALL
SELECT 'SET ROLE ' || pg_catalog.quote_ident(pg_catalog.current_setting('role'))
WHERE pg_catalog.current_setting('role') <> 'none'
UNION ALL
SELECT pg_catalog.format('SET %s = %s', name, CASE WHEN name = 'search_path' AND setting <> '' THEN setting
                                                   ELSE pg_catalog.quote_literal(setting) END)
FROM pg_catalog.pg_settings
WHERE source = 'session' AND name <> 'client_encoding' AND setting <> $1 AND setting IS DISTINCT FROM reset_val)";

QStringList choicesMade(PostgreSQLConnection &connection, const QString &sessionName)
{
    // Each row is a whole statement, such as SET ROLE editor. The session's own name is the
    // query's $1, so a setting that equals it is not taken for a choice of the user.
    QStringList choices;
    const QueryResult made = connection.runStatement(choicesQuery, {}, { sessionName }).result;
    for (qsizetype row = 0; row < made.rows->count(); ++row)
        choices << fromUtf8(made.rows->bytes(row, 0));
    return choices;
}

QueryResult resultOfQuery(const PostgreSQLConnection::Reply &reply)
{
    if (!reply.isQuery)
        throw DatabaseError::queryFailed("The statement is not a query.");
    return reply.result;
}

/// In one trip, and without a trace.
QueryResult readAlone(PostgreSQLConnection &connection, const QStringList &settings, const QString &sql, Stop stop,
                      Decoding decoding = Decoding::forDisplay)
{
    PostgreSQLTransaction transaction(connection, Access::readOnly, stop, settings);
    transaction.send(sql);
    transaction.sendEnd();
    return resultOfQuery(transaction.receive(stop, decoding));
}

constexpr auto missingRight = "42501";

/// Some may add a row and not read it, and a table with rules may give none back.
bool isRefusedForItsAnswer(const DatabaseError &error)
{
    static const QStringList refusals { missingRight, "0A000" };
    return refusals.contains(error.sqlState());
}

/// What its transaction runs, which asks for the row in the same breath.
QString withAnswer(const TransactionStatement &statement)
{
    return statement.storedRow ? statement.sql + ' ' + statement.storedRow->query : statement.sql;
}

/// Gives the number of changed rows.
qint64 receiveChange(PostgreSQLTransaction &transaction, const TransactionStatement &statement, Stop stop)
{
    const PostgreSQLConnection::Reply reply = transaction.receive(stop);
    if (statement.storedRow)
        statement.storedRow->answer = std::make_shared<const QueryResult>(reply.result);
    else if (reply.isQuery)
        throw DatabaseError::queryFailed("A statement that returns rows cannot be part of this transaction.");
    return reply.affectedRowCount;
}

/// For a row that may not be given back. The line has to be waited for each time.
qint64 runAskingIfAllowed(PostgreSQLTransaction &transaction, const TransactionStatement &statement, Stop stop)
{
    QString refusal;
    try {
        // After an error the server refuses further statements until the transaction goes back to
        // a savepoint. With one before each statement, a refused question undoes only that
        // statement and not the changes before it.
        transaction.sendAside("SAVEPOINT asking");
        transaction.send(withAnswer(statement));
        return receiveChange(transaction, statement, stop);
    } catch (const DatabaseError &error) {
        if (!statement.storedRow || !isRefusedForItsAnswer(error))
            throw;
        refusal = error.sqlState();
    }
    transaction.sendAside("ROLLBACK TO asking");
    transaction.send(statement.sql);
    // A missing right with 1 changed row gives an answer that sets only the count, 1. The other
    // refusal with 1 changed row gives null, and 0 changed rows give a count of 0 in both cases.
    // Null here therefore means that something was changed but could not be given back.
    const qint64 changedRows = transaction.receive(stop).affectedRowCount;
    // The count still tells a row that the user may not read from one that a trigger or a rule has kept out.
    statement.storedRow->answer = refusal == missingRight || changedRows == 0
        ? std::make_shared<const QueryResult>(QueryResult { .rowCount = changedRows })
        : nullptr;
    return changedRows;
}

/// What the names of sessions beside this one end in.
constexpr auto agents = "-agent", watchers = "-watch";

// Together sends the changes without waiting in between. One by one waits for each reply and puts
// a savepoint before each change.
enum class Sending { together, oneByOne };

/// Gives what is still to be committed. Together, the statements take one trip.
std::unique_ptr<PostgreSQLTransaction>
runChanges(PostgreSQLConnection &connection, const QList<TransactionStatement> &statements, Sending sending, Stop stop)
{
    const bool isTogether = sending == Sending::together;
    auto transaction = std::make_unique<PostgreSQLTransaction>(connection, Access::readWrite, stop, writesExactly);
    // These queries go ahead of all changes, so that they see the cells as they were before this
    // transaction touches them.
    for (const TransactionStatement &statement : statements) {
        if (statement.shownCells)
            transaction->send(statement.shownCells->query);
    }
    for (const TransactionStatement &statement : isTogether ? statements : QList<TransactionStatement>())
        transaction->send(withAnswer(statement));

    // Replies come in the order of sending, so those about the cells have to be taken before that
    // of the first change. The text is ignored here because it has been sent already.
    checkShownCells(statements, [&](const QString &) { return transaction->receive(stop).result; });
    for (const TransactionStatement &statement : statements) {
        qint64 changedRows = 0;
        runForRow(statement, [&] {
            changedRows = isTogether ? receiveChange(*transaction, statement, stop)
                                     : runAskingIfAllowed(*transaction, statement, stop);
        });
        // The last statement needs no second run: nothing has run after it, so the check below can
        // ask at once.
        if (isTogether && hasMissedItsRow(statement, changedRows) && &statement != &statements.last()) {
            // Later ones have run since, so it is asked without them.
            transaction.reset();
            // Runs up to the statement that missed its row. If that was the second of three, the
            // difference is 1 and the first 2 are run, so in there it is the last one and its
            // check can ask. The first attempt's transaction has to be gone by then, and this one
            // is not committed either.
            runChanges(connection, statements.first(&statement - &statements.first() + 1), sending, stop);
            runForRow(statement, [] { throw rowHasChanged(); }); // else it fails in the same way again
        }
        runForRow(statement, [&] {
            checkRowCount(statement, changedRows, [&](const QString &sql) {
                transaction->send(sql);
                return transaction->receive(stop).result;
            });
        });
    }
    return transaction;
}

/// A trigger or a rule may have put a row elsewhere, where it is not to be taken for an earlier one.
void noteWhatIsNew(PostgreSQLTransaction &transaction, const QList<TransactionStatement> &statements, Stop stop)
{
    const auto isLost = [](const TransactionStatement &statement) {
        const auto answer = statement.storedRow ? statement.storedRow->answer.load() : nullptr;
        return statement.storedRow && (!answer || answer->rows->count() == 0);
    };
    if (std::ranges::none_of(statements, isLost))
        return;
    // Builds a condition that tells rows written since this transaction began from older ones.
    // txid_current counts on past 32 bits while an xid has only 32, so 4294967396 becomes 100 and
    // the text reads age(xmin) <= age('100'::xid). It has to be asked before the commit, while the
    // number is still this transaction's own.
    transaction.send("SELECT format('age(xmin) <= age(''%s''::xid)', txid_current() % 4294967296)");
    const QString isNew = transaction.receive(stop).result.value(0, 0).description();
    for (const TransactionStatement &statement : statements) {
        if (isLost(statement))
            statement.storedRow->isNew = isNew;
    }
}

void runTransaction(PostgreSQLConnection &connection, const QList<TransactionStatement> &statements, Stop stop)
{
    if (statements.isEmpty())
        return;
    PostgreSQLExecution::requireNoTransaction(connection);
    runInEitherOrder(statements, [&](const QList<TransactionStatement> &ordered) {
        const auto run = [&](Sending sending) {
            const auto transaction = runChanges(connection, ordered, sending, stop);
            noteWhatIsNew(*transaction, ordered, stop);
            transaction->commit();
        };
        try {
            return run(Sending::together);
        } catch (const DatabaseError &error) {
            if (!isRefusedForItsAnswer(error))
                throw;
        }
        // A single row that may not be given back makes the attempt in one trip fail as a whole.
        // Its transaction was dropped on leaving run, so this one starts again from the first
        // statement.
        run(Sending::oneByOne);
    });
}

/// Of a text that nobody has checked.
QueryResult readChecked(PostgreSQLTransaction &transaction, const QString &sql, Stop stop)
{
    // The check uses the very transaction that the text will run in. It has to come before the
    // send, after which the text is on its way to the server.
    requireBoundByReadOnly(transaction, sql, stop);
    transaction.send(sql);
    transaction.sendEnd();
    return resultOfQuery(transaction.receive(stop));
}

}

PostgreSQLEngine::PostgreSQLEngine(Connection connection, std::optional<QString> password,
                                   std::optional<QString> certificateHost)
    : PostgreSQLEngine(PostgreSQLLogin { std::move(connection), std::move(password), std::move(certificateHost) })
{
}

// The connection is fetched when the task's turn comes, not when it is queued. If it has been
// closed in between, the future fails, and the calling thread does not touch m_connection here.
template <typename Work> auto PostgreSQLEngine::dispatchOnQueue(std::stop_token stop, Work work)
{
    return m_queue.run(std::move(stop),
                       [this, work = std::move(work)](Stop stop) { return work(freeConnection(), stop); });
}

auto PostgreSQLEngine::beginUsersText(PostgreSQLConnection &connection, const QString &sql)
{
    // CREATE DATABASE … TEMPLATE is refused while anybody else is in the one that it copies.
    const QList<SQLToken> statement = SQLLexer(sql, DatabaseType::postgresql).nextStatement();
    const auto isTemplate = [](const SQLToken &token) { return token.isWord(u"TEMPLATE"); };
    if (statement.value(1).isWord(u"DATABASE") && std::ranges::any_of(statement, isTemplate))
        m_beside.close();
    if (requestOwner == RequestOwner::userInTurn)
        m_beside.endWriting();
    // Cleared first, so that afterwards it speaks of this text alone.
    connection.mayHaveNewSettings = false;
    return noteTransactionAfterwards([this, &connection](bool before) {
        if (hasHungUp(connection.socket()))
            return before;
        // Collects over several texts. A SET between BEGIN and COMMIT leaves it true while the
        // transaction is open, and once the COMMIT has run the settings are read one time and it
        // is cleared.
        m_mayHaveNewChoices |= connection.mayHaveNewSettings;
        // Until a transaction has ended well, its settings are not sure.
        if (!connection.isInTransaction() && std::exchange(m_mayHaveNewChoices, false)) {
            // The user's text has already run by now, so a failure to read the settings must not
            // become its failure.
            try {
                noteChoices(choicesMade(connection, sessionName()));
            } catch (const DatabaseError &error) {
                logError("PGEngine", "The settings could not be read: " + error.detail());
            }
        }
        return connection.isInTransaction();
    });
}

PostgreSQLConnection &PostgreSQLEngine::freeConnection()
{
    // A count still occupies the connection with its open transaction, so it is given up for
    // whoever comes next. readCount notices that and asks again.
    m_counting.reset();
    if (!m_connection)
        throw DatabaseError::notConnected();
    return *m_connection;
}

std::shared_ptr<PostgreSQLEngine> PostgreSQLEngine::sessionFor(Use use)
{
    return m_beside.session(use, [this, use] {
        PostgreSQLLogin login = m_login;
        // The login is the same but the name differs: main becomes main-agent for reading and for
        // writing, and main-watch for watching. waitsForAgent finds the agent's sessions by this
        // name.
        login.sessionName += use == Use::watching ? watchers : agents;
        return std::make_shared<PostgreSQLEngine>(std::move(login));
    });
}

PostgreSQLConnection &PostgreSQLEngine::connectionApart(Stop stop)
{
    // Taken before a connection is opened, so the minute counts from the start of the latest use.
    // After 30 seconds of rest the line is kept, after 90 it is replaced.
    const auto now = std::chrono::system_clock::now();
    // After a sleep of this machine a line may be dead, and the system needs a minute to notice.
    if (!m_connection || hasHungUp(m_connection->socket()) || now - m_lastUse > 1min) {
        m_connection.reset();
        m_connection.emplace(m_login.open(stop));
        noteSession(m_connection->socket(), m_connection->processNumber());
    }
    m_lastUse = now;
    return *m_connection;
}

template <typename Run> auto PostgreSQLEngine::runApart(Use use, std::stop_token stop, Run run)
{
    // The work waits in the other engine's queue, so placing it does not hold up the caller. The
    // connection is opened over there, when the turn comes.
    const auto engine = sessionFor(use);
    const auto work = [engine = engine.get(), use, run](Stop stop) {
        const LeavingAtStop leaving(stop);
        PostgreSQLConnection &connection = engine->connectionApart(stop);
        connection.leaving = &leaving;
        // Declared after leaving and therefore run before that object dies, so the connection
        // keeps no pointer to it. The pointer is cleared first because the reset destroys the
        // connection.
        const auto end = qScopeGuard([=, &connection] {
            connection.leaving = nullptr;
            if (use == Use::writing) // which may have left locks or settings
                engine->m_connection.reset();
        });
        return run(connection, stop);
    };
    return requestFor(RequestOwner::agent, [&] { return engine->m_queue.run(stop, work); });
}

template <typename Run> auto PostgreSQLEngine::runBeside(AgentAccess access, std::stop_token stop, Run run)
{
    // Takes a turn on this engine's queue only to look at the session: it notes a likeness of it
    // and, for writing, refuses while a transaction is open. The work itself waits in another
    // queue, so the user's turn ends as soon as it has been placed there. unwrap makes one future
    // of the two.
    const auto begin = [=, this](PostgreSQLConnection &session, Stop) {
        if (access == AgentAccess::writes)
            PostgreSQLExecution::requireNoTransaction(session);
        return runApart(access == AgentAccess::writes ? Use::writing : Use::reading, stop,
                        [run, here = PostgreSQLAgentText::likenessOf(session)](
                            PostgreSQLConnection &connection, Stop stop) { return run(connection, here, stop); });
    };
    // The user's requests pass it, and do not end it.
    return requestFor(RequestOwner::program, [&] { return dispatchOnQueue(stop, begin); }).unwrap();
}

template <typename Read>
auto PostgreSQLEngine::runReadOnly(std::stop_token stop, Read read, const QStringList &settings)
{
    const bool isForAgent = requestOwner == RequestOwner::agent;
    return dispatchOnQueue(stop, [=, this](PostgreSQLConnection &session, Stop stop) {
        // The user's own reading stays in the session and takes the settings given. For an agent
        // they are replaced by those of PostgreSQLAgentText.
        if (!isForAgent) {
            PostgreSQLTransaction transaction(session, Access::readOnly, stop, settings);
            return read(transaction, stop);
        }
        const auto run = [=](PostgreSQLConnection &connection, Stop stop, const QStringList &settings) {
            PostgreSQLTransaction transaction(connection, Access::readOnly, stop, settings);
            return namingLocks([&] { return read(transaction, stop); });
        };
        if (!PostgreSQLAgentText::remembersReading(session))
            return run(session, stop, PostgreSQLAgentText::settings());
        // Unlike runBeside this waits for the answer, so the session's queue stays occupied until
        // the other one is done. result also throws a failure from over there again here.
        return runApart(Use::reading, stop,
                        [run, settings = PostgreSQLAgentText::settings(PostgreSQLAgentText::likenessOf(session))](
                            PostgreSQLConnection &connection, Stop stop) { return run(connection, stop, settings); })
            .result();
    });
}

QFuture<void> PostgreSQLEngine::connect(std::stop_token stop)
{
    return m_queue.run(std::move(stop), [this](Stop stop) {
        const Connection &target = m_login.connection;
        logInfo("PGEngine",
                QString("Connecting host=%1 port=%2 ssl=%3 user=%4")
                    .arg(target.host, QString::number(target.port), rawValue(target.sslMode), target.user));
        // The count has to go before the connection that it runs on. m_leaving is reset because an
        // earlier disconnect has begun it, and m_connection stays empty if the login throws.
        m_counting.reset();
        m_connection.reset();
        m_leaving.reset();
        m_connection.emplace(m_login.open(stop)).leaving = &m_leaving;
        m_hasTLS = m_connection->hasTLS();
        noteSession(m_connection->socket(), m_connection->processNumber());
        logInfo("PGEngine", "Connected and ready");
    });
}

QFuture<void> PostgreSQLEngine::disconnect()
{
    // These steps happen at once on the calling thread, since a task queued behind a long
    // statement would have to wait for it. The closing is queued after them, so that it does not
    // take the connection from under running work.
    m_leaving.begin();
    m_queue.stopAll();
    m_beside.close();
    return m_queue.run({}, [this](Stop) {
        m_counting.reset();
        m_connection.reset();
    });
}

QFuture<void> PostgreSQLEngine::checkConnection()
{
    return m_queue.run({}, [this](Stop) {
        if (!m_connection)
            throw DatabaseError::notConnected();
        throwIfHungUp(m_connection->socket()); // a count may go on
    });
}

QFuture<SchemaInfo> PostgreSQLEngine::fetchSchema(std::stop_token stop)
{
    const auto read = [](PostgreSQLTransaction &transaction, Stop stop) {
        return PostgreSQLCatalog(transaction, stop).readSchema();
    };
    // What the user has set for their statements could leave no way back into a lost session.
    return runReadOnly(stop, read, { "SET LOCAL statement_timeout TO DEFAULT" });
}

QFuture<QueryResult> PostgreSQLEngine::execute(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [this, sql](PostgreSQLConnection &connection, Stop stop) {
        // Declared before the text runs and so destroyed after it, which is when the session's
        // transaction and settings are noted, even if the text has thrown.
        const auto noting = beginUsersText(connection, sql);
        return PostgreSQLExecution::runAsTyped(connection, sql, stop);
    });
}

QFuture<QList<SQLStatementResult>> PostgreSQLEngine::executeStatements(QString script, std::stop_token stop)
{
    return dispatchOnQueue(stop, [this, script](PostgreSQLConnection &connection, Stop stop) {
        const auto noting = beginUsersText(connection, script);
        // The whole script makes one entry: with two statements in it the list still has length 1,
        // and the entry bears the full text.
        return QList<SQLStatementResult> { { script, PostgreSQLExecution::runAsTyped(connection, script, stop) } };
    });
}

QFuture<void> PostgreSQLEngine::executeTransaction(QList<TransactionStatement> statements, std::stop_token stop)
{
    return dispatchOnQueue(stop, [statements](PostgreSQLConnection &connection, Stop stop) {
        runTransaction(connection, statements, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeOwnQuery(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        return readAlone(connection, writesExactly, sql, stop);
    });
}

PageAnswers PostgreSQLEngine::executePage(PageQuery query, std::stop_token stop)
{
    const bool isCounted = !query.countSQL.isEmpty();
    const auto readPage = [this, query, isCounted](PostgreSQLConnection &connection, Stop stop) {
        auto transaction = std::make_unique<PostgreSQLTransaction>(connection, Access::readOnly, stop, writesExactly);
        if (query.inStoredOrderOf) {
            // The settings of readsAsStored come after this savepoint, so going back to it lifts
            // them for the count. writesExactly was set before it and stays in force.
            transaction->sendAside("SAVEPOINT page");
            for (const QString &setting : readsAsStored(*query.inStoredOrderOf))
                transaction->sendAside(setting);
        }
        transaction->send(query.sql);
        if (isCounted) {
            transaction->flush();
            if (query.inStoredOrderOf)
                transaction->sendAside("ROLLBACK TO page"); // the fastest way counts as well
            transaction->send(query.countSQL);
        }
        transaction->sendEnd();
        // Takes only the reply to the page. The one to the count, if there is any, is left for
        // readCount.
        const QueryResult page = resultOfQuery(transaction->receive(stop));
        if (isCounted) {
            // Moving the transaction into the member keeps it open beyond this task. The text is
            // noted beside it, so that readCount does not take the answer to another question for
            // its own.
            m_counting = std::move(transaction);
            m_countSQL = query.countSQL;
        }
        return page;
    };
    const auto readCount = [this, sql = query.countSQL](Stop stop) {
        if (m_counting && m_countSQL == sql)
            return resultOfQuery(std::exchange(m_counting, nullptr)->receive(stop));
        return readAlone(freeConnection(), {}, sql, stop); // it has given way
    };
    PageAnswers answers { dispatchOnQueue(stop, readPage) };
    if (isCounted) {
        // Both tasks go to the queue directly, since dispatchOnQueue would drop the very count
        // that they are about. The second has an empty stop, so the caller's stop cannot keep it
        // from clearing up.
        answers.count = m_queue.run(stop, readCount);
        m_queue.run({}, [this](Stop) { m_counting.reset(); }); // if a stop has come before its turn
    }
    return answers;
}

QFuture<QueryPlanResult> PostgreSQLEngine::explain(QString sql, bool analyze, std::stop_token stop)
{
    // A measured plan is given the session itself. Only a plan without measuring goes through
    // runReadOnly.
    if (analyze) {
        return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
            return PostgreSQLPlans::measure(connection, sql, stop);
        });
    }
    // Even planning calls functions, and they may write.
    return runReadOnly(stop, [sql](PostgreSQLTransaction &transaction, Stop stop) {
        return PostgreSQLPlans::read(transaction, sql, false, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeReadOnly(QString sql, std::stop_token stop)
{
    return runReadOnly(
        stop, [sql](PostgreSQLTransaction &transaction, Stop stop) { return readChecked(transaction, sql, stop); });
}

QFuture<QueryPlanResult> PostgreSQLEngine::explainReadOnly(QString sql, bool analyze, std::stop_token stop)
{
    return runReadOnly(stop, [sql, analyze](PostgreSQLTransaction &transaction, Stop stop) {
        requireBoundByReadOnly(transaction, sql, stop);
        return PostgreSQLPlans::read(transaction, sql, analyze, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeWhole(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        return PostgreSQLAgentText::run(connection, {}, sql, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeBeside(QString sql, AgentAccess access, std::stop_token stop)
{
    return runBeside(access, stop, [=](PostgreSQLConnection &connection, const PostgreSQLLikeness &here, Stop stop) {
        if (access == AgentAccess::writes)
            return PostgreSQLAgentText::run(connection, here, sql, stop);
        PostgreSQLTransaction transaction(connection, Access::readOnly, stop, PostgreSQLAgentText::settings(here));
        QueryResult result = namingLocks([&] { return readChecked(transaction, sql, stop); });
        // The reading went over another connection, which cannot see what the user's open
        // transaction has not committed. Writing does not get this far in that state, as runBeside
        // refuses it.
        if (here.isInTransaction)
            noteMissingChanges(result);
        return result;
    });
}

QFuture<QueryPlanResult> PostgreSQLEngine::explainBeside(QString sql, bool analyze, AgentAccess access,
                                                         std::stop_token stop)
{
    return runBeside(access, stop, [=](PostgreSQLConnection &connection, const PostgreSQLLikeness &here, Stop stop) {
        return namingLocks([&] {
            if (access == AgentAccess::writes)
                return PostgreSQLPlans::measure(connection, sql, stop, PostgreSQLAgentText::settings(here));
            PostgreSQLTransaction transaction(connection, Access::readOnly, stop, PostgreSQLAgentText::settings(here));
            if (analyze)
                requireBoundByReadOnly(transaction, sql, stop);
            return PostgreSQLPlans::read(transaction, sql, analyze, stop);
        });
    });
}

QFuture<void> PostgreSQLEngine::lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop)
{
    // Only the look at the session happens on this queue; the work goes to that of the writing
    // session, in line with other writing beside the user. It does without freeConnection, so a
    // running count goes on, and a missing or dead connection is no obstacle because it holds no
    // transaction to respect.
    const auto begin = [=, this](Stop) {
        if (m_connection && !hasHungUp(m_connection->socket()))
            PostgreSQLExecution::requireNoTransaction(*m_connection);
        return requestFor(RequestOwner::agent, [&] { return sessionFor(Use::writing)->m_queue.run(stop, work); });
    };
    return requestFor(RequestOwner::program, [&] { return m_queue.run(stop, begin); }).unwrap();
}

QFuture<bool> PostgreSQLEngine::waitsForAgent(const SQLDatabaseEngine &agent, bool, std::stop_token stop)
{
    const QString named = static_cast<const PostgreSQLEngine &>(agent).sessionName();
    // Gives a row if this session waits for one of its own agent or of the given engine. All texts
    // go into a single call of arg, so a %1 inside a name is not replaced in its turn.
    const QString question
        = QString("SELECT FROM (%1) AS waiting JOIN pg_catalog.pg_stat_activity AS session USING (pid) "
                  "WHERE application_name = '%2' AND EXISTS (SELECT FROM pg_catalog.pg_stat_activity "
                  "WHERE pid = ANY (blockers) AND application_name IN ('%3', '%4'))")
              .arg(whoWaitsForLocks, sessionName(), sessionName() + agents, named);
    // This engine's queue may be held by the very statement that waits, so the question goes over
    // a session of its own. The select list is empty, and only the number of rows tells.
    return runApart(Use::watching, stop, [question](PostgreSQLConnection &connection, Stop stop) {
        return connection.runStatement(question, stop).result.rowCount > 0;
    });
}

QFuture<SchemaInfo> PostgreSQLEngine::fetchRoutines(SchemaInfo schema, std::stop_token stop)
{
    return runReadOnly(stop, [schema](PostgreSQLTransaction &transaction, Stop stop) {
        return PostgreSQLCatalog(transaction, stop).readRoutines(schema);
    });
}

QFuture<QString> PostgreSQLEngine::fetchRoutineSource(RoutineRef routine, std::stop_token stop)
{
    return runReadOnly(stop, [routine](PostgreSQLTransaction &transaction, Stop stop) {
        return PostgreSQLCatalog(transaction, stop).readRoutineSource(routine);
    });
}

QFuture<void> PostgreSQLEngine::beginReadOnlySnapshot(std::chrono::milliseconds statementTimeout,
                                                      std::chrono::milliseconds lockTimeout, std::stop_token stop)
{
    // The statement's limit comes last, so that it cannot hit the settings themselves.
    const QStringList steps = QStringList("BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY") + settingsForCopying
        + QStringList { PostgreSQLExecution::setLimit("lock_timeout", lockTimeout),
                        PostgreSQLExecution::setLimit("statement_timeout", statementTimeout) };
    // REPEATABLE READ gives the queries up to the commit or rollback one and the same view of the
    // data. The settings have to follow the BEGIN, because SET LOCAL has no effect outside a
    // transaction.
    return dispatchOnQueue(stop, [steps](PostgreSQLConnection &connection, Stop stop) {
        PostgreSQLExecution::openTransaction(connection, steps, stop);
    });
}

QFuture<void> PostgreSQLEngine::begin(std::stop_token stop)
{
    return dispatchOnQueue(stop, [](PostgreSQLConnection &connection, Stop stop) {
        // Unlike the snapshot this is not made read-only and sets no limits. The settings end with
        // the transaction, so nothing has to be put back.
        PostgreSQLExecution::openTransaction(connection, QStringList("BEGIN") + settingsForCopying, stop);
    });
}

QFuture<void> PostgreSQLEngine::commit(std::stop_token stop)
{
    return dispatchOnQueue(stop, [](PostgreSQLConnection &connection, Stop stop) {
        PostgreSQLExecution::runAsWritten(connection, "COMMIT", stop);
    });
}

QFuture<void> PostgreSQLEngine::rollback()
{
    // Takes no stop, and without a connection or a transaction it does nothing instead of
    // throwing, so it can follow any failure.
    return m_queue.run({}, [this](Stop) {
        if (m_connection && m_connection->isInTransaction())
            m_connection->runQuietly("ROLLBACK");
    });
}

QFuture<void> PostgreSQLEngine::executeCommand(QString sql, std::stop_token stop)
{
    // The text may hold several statements. It goes past beginUsersText, so a SET in it does not
    // by itself cause the user's choices to be read anew.
    return dispatchOnQueue(stop,
                           [sql](PostgreSQLConnection &connection, Stop stop) { connection.runScript(sql, stop); });
}

QFuture<QueryResult> PostgreSQLEngine::queryPreservingNumerics(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        // Opens no transaction of its own, so the form of the values depends on the settings in
        // force, such as those that begin or beginReadOnlySnapshot has made.
        return resultOfQuery(connection.runStatement(sql, stop, {}, Decoding::forCopying));
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeReadOnlyPreservingNumerics(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        // Brings the settings along in its own transaction, so unlike queryPreservingNumerics it
        // needs no begin before it.
        return readAlone(connection, settingsForCopying, sql, stop, Decoding::forCopying);
    });
}
