#include "snapshot/copy/provisioning/clone/SchemaClone.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "engines/sql/relay/LoginRelay.h"
#include "model/connection/PostgreSQLVariables.h"
#include "model/UserSettings.h"
#include "platform/waiting/Await.h"
#include "snapshot/copy/GivingWay.h"
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/clone/PostgreSQLToolchain.h"
#include "snapshot/copy/provisioning/clone/UnreadableTables.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"

using namespace std::chrono_literals;

namespace {

using Environment = QMap<QString, QString>;

/// Nothing of a connection goes into the arguments: there a database's name could be read as a connection string.
Environment clientEnvironment(const SnapshotPostgreSQLEndpoint &endpoint)
{
    Environment environment = postgreSQLVariables(endpoint.connection, endpoint.password);
    environment["PGCLIENTENCODING"] = "UTF8";
    environment["PGAPPNAME"] = PostgreSQLLogin::newSessionName();
    environment["PGCONNECT_TIMEOUT"] = QString::number(userConnectionTimeout().value_or(10s).count());
    if (endpoint.tunnelPort) {
        environment["PGHOSTADDR"] = "127.0.0.1"; // the certificate must still name the saved host
        environment["PGPORT"] = QString::number(*endpoint.tunnelPort);
    }
    return environment;
}

bool needsRelay(const SnapshotPostgreSQLEndpoint &endpoint)
{
    return LoginRelay::isNeeded(endpoint.connection, endpoint.tunnelPort.has_value());
}

/// `pg_dump` and `psql`, logged in to one database.
struct Clients {
    SnapshotProcessSpec pgDump;
    SnapshotProcessSpec psql;
    std::shared_ptr<PostgreSQLEngine> watcher;
    std::function<void()> onNewAttempt;
    std::shared_ptr<LoginRelay> relay = {};

    static Clients onHost(const PostgreSQLToolchain &tools, SnapshotPostgreSQLEndpoint endpoint)
    {
        std::shared_ptr<LoginRelay> relay;
        if (needsRelay(endpoint)) {
            relay = std::make_shared<LoginRelay>(endpoint.connection);
            endpoint.tunnelPort = relay->port();
        }
        const Environment environment = clientEnvironment(endpoint);
        return { { tools.pgDump, {}, environment },
                 { tools.psql, {}, environment },
                 endpoint.watcher,
                 endpoint.onNewAttempt,
                 relay };
    }

    static Clients inContainer(const QString &container, const SnapshotPostgreSQLEndpoint &endpoint,
                               const Environment &guard = {})
    {
        SnapshotProcessSpec exec { dockerClient(), { "exec", "-i" }, clientEnvironment(endpoint) };
        exec.environment.insert(guard);
        // A bare name makes Docker take the value from its own environment.
        for (const QString &name : exec.environment.keys())
            exec.arguments << "-e" << name;
        return { with(exec, { container, "pg_dump" }), with(exec, { container, "psql" }), endpoint.watcher,
                 endpoint.onNewAttempt };
    }

    Clients asDestination() const
    {
        Clients clients = *this;
        clients.psql.place = "On the destination, ";
        return clients;
    }

    SnapshotProcessSpec dump(const QStringList &arguments) const
    {
        return with(pgDump, QStringList("--no-password") + arguments);
    }

    /// Without arguments it runs what it reads. It would take the first line for a password if it were to ask.
    SnapshotProcessSpec session(const QStringList &arguments = {}) const
    {
        return with(psql,
                    QStringList { "--no-password", "--no-psqlrc", "--quiet", "--set", "ON_ERROR_STOP=1" } + arguments);
    }

    static SnapshotProcessSpec with(SnapshotProcessSpec program, const QStringList &arguments)
    {
        program.arguments += arguments;
        return program;
    }
};

QCoro::Task<> replay(SchemaDump dump, Clients source, Clients destination, std::stop_token stop)
{
    const QString commands
        = co_await SnapshotProcessRunner::run(Clients::with(destination.psql, { "--help=commands" }), 30s, stop);
    const SnapshotProcessSpec question
        = source.session({ "--no-align", "--tuples-only", "--command", GivingWay::longestWaitQuery });
    const QString longestWait = co_await SnapshotProcessRunner::run(question, 30s, stop);
    dump.arguments << "--lock-wait-timeout=" + longestWait.trimmed();
    // Until it has read all, `pg_dump` writes nothing, so the destination is still as it was when that fails.
    GivingWay givingWay(source.watcher, source.pgDump.environment["PGAPPNAME"]);
    while (true) {
        std::exception_ptr failure;
        try {
            co_return co_await SnapshotProcessRunner::runSchemaPipeline(
                { source.dump(dump.arguments), dump.filter(commands.contains("\\restrict")), destination.session() },
                600s, stop);
        } catch (const SnapshotProcessError &) {
            failure = std::current_exception();
        }
        if (!co_await asTask(givingWay.callsForNewAttempt(stop)))
            std::rethrow_exception(failure);
        source.onNewAttempt();
    }
}

QCoro::Task<> replayReadable(SchemaDump dump, Clients source, Clients destination, std::stop_token stop)
{
    const SnapshotProcessSpec question = source.session(UnreadableTables::question());
    const UnreadableTables unreadable(co_await SnapshotProcessRunner::run(question, 60s, stop));
    unreadable.leaveOutOf(dump);
    co_await replay(dump, source, destination, stop);
}

SnapshotPostgreSQLEndpoint asCarefulAsItsSession(SnapshotPostgreSQLEndpoint source)
{
    if (source.watcher && source.watcher->hasTLS())
        source.connection = insistingOnTLS(source.connection);
    return source;
}

QCoro::Task<Clients> clientsOfSource(SnapshotPostgreSQLEndpoint source, int majorVersion, QString container,
                                     std::stop_token stop)
{
    if (const auto tools = co_await PostgreSQLToolchain::locate(majorVersion, stop))
        co_return Clients::onHost(*tools, source);
    if (needsHostPostgreSQLTools(source.connection))
        throw PostgreSQLSchemaCloneError::hostToolsRequiredForSSHTunnel();
    // A relay is out of a container's reach, but newer clients can refuse by themselves to send the password in plain text.
    Environment guard;
    if (needsRelay(source))
        guard["PGREQUIREAUTH"] = "!password";
    if (constexpr int oldestToRefuse = 16; !guard.isEmpty() && majorVersion < oldestToRefuse)
        throw PostgreSQLSchemaCloneError::hostToolsRequiredWithoutTLS();
    if (isLocalHostName(source.connection.host))
        source.connection.host = settings().value(dockerHostAlias);
    co_return Clients::inContainer(container, source, guard);
}

}

