#include "engines/mongo/MongoEngine.h"

#include "engines/mongo/documents/MongoBSONValue.h"
#include "engines/mongo/MongoCommands.h"
#include "engines/mongo/documents/MongoResults.h"
#include "engines/mongo/MongoSchemaSampler.h"
#include "engines/mongo/driver/MongoSession.h"
#include "engines/mongo/driver/MongoURI.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "model/UserSettings.h"
#include "model/engine/Login.h"
#include "platform/Log.h"

using namespace std::chrono;

/// What a request works with. One that is given up takes it along, and the engine goes on with a new one.
struct MongoEngine::Link {
    explicit Link(MongoTarget target) : client(std::move(target)) { }

    MongoClient client;
    /// Touched on the queue for sampling only.
    std::shared_ptr<MongoSchemaSampler> sampler = std::make_shared<MongoSchemaSampler>();
};

namespace {

/// How long the server may take to end a stopped request, and to answer a goodbye.
constexpr milliseconds patience = 1200ms;

/// Gives what the job returns or throws; nothing when it is still blocked some time after a stop.
template <typename Job>
auto runUnlessStuck(const std::stop_token &stop, Job job) -> std::optional<std::invoke_result_t<Job>>
{
    auto [run, future] = packageJob(std::move(job));
    AbandonableCall call(std::move(run));
    if (!call.waitFor(QDeadlineTimer::Forever, stop) && !call.waitFor(patience))
        return std::nullopt;
    return future.takeResult();
}

/// Closing a client talks to the server.
AbandonableCall releaseInBackground(std::shared_ptr<void> link)
{
    return AbandonableCall([link = std::move(link)] { });
}

std::optional<MongoServerVersion> detectServerVersion(MongoClient &client)
{
    try {
        const MongoBSONDocument reply = MongoSession(client, {}).runCommand("admin", R"({"buildInfo": 1})");
        const QString text = MongoBSONValue::ofField(reply, "version").string().value_or("");
        const auto version = MongoServerVersion::parse(text);
        logInfo("MongoEngine",
                version ? "MongoDB server version: " + text
                        : "detectServerVersion: buildInfo missing usable version string");
        return version;
    } catch (const DatabaseError &error) {
        logInfo("MongoEngine", "detectServerVersion failed: " + error.message());
        return std::nullopt;
    }
}

/// Runs each kind of operation and makes its table.
struct OperationRunner {
    QueryResult operator()(MongoRequest::Find find) const
    {
        find.options.limit = find.options.limit.value_or(MongoEngine::defaultFindLimit);
        return makeQueryResult(session.find(database, find));
    }

    QueryResult operator()(const MongoRequest::FindOne &findOne) const { return (*this)(findOne.asFind()); }

    QueryResult operator()(const MongoRequest::Aggregate &aggregate) const
    {
        return makeQueryResult(session.aggregate(database, aggregate));
    }

    QueryResult operator()(const MongoRequest::Count &count) const
    {
        return QueryResult::fromValues({ { "count", "int64" } },
                                       { { DatabaseValue::integer(session.countDocuments(database, count)) } });
    }

    QueryResult operator()(const MongoRequest::Distinct &distinct) const
    {
        return makeDistinctResult(distinct.field, session.runCommand(database, makeDistinctCommand(distinct)));
    }

    QueryResult operator()(const MongoRequest::RunCommand &command) const
    {
        return makeQueryResult({ session.runCommand(database, command.commandJSON) });
    }

    QString explain(const MongoRequest &request, ExplainVerbosity verbosity) const
    {
        return session.runCommand(database, makeExplainCommand(request, verbosity)).canonicalJSON();
    }

    QueryResult run(const MongoRequest &request) const
    {
        if (!request.explain) {
            if (MongoShellParser::mayChangeData(request))
                session.expectChanges();
            return std::visit(*this, request.operation);
        }
        return QueryResult::fromValues({ { "explain", "json" } },
                                       { { DatabaseValue::json(explain(request, *request.explain)) } });
    }

    MongoSession &session;
    const QString &database;
};

}

MongoEngine::MongoEngine(Connection connection, std::optional<QString> password, std::optional<int> tunnelPort)
    : m_connection(std::move(connection)),
      m_password(std::move(password)),
      m_tunnelPort(tunnelPort)
{
}

MongoEngine::~MongoEngine()
{
    if (m_link)
        releaseInBackground(std::move(m_link));
}

template <typename Work> auto MongoEngine::onQueue(std::stop_token stop, Work work)
{
    return m_queue.run(std::move(stop), [this, work = std::move(work)](std::stop_token stop) {
        if (!m_link)
            throw DatabaseError::notConnected();
        auto answer = runUnlessStuck(stop, [link = m_link, work, stop] {
            MongoSession session(link->client, stop);
            return work(session, *link);
        });
        if (!answer) {
            releaseInBackground(std::exchange(m_link, std::make_shared<Link>(m_link->client.target())));
            throw DatabaseError::cancelUnconfirmed(false);
        }
        return std::move(*answer);
    });
}

