#pragma once

#include "connections/ConnectionSession.h"
#include "snapshot/copy/planning/LocalSnapshotExecutor.h"
#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/copy/provisioning/SnapshotPostgreSQLRuntime.h"
#include "snapshot/copy/provisioning/clone/SnapshotPostgreSQLEndpoint.h"
#include "snapshot/views/bring/model/DestinationChoice.h"
#include "snapshot/views/bring/model/PrivacyChoices.h"

/// Turns a reviewed plan into a local database. It awaits on behalf of no owner, so that it still cleans up when its
/// sheet has gone: it lives in the coroutine that performs it.
class SnapshotRun final : public QObject {
    Q_OBJECT
public:
    enum class Phase { preparingSource, preparingDestination, preparingSchema, copyingData, finalizing };

    struct Order {
        /// If it is a production database, the owner has approved.
        Connection source;
        LocalSnapshotPlan plan;
        SnapshotSanitizationRules rules;
        PrivacyTally privacy;
        /// Runs with one key give equal values equal substitutes.
        QByteArray transformKey;
        DestinationChoice::Mode mode;
        /// The local server, or the existing database.
        std::optional<Connection> target;
    };
    struct Outcome {
        /// A saved connection.
        Connection destination;
        LocalSnapshotExecutionResult copied;
    };

    SnapshotRun(ConnectionManager &connections, Order order, std::stop_token stop);

    /// Once. Before it throws, all that it has opened is closed and all that it has made is removed. A stop that comes
    /// after the rows were committed has no effect.
    QCoro::Task<Outcome> perform();

signals:
    void advanced(SnapshotRun::Phase phase, const QString &status);

private:
    QCoro::Task<Outcome> copyAndSave();
    QCoro::Task<> openSource();
    QCoro::Task<> makeContainer();
    QCoro::Task<> makeLocalDatabase();
    QCoro::Task<Connection> openDestination();
    QCoro::Task<Connection> saveSnapshot(LocalSnapshotExecutionResult copied);
    QCoro::Task<> closeSessions();
    QCoro::Task<> cleanUp();

    void report(Phase phase, const QString &status);
    /// Throws UserCancelled after a stop.
    void beginStep(Phase phase, const QString &status);
    const SnapshotTableID &rootTable() const { return m_order.plan.roots.first().table; }
    QString snapshotName() const;

    ConnectionManager &m_connections;
    const Order m_order;
    const std::stop_token m_stop;
    Phase m_phase = Phase::preparingSource;

    SnapshotPostgreSQLEndpoint m_sourceEndpoint;
    QSet<QString> m_extensions;
    SnapshotPostgreSQLRuntime m_runtime;

    // What a failure has to undo.
    std::optional<ConnectionSession> m_sourceSession;
    std::optional<ConnectionSession> m_watchingSession;
    std::optional<ConnectionSession> m_destinationSession;
    std::optional<ProvisionedSnapshotDestination> m_provisioned;
};
