/*
 * Carries out one copy: it opens the source, makes or picks a destination, copies the rows and
 * registers what it made. openSource comes first, because the version, extensions and runtime that
 * it finds decide how the destination is built. m_provisioned is set only when the run makes the
 * destination itself, and with it come schema cloning, registration and, after a failure, removal.
 * perform surrounds all this, so that cleaning up ends before the caller sees the error. Progress
 * is sent through beginStep where a stop may still interrupt, and through report where it may not.
 */
#include "snapshot/views/bring/model/SnapshotRun.h"

#include "connections/ConnectionManager.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "model/engine/DatabaseError.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"
#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/ServerProbes.h"
#include "snapshot/copy/provisioning/SupabaseCustomizations.h"
#include "snapshot/copy/provisioning/UnfinishedSnapshots.h"
#include "snapshot/copy/provisioning/clone/SchemaClone.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerDestination.h"

using Mode = DestinationChoice::Mode;

namespace {

constexpr auto cloningStatus = "Cloning PostgreSQL schema…";

std::shared_ptr<PostgreSQLEngine> engineOf(const std::optional<ConnectionSession> &session)
{
    // An empty session makes value() throw, while an engine of another kind ends in the readable
    // error below.
    if (auto engine = std::dynamic_pointer_cast<PostgreSQLEngine>(session.value().engine()))
        return engine;
    throw DatabaseError::unsupportedOperation("Local Snapshot execution currently supports PostgreSQL only");
}

}

SnapshotRun::SnapshotRun(ConnectionManager &connections, Order order, std::stop_token stop)
    : m_connections(connections),
      m_order(std::move(order)),
      m_stop(std::move(stop))
{
}

QCoro::Task<SnapshotRun::Outcome> SnapshotRun::perform()
{
    // A catch block cannot co_await, so the error is kept here and the waiting is done after the
    // block.
    std::exception_ptr failure;
    try {
        co_return co_await copyAndSave();
    } catch (const std::exception &) {
        failure = std::current_exception();
    }
    // Of a server that has died, the connection knows no reason.
    if (m_provisioned && m_provisioned->metadata().dockerContainer && !m_stop.stop_requested()) {
        // Asked before cleanUp, which removes the container. Without an answer the original error
        // stands.
        if (const auto lastWords = co_await lastWordsOf(*m_provisioned->metadata().dockerContainer))
            failure = std::make_exception_ptr(LocalSnapshotProvisioningError::dockerContainerDied(*lastWords));
    }
    co_await cleanUp();
    // A destination that could not be removed is only logged by cleanUp, so the reason for the
    // failure is what arrives here.
    std::rethrow_exception(failure);
}

QCoro::Task<SnapshotRun::Outcome> SnapshotRun::copyAndSave()
{
    co_await openSource();
    // In the remaining mode nothing is made: m_provisioned stays empty and openDestination uses
    // the chosen connection.
    if (m_order.mode == Mode::docker)
        co_await makeContainer();
    else if (m_order.mode == Mode::localPostgreSQL)
        co_await makeLocalDatabase();
    Connection destination = co_await openDestination();

    const auto sourceEngine = engineOf(m_sourceSession), destinationEngine = engineOf(m_destinationSession);
    // Only a destination made by this run is customized; a database that the user chose is left as
    // it is.
    if (m_runtime.isSupabase() && m_provisioned) {
        beginStep(Phase::preparingSchema, "Restoring Supabase customizations…");
        co_await restoreSupabaseCustomizations(sourceEngine, destinationEngine, m_stop);
    }
    beginStep(Phase::copyingData, "Copying data…");
    // Read after cloning and restoring, so that the destination's schema includes what those steps
    // created.
    const SnapshotSchemas schemas = co_await asTask(fetchSnapshotSchemas(sourceEngine, destinationEngine, m_stop));
    const LocalSnapshotExecutor executor {
        sourceEngine, destinationEngine,          schemas.source, schemas.destination, destination, {},
        {},           engineOf(m_watchingSession)
    };
    const auto copied = co_await asTask(executor.execute(m_order.plan, m_order.rules, m_order.transformKey, m_stop));

    // Closed before the snapshot is registered. If saving then fails, cleanUp calls this again and
    // finds the sessions empty.
    co_await closeSessions();
    if (m_provisioned)
        destination = co_await saveSnapshot(copied);
    co_return Outcome { destination, copied };
}

