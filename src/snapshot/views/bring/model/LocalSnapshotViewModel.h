#pragma once

#include "platform/waiting/LatestRequest.h"
#include "platform/RandomBytes.h"
#include "snapshot/views/bring/model/PrivacyChoices.h"
#include "snapshot/views/bring/model/SnapshotRun.h"

/// The way of one row into a local database: planned, reviewed, copied and opened, one at a time. Nothing is read from
/// a production source before the owner of the device has approved.
class LocalSnapshotViewModel final : public QObject {
    Q_OBJECT
public:
    enum class Stage { ready, planning, planned, running, cancelling, completed, openingDestination };

    LocalSnapshotViewModel(ConnectionManager &connections, Connection source, SnapshotRoot root);

    const Connection &sourceConnection() const { return m_source; }
    const SnapshotRoot &root() const { return m_root; }
    Stage stage() const { return m_stage; }
    bool isBusy() const;
    const std::optional<QString> &errorMessage() const { return m_errorMessage; }

    /// Looks for the best destination, then plans.
    QCoro::Task<> prepare();
    bool isDetectingCapabilities() const { return m_isDetectingCapabilities; }
    /// For a user who comes back from starting Docker or installing tools.
    void checkObstaclesAgain();
    const DestinationChoice &destination() const { return m_destination; }
    void chooseDestination(DestinationChoice::Mode mode);
    void selectConnection(const QUuid &id);

    /// There is no plan, or one that the source has outrun, and none is being made.
    bool needsPlanning() const;
    void startPlanning();
    const std::optional<LocalSnapshotPlan> &plan() const { return m_plan; }
    /// The planned table that holds the root: for a partition, the table that it is a part of.
    const SnapshotTableID &startingTable() const { return m_startingTable; }
    const PrivacyChoices &privacy() const { return m_privacy; }
    void setPrivacyOption(const SnapshotColumnID &column, SnapshotPrivacyRuleOption option);
    void setPrivacyOptionOfUnresolved(SnapshotPrivacyRuleOption option);

    bool canRun() const;
    void startRun();
    SnapshotRun::Phase runPhase() const { return m_runPhase; }
    const QString &runStatus() const { return m_runStatus; }
    const std::optional<SnapshotRun::Outcome> &outcome() const { return m_outcome; }

    /// Makes the copy the active connection and asks for a tab with the root's table.
    void openDestination();

    /// The model stays busy until the work has ended and been cleaned up.
    void cancel();

signals:
    void changed();
    /// Before `changed`. The privacy choices are new too, or have been refused.
    void planChanged();
    void didOpenDestination();

private:
    QCoro::Task<> detectCapabilities(std::stop_token stop);
    QCoro::Task<> detectNewCapabilities();
    QCoro::Task<> planSnapshot(std::stop_token stop);
    QCoro::Task<LocalSnapshotPlan> planFrom(SchemaRelationshipGraph graph, std::stop_token stop);
    QList<ReplacedColumn> columnsReplacedEarlier() const;
    void rememberReplacedColumns();
    QCoro::Task<> runSnapshot(std::stop_token stop);
    QCoro::Task<> openCompletedDestination(std::stop_token stop);
    bool needsApproval() const;
    QCoro::Task<> requestProductionApproval(QString reason);

    void enter(Stage stage, std::optional<QString> errorMessage = {});
    void fallBackTo(Stage stage, const std::exception &error, const QString &preface = {});

    ConnectionManager &m_connections;
    const Connection m_source;
    const SnapshotRoot m_root;
    /// Nobody needs it after the last run of this model, so no key ring keeps it.
    const QByteArray m_transformKey = randomBytes(32);
    Stage m_stage = Stage::ready;
    std::optional<QString> m_errorMessage;
    LatestRequest m_operation;
    QDateTime m_approvalEnd;

    DestinationChoice m_destination;
    bool m_isDetectingCapabilities = false;
    bool m_hasUserSelectedDestination = false;

    std::optional<LocalSnapshotPlan> m_plan;
    SnapshotTableID m_startingTable;
    PrivacyChoices m_privacy;
    bool m_isPlanOutdated = false;

    SnapshotRun::Phase m_runPhase = SnapshotRun::Phase::preparingSource;
    QString m_runStatus;
    std::optional<SnapshotRun::Outcome> m_outcome;
};