QFuture<void> MongoEngine::connect(std::stop_token stop)
{
    return m_queue.run(std::move(stop), [this, timeout = userConnectionTimeout()](std::stop_token stop) {
        const auto uri = buildURI(m_connection, m_password);
        if (!uri)
            throw DatabaseError::connectionFailed("Invalid MongoDB URI — host is empty");
        const MongoTarget target { *uri, m_tunnelPort, timeout };
        // The driver's own limit leaves out the look-up of names.
        const auto opened = logIn(stop, connectLimit(target), [target] {
            const auto link = std::make_shared<Link>(target);
            link->client.ping();
            logInfo("MongoEngine", "MongoDB connection established");
            return std::pair { link, detectServerVersion(link->client) };
        });
        m_link = opened.first;
        const std::lock_guard lock(m_versionMutex);
        m_serverVersion = opened.second;
    });
}

QFuture<void> MongoEngine::disconnect()
{
    m_samplingQueue.stopAll();
    m_queue.stopAll();
    return m_queue.run({}, [this](std::stop_token) { releaseInBackground(std::move(m_link)).waitFor(patience); })
        .onFailed([](const DatabaseError &) {}); // stopped by a second disconnect, which does the work
}

std::optional<MongoServerVersion> MongoEngine::serverVersion() const
{
    const std::lock_guard lock(m_versionMutex);
    return m_serverVersion;
}

QFuture<void> MongoEngine::checkConnection()
{
    return QFuture<void>(onQueue({}, [](MongoSession &, Link &link) {
        link.client.ping();
        return true;
    }));
}

QFuture<SchemaInfo> MongoEngine::fetchSchema(std::stop_token stop)
{
    return m_samplingQueue.run(std::move(stop), [this](std::stop_token stop) {
        const auto link = m_queue.run(stop, [this](std::stop_token) { return m_link; }).result();
        if (!link)
            throw DatabaseError::notConnected();
        const auto schema = runUnlessStuck(stop, [target = link->client.target(), sampler = link->sampler, stop] {
            MongoClient client(target);
            MongoSession session(client, stop);
            return sampler->fetchSchema(session);
        });
        if (!schema) {
            link->sampler = std::make_shared<MongoSchemaSampler>();
            throw DatabaseError::cancelUnconfirmed(false);
        }
        return *schema;
    });
}

QFuture<SchemaInfo> MongoEngine::fetchNames(std::stop_token stop)
{
    return onQueue(std::move(stop),
                   [](MongoSession &session, Link &) { return MongoSchemaSampler::fetchNames(session); });
}

QFuture<QStringList> MongoEngine::listDatabases(std::stop_token stop)
{
    return onQueue(std::move(stop), [](MongoSession &session, Link &) { return session.listDatabases(); });
}

QFuture<QList<MongoCollectionEntry>> MongoEngine::listCollections(QString database, std::stop_token stop)
{
    return onQueue(std::move(stop), [=](MongoSession &session, Link &) { return session.listCollections(database); });
}

QFuture<MongoDocuments> MongoEngine::find(QString database, MongoRequest::Find request, std::stop_token stop)
{
    return onQueue(std::move(stop), [=](MongoSession &session, Link &) { return session.find(database, request); });
}

QFuture<MongoDocuments> MongoEngine::aggregate(QString database, MongoRequest::Aggregate request, std::stop_token stop)
{
    return onQueue(std::move(stop),
                   [=](MongoSession &session, Link &) { return session.aggregate(database, request); });
}

QFuture<QueryResult> MongoEngine::execute(MongoRequest request, QString database, std::stop_token stop)
{
    return onQueue(std::move(stop), [=, start = steady_clock::now()](MongoSession &session, Link &) {
        QueryResult result = OperationRunner { session, database }.run(request);
        result.executionTime = duration<double>(steady_clock::now() - start).count();
        result.database = database;
        return result;
    });
}

bool MongoEngine::onlyReads(const QString &text) const
{
    try {
        return !MongoShellParser::mayChangeData(MongoShellParser::parse(text));
    } catch (const MongoShellParserError &) {
        return false;
    }
}

bool MongoEngine::hasCutRows(const MongoRequest &request, qint64 rowCount)
{
    const auto *find = std::get_if<MongoRequest::Find>(&request.operation);
    return find && !find->options.limit && rowCount == defaultFindLimit;
}

QFuture<QueryPlanResult> MongoEngine::explain(MongoRequest request, QString database, ExplainVerbosity verbosity,
                                              std::stop_token stop)
{
    return onQueue(std::move(stop), [=](MongoSession &session, Link &) {
        return QueryPlanResult { QueryPlanResult::Kind::json,
                                 OperationRunner { session, database }.explain(request, verbosity) };
    });
}