QCoro::Task<> SnapshotRun::openSource()
{
    Connection source = m_order.source;
    if (source.environment == ConnectionEnvironment::production)
        source.requiresTouchID = false; // the approval was that check
    const ConnectionSecrets secrets = co_await ConnectionSecrets::read(source, m_stop);
    // Two sessions with the same secrets: one to read, the other for the executor and the schema
    // cloning to watch with.
    m_sourceSession.emplace(co_await m_connections.openSession(source, { secrets, m_stop }));
    m_watchingSession.emplace(co_await m_connections.openSession(source, { secrets, m_stop }));

    const int majorVersion = co_await fetchPostgreSQLMajorVersion(engineOf(m_sourceSession), m_stop);
    m_extensions = co_await fetchInstalledExtensions(engineOf(m_sourceSession), m_stop);
    m_runtime = SnapshotPostgreSQLRuntime::resolve(source, majorVersion, m_extensions);

    m_sourceEndpoint = { source, secrets.password, m_connections.tunnels().localPort(m_sourceSession->tunnelID()),
                         engineOf(m_watchingSession), [this] {
                             // m_phase is read when the callback runs, so the message belongs to
                             // the phase of that moment. report does not throw on a stop, which
                             // keeps exceptions out of the cloning code that calls this.
                             report(m_phase, "Cloning the schema anew, since others have changed the source…");
                         } };
    // A source without SSH settings needs no port; with them, cloning has no way to the server
    // unless the tunnel has one.
    if (source.sshConfig && !m_sourceEndpoint.tunnelPort)
        throw DatabaseError::connectionFailed("The source SSH tunnel is not available for schema cloning.");
}

QCoro::Task<> SnapshotRun::makeContainer()
{
    // An image that is present skips both the download and its status, so "first run only" is
    // shown just when it applies.
    if (!co_await dockerImageIsPresent(m_runtime.dockerImage, m_stop)) {
        const QString status = m_runtime.isSupabase() ? "Downloading Supabase PostgreSQL %1 runtime — first run only…"
                                                      : "Downloading PostgreSQL %1 image — first run only…";
        beginStep(Phase::preparingDestination, status.arg(m_runtime.majorVersion));
        co_await pullDockerImage(m_runtime.dockerImage, m_stop);
    }
    beginStep(Phase::preparingDestination,
              m_runtime.isSupabase() ? "Starting isolated Supabase PostgreSQL…" : "Starting isolated PostgreSQL…");
    // Stored before the schema is cloned, so that a failure or stop in that step still leaves
    // cleanUp a container to remove.
    m_provisioned
        = co_await provisionDockerDestination(m_order.source.id, m_runtime, m_extensions, snapshotName(), m_stop);
    beginStep(Phase::preparingSchema, cloningStatus);
    co_await cloneSchemaIntoDockerDestination(m_sourceEndpoint, m_runtime, *m_provisioned, m_stop);
}

QCoro::Task<> SnapshotRun::makeLocalDatabase()
{
    // Refused here, before a database has been created that would have to be dropped again.
    if (m_runtime.isSupabase())
        throw LocalSnapshotProvisioningError::supabaseAutomaticLocalUnsupported();
    if (!m_order.target)
        throw LocalSnapshotProvisioningError::invalidLocalServer();
    const ConnectionSecrets secrets = co_await ConnectionSecrets::read(*m_order.target, m_stop);
    beginStep(Phase::preparingDestination, "Creating local PostgreSQL database…");
    // Launched and not awaited, so leftovers of earlier copies do not hold up this one.
    launch(dropUnfinishedSnapshots(m_connections.connections()));
    m_provisioned
        = co_await provisionLocalDatabaseDestination(m_order.source.id, m_runtime.majorVersion, m_extensions,
                                                     *m_order.target, secrets.password, snapshotName(), m_stop);
    beginStep(Phase::preparingSchema, cloningStatus);
    co_await cloneSchemaIntoLocalServer(m_sourceEndpoint, m_runtime, *m_provisioned, m_stop);
}