PostgreSQLSchemaCloneError PostgreSQLSchemaCloneError::hostToolsRequiredForSSHTunnel()
{
    return PostgreSQLSchemaCloneError(
        "This source uses SSH or certificate-verified TLS. Brindle needs bundled/local pg_dump tools to clone its "
        "schema without weakening the source connection. Install the postgresql-client package or use a Brindle build "
        "that bundles PostgreSQL tools.");
}

PostgreSQLSchemaCloneError PostgreSQLSchemaCloneError::hostToolsRequiredWithoutTLS()
{
    return PostgreSQLSchemaCloneError(
        "This source has no TLS, and the container's pg_dump could be made to send the password in plain text. Install "
        "the postgresql-client package, or turn on TLS in the server. The SSL mode \"disable\" sends it anyway.");
}

PostgreSQLSchemaCloneError PostgreSQLSchemaCloneError::noCompatibleToolchain()
{
    return PostgreSQLSchemaCloneError("No pg_dump version compatible with the source PostgreSQL server was found.");
}

PostgreSQLSchemaCloneError PostgreSQLSchemaCloneError::unsupportedDestination()
{
    return PostgreSQLSchemaCloneError(
        "This Local Snapshot destination cannot receive an automatic PostgreSQL schema clone.");
}

QCoro::Task<> cloneSchemaIntoDockerDestination(SnapshotPostgreSQLEndpoint source, SnapshotPostgreSQLRuntime runtime,
                                               ProvisionedSnapshotDestination destination, std::stop_token stop)
{
    if (!isDockerSnapshot(destination.connection) || !destination.metadata().dockerContainer)
        throw PostgreSQLSchemaCloneError::unsupportedDestination();
    const QString container = *destination.metadata().dockerContainer;
    const Clients from = co_await clientsOfSource(asCarefulAsItsSession(source), runtime.majorVersion, container, stop);
    SnapshotPostgreSQLEndpoint inside { destination.connection, destination.password };
    inside.connection.port = 5432;
    const Clients to = Clients::inContainer(container, inside).asDestination();

    const SchemaDump dump = runtime.isSupabase() ? SchemaDump::ofSupabase() : SchemaDump::plain();
    const SnapshotProcessSpec prerequisites
        = from.session({ "--no-align", "--tuples-only", "--command", dump.prerequisitesQuery() });
    co_await SnapshotProcessRunner::runSchemaPipeline({ prerequisites, to.session() }, 600s, stop);
    if (!runtime.isSupabase()) {
        co_await replayReadable(dump, from, to, stop);
    } else {
        co_await replay(dump, from, to, stop);
        inside.connection.user = "supabase_admin";
        co_await replay(SchemaDump::ofSupabase("storage"), from,
                        Clients::inContainer(container, inside).asDestination(), stop);
    }
}

QCoro::Task<> cloneSchemaIntoLocalServer(SnapshotPostgreSQLEndpoint source, SnapshotPostgreSQLRuntime runtime,
                                         ProvisionedSnapshotDestination destination, std::stop_token stop)
{
    if (runtime.isSupabase())
        throw LocalSnapshotProvisioningError::supabaseAutomaticLocalUnsupported();
    const auto tools = co_await PostgreSQLToolchain::locate(runtime.majorVersion, stop);
    if (!tools)
        throw PostgreSQLSchemaCloneError::noCompatibleToolchain();
    const Clients to = Clients::onHost(*tools, { destination.connection, destination.password }).asDestination();
    SchemaDump dump = SchemaDump::plain();
    const SnapshotProcessSpec question
        = to.session({ "--no-align", "--tuples-only", "--command", "SHOW is_superuser" });
    if (const QString answer = co_await SnapshotProcessRunner::run(question, 30s, stop); answer.trimmed() != "on")
        dump.leaveOutEventTriggers();
    const Clients from = Clients::onHost(*tools, asCarefulAsItsSession(source));
    co_await replayReadable(dump, from, to, stop);
}
