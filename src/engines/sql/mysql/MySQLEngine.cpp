#include "engines/sql/mysql/MySQLEngine.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLAgentText.h"
#include "engines/sql/mysql/MySQLCatalog.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "engines/sql/mysql/MySQLPlans.h"
#include "engines/sql/mysql/MySQLReadOnly.h"
#include "engines/sql/mysql/MySQLTransaction.h"

MySQLEngine::MySQLEngine(const Connection &connection, std::optional<QString> password,
                         const std::optional<QString> &certificateHost)
    : m_login { .host = connection.host,
                .port = connection.port,
                .certificateHost = certificateHost.value_or(connection.host),
                .sslMode = connection.sslMode,
                .user = connection.user,
                .password = std::move(password),
                .database = connection.database }
{
}

/// The session may leave out options and quotes, and would replace bytes that are no text.
static constexpr auto writesWholeDefinitions
    = "SET @brindle_mode = @@sql_mode, @brindle_quotes = @@sql_quote_show_create, "
      "SESSION sql_mode = '', SESSION sql_quote_show_create = 1, SESSION character_set_results = NULL";
static constexpr auto writesAsBefore = "SET SESSION sql_mode = @brindle_mode, "
                                       "SESSION sql_quote_show_create = @brindle_quotes, "
                                       "SESSION character_set_results = utf8mb4";

auto MySQLEngine::noteStateAfterwards()
{
    return noteTransactionAfterwards([this](bool before) {
        noteDatabase(m_connection->database());
        return hasHungUp(m_connection->socket()) ? before : m_connection->wasInTransaction();
    });
}

MySQLConnection &MySQLEngine::unsettledConnection()
{
    if (!m_connection)
        throw DatabaseError::notConnected();
    return *m_connection;
}

MySQLConnection &MySQLEngine::connection()
{
    unsettledConnection().settle();
    return *m_connection;
}

QFuture<void> MySQLEngine::connect(std::stop_token stop)
{
    return m_queue.run(stop, [this](std::stop_token stop) {
        m_leaving.reset();
        m_connection.emplace(m_login, stop).leaving = &m_leaving;
        noteSession(m_connection->socket(), m_connection->sessionNumber());
        noteDatabase(m_connection->database());
    });
}

QFuture<void> MySQLEngine::disconnect()
{
    m_leaving.begin();
    m_queue.stopAll();
    return m_queue.run({}, [this](std::stop_token) {
        m_reader.close();
        m_connection.reset();
    });
}

QFuture<QueryResult> MySQLEngine::execute(QString sql, std::stop_token stop)
{
    return m_queue.run(stop, [this, sql](std::stop_token stop) {
        MySQLConnection &session = connection();
        const auto noting = noteStateAfterwards();
        return MySQLExecution::runAsTyped(session, sql, stop);
    });
}

QFuture<QList<SQLStatementResult>> MySQLEngine::executeStatements(QString script, std::stop_token stop)
{
    return m_queue.run(stop, [this, script](std::stop_token stop) {
        MySQLConnection &session = connection();
        const auto noting = noteStateAfterwards();
        return MySQLExecution::runScript(session, script, stop);
    });
}

QFuture<void> MySQLEngine::executeTransaction(QList<TransactionStatement> statements, std::stop_token stop)
{
    return m_queue.run(stop, [this, statements](std::stop_token stop) {
        MySQLConnection &session = connection();
        const auto run = [&](const auto &ordered) { MySQLTransaction::run(session, ordered, stop); };
        if (!statements.isEmpty())
            runInEitherOrder(statements, run);
    });
}

QFuture<QueryResult> MySQLEngine::executeOwnQuery(QString sql, std::stop_token stop)
{
    return m_queue.run(stop, [this, sql](std::stop_token stop) {
        MySQLConnection &session = unsettledConnection();
        const bool isDefinition = sql.startsWith("SHOW CREATE ");
        if (isDefinition)
            session.runQuietly(writesWholeDefinitions);
        const auto restore = qScopeGuard([&] {
            if (isDefinition)
                session.runQuietly(writesAsBefore);
        });
        return MySQLExecution::runStatement(session, sql, stop);
    });
}

PageAnswers MySQLEngine::executePage(PageQuery query, std::stop_token stop)
{
    if (query.countSQL.isEmpty())
        return SQLDatabaseEngine::executePage(std::move(query), std::move(stop));
    const auto page = std::make_shared<QPromise<QueryResult>>();
    page->start();
    PageAnswers answers { page->future() };
    answers.count = m_queue.run(stop, [this, query, page](std::stop_token stop) {
        MySQLConnection &session = unsettledConnection();
        const CancelOnStop cancel = MySQLExecution::cancelling(session, stop);
        MySQLPipeline statements(session, { query.sql, query.countSQL });
        page->addResult(statements.next());
        page->finish();
        return statements.next();
    });
    answers.count.then([page](const QFuture<QueryResult> &both) {
        if (page->future().isFinished())
            return;
        try {
            both.result();
        } catch (...) {
            page->setException(std::current_exception());
        }
        page->finish();
    });
    return answers;
}