QCoro::Task<Connection> SnapshotRun::openDestination()
{
    if (!m_provisioned && !m_order.target)
        throw LocalSnapshotExecutionError::destinationMustBeLocal();
    // The phase must not go backwards. After cloning it is already preparingSchema and stays so;
    // with a chosen connection it advances from the source to the destination. This relies on the
    // order of the enumerators.
    beginStep(std::max(m_phase, Phase::preparingDestination), "Validating destination…");
    const Connection destination = m_provisioned ? m_provisioned->connection : *m_order.target;
    // A new destination is not registered until saveSnapshot, so its password is passed along. An
    // existing connection is opened with what is saved for it.
    m_destinationSession.emplace(
        co_await (m_provisioned ? m_connections.openSession(destination, { { m_provisioned->password }, m_stop })
                                : m_connections.openSaved(destination, { .stop = m_stop })));
    co_return destination;
}

QCoro::Task<Connection> SnapshotRun::saveSnapshot(LocalSnapshotExecutionResult copied)
{
    // report and not beginStep: the rows are complete, and a stop that comes now no longer throws
    // them away.
    report(Phase::finalizing, "Saving managed snapshot…");
    ManagedSnapshotMetadata &metadata = m_provisioned->connection.managedSnapshot.value();
    metadata.sourceConnectionName = m_order.source.name;
    metadata.rootTableName = rootTable().description();
    metadata.rowCount = copied.totalRows;
    metadata.tableCount = copied.tables.size();
    metadata.sourcePostgreSQLMajor = m_runtime.majorVersion;
    metadata.replacedColumnCount = m_order.privacy.replaced;
    metadata.keptColumnCount = m_order.privacy.kept;
    // The metadata are filled in through the reference first, so that the complete record is
    // registered.
    co_await registerProvisionedDestination(*m_provisioned, &m_connections);
    co_return std::as_const(m_provisioned->connection);
}

/// "orders 42 · Shop", without the key where the copy does not keep it either.
QString SnapshotRun::snapshotName() const
{
    QStringList key;
    for (const SnapshotPredicate &predicate : m_order.plan.roots.first().predicates) {
        // Only column names are compared, whatever the table. A replaced column of the same name
        // elsewhere therefore also keeps the value out of the title, which is the cautious side.
        const bool isReplaced = std::ranges::any_of(m_order.rules.asKeyValueRange(), [&](const auto &entry) {
            return entry.first.column == predicate.column && !entry.second.keepsValues();
        });
        if (!isReplaced)
            key << predicate.value.description();
    }
    // The key is cut to 40 characters. Where its value is left out, "orders " is trimmed and the
    // title reads "orders · Shop".
    return (rootTable().name + ' ' + key.join(", ").simplified().left(40)).trimmed() + " · " + m_order.source.name;
}

QCoro::Task<> SnapshotRun::closeSessions()
{
    // Sessions that were never opened are passed over, so this works at whatever step the run
    // failed, and a second call does nothing.
    for (std::optional<ConnectionSession> *session : { &m_sourceSession, &m_watchingSession, &m_destinationSession }) {
        if (*session)
            co_await (*session)->close();
        session->reset();
    }
}

QCoro::Task<> SnapshotRun::cleanUp()
{
    // beginStep would throw here, since the stop has been requested already.
    if (m_stop.stop_requested())
        report(m_phase, m_provisioned ? "Cleaning up local snapshot…" : "Cancelling…");
    // PostgreSQL does not normally drop a database while sessions are connected to it, so they are
    // closed before the destination is discarded.
    co_await closeSessions();
    if (!m_provisioned)
        co_return;
    try {
        co_await discardProvisionedDestination(*m_provisioned);
    } catch (const std::exception &error) {
        // Names the container or, without one, the database, so that the leftover can be found and
        // removed by hand.
        const QString name = m_provisioned->metadata().dockerContainer.value_or(m_provisioned->connection.database);
        logError("LocalSnapshot", name + " could not be removed: " + errorMessage(error));
    }
}

void SnapshotRun::report(Phase phase, const QString &status)
{
    m_phase = phase;
    emit advanced(phase, status);
}

void SnapshotRun::beginStep(Phase phase, const QString &status)
{
    // Checked before the report, so that a cancelled run does not announce a step that it will not
    // take.
    throwIfStopped(m_stop);
    report(phase, status);
}