QFuture<QueryPlanResult> MySQLEngine::explain(QString sql, bool analyze, std::stop_token stop)
{
    return m_queue.run(stop, [this, sql, analyze](std::stop_token stop) {
        return analyze ? MySQLPlans::measure(connection(), sql, stop)
                       : MySQLPlans::readAndUndo(connection(), sql, stop);
    });
}

QFuture<QueryPlanResult> MySQLEngine::analyzeReading(QString sql, std::stop_token stop)
{
    return m_queue.run(
        stop, [this, sql](std::stop_token stop) { return MySQLPlans::analyzeReading(connection(), sql, stop); });
}

QFuture<QueryResult> MySQLEngine::executeWhole(QString sql, std::stop_token stop)
{
    return m_queue.run(stop,
                       [this, sql](std::stop_token stop) { return MySQLAgentText::run(connection(), sql, stop); });
}

MySQLLogin MySQLEngine::loginHere() const
{
    MySQLLogin login = m_login;
    if (m_connection)
        login.database = m_connection->database();
    return login;
}

template <typename Run> auto MySQLEngine::runBeside(std::stop_token stop, Run run)
{
    return m_queue.run(stop, [this, run](std::stop_token stop) {
        const MySQLConnection &session = connection();
        if (session.wasInTransaction())
            throw transactionIsOpen();
        const LeavingAtStop leaving(stop);
        MySQLConnection beside(loginHere(), stop);
        beside.leaving = &leaving;
        if (!session.roleChoice.isEmpty())
            beside.execute(session.roleChoice);
        if (session.isReadOnly)
            beside.execute("SET SESSION TRANSACTION READ ONLY");
        return run(beside, stop);
    });
}

QFuture<QueryResult> MySQLEngine::executeBeside(QString sql, std::stop_token stop)
{
    return runBeside(stop, [sql](MySQLConnection &connection, const std::stop_token &stop) {
        return MySQLAgentText::run(connection, sql, stop);
    });
}

QFuture<QueryPlanResult> MySQLEngine::explainBeside(QString sql, std::stop_token stop)
{
    return runBeside(stop, [sql](MySQLConnection &connection, const std::stop_token &stop) {
        return MySQLAgentText::measure(connection, sql, stop);
    });
}

QFuture<void> MySQLEngine::lendTurn(std::function<void(std::stop_token)> work, std::stop_token stop)
{
    return m_queue.run(stop, [this, work](std::stop_token stop) {
        if (m_connection && !hasHungUp(m_connection->socket()) && m_connection->wasInTransaction())
            throw transactionIsOpen();
        work(stop);
    });
}

QFuture<QueryResult> MySQLEngine::executeReadOnly(QString sql, std::stop_token stop)
{
    return m_queue.run(stop, [this, sql](std::stop_token stop) {
        const auto run = [&](MySQLConnection &session) { return MySQLAgentText::read(session, sql, stop); };
        QueryResult result = m_reader.read(loginHere(), sql, stop, run);
        if (m_connection && m_connection->wasInTransaction()) {
            ++result.warnings.count;
            result.warnings.first = "Read without the changes of your open transaction";
        }
        return result;
    });
}

QFuture<QueryPlanResult> MySQLEngine::explainReadOnly(QString sql, bool analyze, std::stop_token stop)
{
    return m_queue.run(stop, [this, sql, analyze](std::stop_token stop) {
        const auto run = [&](MySQLConnection &session) { return MySQLPlans::read(session, sql, analyze, stop); };
        return m_reader.read(loginHere(), sql, stop, run);
    });
}

template <typename Read, typename... Arguments>
auto MySQLEngine::readCatalog(std::stop_token stop, Read read, Arguments... arguments)
{
    return m_queue.run(stop, [=, this](std::stop_token stop) {
        const CancelOnStop cancel = MySQLExecution::cancelling(connection(), stop);
        return read(connection(), arguments...);
    });
}

QFuture<void> MySQLEngine::checkConnection()
{
    return m_queue.run({}, [this](std::stop_token) { throwIfHungUp(unsettledConnection().socket()); });
}

QFuture<SchemaInfo> MySQLEngine::fetchSchema(std::stop_token stop)
{
    return readCatalog(stop, MySQLCatalog::readSchema, m_login.database);
}

QFuture<SchemaInfo> MySQLEngine::fetchRoutines(SchemaInfo schema, std::stop_token stop)
{
    return readCatalog(stop, MySQLCatalog::readRoutines, schema);
}

QFuture<QString> MySQLEngine::fetchRoutineSource(RoutineRef routine, std::stop_token stop)
{
    return readCatalog(stop, MySQLCatalog::readRoutineSource, routine);
}
