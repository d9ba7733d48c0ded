/*
 * Takes one snapshot from planning through copying to opening the result, with m_stage deciding
 * which requests are accepted. startPlanning, startRun and openDestination check the stage, take a
 * stop token from m_operation and launch a coroutine that settles in ready, planned or completed.
 * Planning fills m_plan, m_startingTable and m_privacy; the run reads the plan and the choices and
 * fills m_outcome; opening reads m_outcome. The coroutines hand their failures to fallBackTo,
 * which turns them into a stage and a message. Listeners learn of progress through changed and
 * read the state again.
 */
#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"

#include "connections/ConnectionManager.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "platform/Log.h"
#include "platform/OwnerCheck.h"
#include "platform/waiting/Stopping.h"
#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/planning/LocalSnapshotPlanner.h"
#include "snapshot/copy/planning/SnapshotSchema.h"
#include "snapshot/copy/provisioning/ServerProbes.h"

namespace {

// Planning and a copy that starts soon enough after it share one approval; a longer review leads
// to a second prompt.
constexpr int approvalSeconds = 300;

/// Other rows than the reviewed ones, or a sensitive column that the review did not show.
bool callsForNewPlan(const std::exception &error)
{
    // An execution error of another kind leaves the plan usable, so the same review can be run
    // again.
    if (const auto *refusal = dynamic_cast<const LocalSnapshotExecutionError *>(&error))
        return refusal->kind() == LocalSnapshotExecutionError::Kind::selectionChanged;
    const auto *refusal = dynamic_cast<const SnapshotPrivacyError *>(&error);
    // The cast gives null for an unrelated error, such as a lost connection, and the answer is
    // then no.
    return refusal && refusal->isAboutUnresolvedColumns();
}

QCoro::Task<> requireKeyRing(std::stop_token stop)
{
    if (!co_await untilStopped(hasKeyRing(), stop))
        throw Error("This desktop has no key ring, in which a snapshot keeps its passwords. Start one and try again.");
}

TableInfo tableToOpen(const SchemaInfo &schema, const SnapshotTableID &wanted)
{
    // The connected schema may not list the table. The tab then gets a TableInfo with the two
    // names and no columns.
    const TableInfo *table = schema.find(wanted.schema, wanted.name);
    return table ? *table : TableInfo { .name = wanted.name, .schema = wanted.schema };
}

}

// m_destination is given the member m_source, since the parameter of that origin has been moved
// from by then. This relies on m_source being declared before m_destination.
LocalSnapshotViewModel::LocalSnapshotViewModel(ConnectionManager &connections, Connection source, SnapshotRoot root)
    : m_connections(connections),
      m_source(std::move(source)),
      m_root(std::move(root)),
      m_destination(connections, m_source)
{
    connect(&connections, &ConnectionManager::connectionsChanged, this, &LocalSnapshotViewModel::changed);
}

bool LocalSnapshotViewModel::isBusy() const
{
    // Named by the stages at rest, so a stage that is added later counts as busy until it is
    // listed here. Cancelling is busy too.
    return m_stage != Stage::ready && m_stage != Stage::planned && m_stage != Stage::completed;
}

void LocalSnapshotViewModel::cancel()
{
    // The stage moves to cancelling only once, and the running coroutine takes it out again when
    // it ends. The status text has to be chosen before enter overwrites the stage it depends on.
    if (isBusy() && m_stage != Stage::cancelling) {
        m_runStatus = m_stage == Stage::running ? "Cancelling and cleaning up…" : "Cancelling…";
        enter(Stage::cancelling);
    }
    // Also reached when the model is not busy: the detection that prepare starts runs in stage
    // ready, and this is what stops it.
    m_operation.stop();
}

void LocalSnapshotViewModel::enter(Stage stage, std::optional<QString> errorMessage)
{
    // A call without a message clears the previous one, so an old error does not outlive the next
    // step.
    m_stage = stage;
    m_errorMessage = std::move(errorMessage);
    emit changed();
}

void LocalSnapshotViewModel::fallBackTo(Stage stage, const std::exception &error, const QString &preface)
{
    // A cancellation is no failure to show: the stage goes back without a message. Any other error
    // is shown after the preface, unless a cancel is under way; then it goes to the log alone.
    if (isCancellation(error))
        return enter(stage);
    if (m_stage != Stage::cancelling)
        return enter(stage, preface + ::errorMessage(error));
    // Most likely the cancel's own doing; but it may name what could not be removed.
    logError("LocalSnapshot", "While cancelling: " + ::errorMessage(error));
    enter(stage);
}

// Approval

bool LocalSnapshotViewModel::needsApproval() const
{
    // Before the first approval m_approvalEnd is invalid, which counts as expired. Sources that
    // are not production never need approval.
    return m_source.environment == ConnectionEnvironment::production
        && (!m_approvalEnd.isValid() || m_approvalEnd <= QDateTime::currentDateTimeUtc());
}

QCoro::Task<> LocalSnapshotViewModel::requestProductionApproval(QString reason)
{
    if (!needsApproval())
        co_return;
    if (!co_await awaitFor(this, authenticateDeviceOwner("Brindle needs approval to " + reason + '.')))
        throw Error("“Confirm It Is You” was cancelled. Without it, nothing is read from a production database.");
    // Counted from the answer, so time spent in the prompt costs nothing. Approved at 10:00:00, a
    // run that starts at 10:04:59 asks nothing, and one at 10:05:00 asks again.
    m_approvalEnd = QDateTime::currentDateTimeUtc().addSecs(approvalSeconds);
}

// The destination

QCoro::Task<> LocalSnapshotViewModel::prepare()
{
    const std::stop_token stop = m_operation.begin();
    co_await awaitFor(this, detectCapabilities(stop));
    // startPlanning begins an operation with a token of its own, which would know nothing of a
    // cancel during the detection.
    if (!stop.stop_requested())
        startPlanning();
}

/// Goes by what is known without the source where that may not be asked yet, or does not answer.
QCoro::Task<> LocalSnapshotViewModel::detectCapabilities(std::stop_token stop)
{
    m_isDetectingCapabilities = true;
    emit changed();
    // For a production source without approval nothing is queried and sourceMajorVersion stays
    // empty. planSnapshot takes that as the sign to detect again once approval is there.
    if (const auto engine = m_connections.engineOf<PostgreSQLEngine>(m_source.id); engine && !needsApproval()) {
        try {
            m_destination.sourceMajorVersion = co_await awaitFor(this, fetchPostgreSQLMajorVersion(engine, stop));
            const QSet<QString> extensions = co_await awaitFor(this, fetchInstalledExtensions(engine, stop));
            m_destination.isSupabaseSource = isSupabaseDatabase(m_source, extensions);
        } catch (const std::exception &) {
            // Planning meets the same failure, and shows it.
        }
    }
    m_destination.capabilities
        = co_await awaitFor(this, LocalSnapshotCapabilities::detect(m_destination.sourceMajorVersion));
    // Detection can run a second time from planSnapshot, and must not replace a mode that the user
    // has picked meanwhile.
    if (!m_hasUserSelectedDestination)
        m_destination.chooseBestMode();
    // Must be cleared before prepare calls startPlanning, because needsPlanning refuses while it
    // is set in stage ready.
    m_isDetectingCapabilities = false;
    emit changed();
}

void LocalSnapshotViewModel::checkObstaclesAgain()
{
    // With both capabilities present there is nothing more to find.
    if (!isBusy() && !m_isDetectingCapabilities
        && m_destination.capabilities != LocalSnapshotCapabilities { true, true })
        launch(detectNewCapabilities());
}

QCoro::Task<> LocalSnapshotViewModel::detectNewCapabilities()
{
    // Lighter than detectCapabilities: it reuses the known version instead of querying the source,
    // and leaves the mode alone so that the selection does not jump when the user returns.
    m_destination.capabilities
        = co_await awaitFor(this, LocalSnapshotCapabilities::detect(m_destination.sourceMajorVersion));
    emit changed();
}

void LocalSnapshotViewModel::chooseDestination(DestinationChoice::Mode mode)
{
    if (isBusy())
        return;
    m_hasUserSelectedDestination = true;
    m_destination.mode = mode;
    m_errorMessage.reset();
    emit changed();
}

void LocalSnapshotViewModel::selectConnection(const QUuid &id)
{
    m_destination.select(id);
    m_errorMessage.reset();
    emit changed();
}

// The plan

bool LocalSnapshotViewModel::needsPlanning() const
{
    // In stage ready a plan is due as soon as detection is over; in stage planned only an outdated
    // one is replaced. The other stages never ask for one.
    return m_stage == Stage::ready ? !m_isDetectingCapabilities : m_stage == Stage::planned && m_isPlanOutdated;
}

void LocalSnapshotViewModel::startPlanning()
{
    if (needsPlanning())
        launch(planSnapshot(m_operation.begin()));
}

QCoro::Task<> LocalSnapshotViewModel::planSnapshot(std::stop_token stop)
{
    const auto engine = m_connections.engineOf<PostgreSQLEngine>(m_source.id);
    // Tested before any prompt, so that nobody approves a plan that cannot be made.
    if (!engine || m_connections.isSessionLost())
        co_return enter(Stage::ready, "Reconnect to the PostgreSQL source before planning this snapshot.");
    enter(Stage::planning);
    try {
        co_await awaitFor(this, requireKeyRing(stop)); // better said now than after the review
        co_await awaitFor(this, requestProductionApproval("plan a Local Snapshot from " + m_source.name));
        // Has to follow the approval: before it, detectCapabilities would skip the source once
        // more.
        if (!m_destination.sourceMajorVersion)
            co_await awaitFor(this, detectCapabilities(stop));
        // Not the schema from the time of connecting: a column that was added since must show in the review.
        const SchemaRelationshipGraph graph(co_await awaitFor(this, fetchSnapshotSchema(engine, stop)));
        m_plan = co_await awaitFor(this, planFrom(graph, stop));
        m_startingTable = graph.nodeOf(m_root.table);
        // The old choices are kept aside while new ones are built for the tables of the new plan.
        // On the first plan they are empty, and takeOver changes nothing.
        const PrivacyChoices earlier = std::exchange(m_privacy, { graph, m_plan->tableIDs() });
        // What earlier copies replaced is proposed first and the choices of this sheet are applied
        // after it, so that the more recent decision wins.
        m_privacy.proposeAgain(columnsReplacedEarlier());
        m_privacy.takeOver(earlier);
        m_isPlanOutdated = false;
        emit planChanged();
        enter(Stage::planned);
    } catch (const std::exception &error) {
        // Also when an outdated plan was to be replaced: stage ready keeps canRun false and lets
        // planning start again.
        fallBackTo(Stage::ready, error);
    }
}

/// On sessions of its own, since it may end what they do.
QCoro::Task<LocalSnapshotPlan> LocalSnapshotViewModel::planFrom(SchemaRelationshipGraph graph, std::stop_token stop)
{
    Connection source = m_source;
    source.requiresTouchID = false; // the user has a session already
    const ConnectionSecrets secrets = co_await awaitFor(this, ConnectionSecrets::read(source, stop));
    ConnectionSession reading = co_await awaitFor(this, m_connections.openSession(source, { secrets, stop }));
    // Declared right after its session, so the session is ended even if opening the second one
    // throws. A scope guard cannot co_await, hence the plain call to abandon.
    const auto endReading = qScopeGuard([&reading] { reading.abandon(); });
    ConnectionSession watching = co_await awaitFor(this, m_connections.openSession(source, { secrets, stop }));
    const auto endWatching = qScopeGuard([&watching] { watching.abandon(); });
    const LocalSnapshotPlanner planner { graph,
                                         { std::dynamic_pointer_cast<PostgreSQLEngine>(reading.engine()),
                                           std::dynamic_pointer_cast<PostgreSQLEngine>(watching.engine()) } };
    co_return co_await awaitFor(this, planner.plan({ m_root }, {}, stop));
}

QList<ReplacedColumn> LocalSnapshotViewModel::columnsReplacedEarlier() const
{
    // m_source is a copy from the time of construction, so the list is read from the connection as
    // it is now. If that has been deleted, the copy answers, and an absent list counts as empty.
    return m_connections.connection(m_source.id).value_or(m_source).replacedColumns.value_or(QList<ReplacedColumn>());
}

/// Also for the case that this copy fails, and another sheet makes the next.
void LocalSnapshotViewModel::rememberReplacedColumns()
{
    const QList<ReplacedColumn> earlier = columnsReplacedEarlier(), replaced = m_privacy.replacedByHand(earlier);
    std::optional<Connection> source = m_connections.connection(m_source.id);
    // A connection that was deleted meanwhile is not brought back by saving it, and an unchanged
    // list causes no save.
    if (!source || replaced == earlier)
        return;
    // Only this field of the current connection is changed, so other edits made since the sheet
    // was opened survive.
    source->replacedColumns = replaced;
    m_connections.saveConnection(*source);
}

void LocalSnapshotViewModel::setPrivacyOption(const SnapshotColumnID &column, SnapshotPrivacyRuleOption option)
{
    m_privacy.setOption(column, option);
    m_errorMessage.reset();
    emit changed();
}

void LocalSnapshotViewModel::setPrivacyOptionOfUnresolved(SnapshotPrivacyRuleOption option)
{
    m_privacy.setOptionOfUnresolved(option);
    m_errorMessage.reset();
    emit changed();
}

// The copy

bool LocalSnapshotViewModel::canRun() const
{
    // The stage comes first because planned is entered only with m_plan set, which makes the
    // dereference at the end valid.
    return m_stage == Stage::planned && !m_isPlanOutdated && m_privacy.unresolvedCandidates().isEmpty()
        && m_destination.isReady() && m_plan->canBeCopied();
}

void LocalSnapshotViewModel::startRun()
{
    if (canRun())
        launch(runSnapshot(m_operation.begin()));
}

QCoro::Task<> LocalSnapshotViewModel::runSnapshot(std::stop_token stop)
{
    try {
        // Throws before anything is remembered or started; the stage is then still planned.
        const SnapshotSanitizationRules rules = m_privacy.checkedRules();
        rememberReplacedColumns();
        // Set before enter, whose signal would otherwise show the phase and status of the previous
        // run.
        m_runPhase = SnapshotRun::Phase::preparingSource;
        m_runStatus = "Preparing source…";
        enter(Stage::running);
        // The review may have taken longer than the approval lasts.
        co_await awaitFor(this, requestProductionApproval("create a Local Snapshot"));
        co_await awaitFor(this, requireKeyRing(stop));

        SnapshotRun run(m_connections,
                        { m_source, *m_plan, rules, m_privacy.tally(), m_transformKey, m_destination.mode,
                          m_destination.selected() },
                        stop);
        connect(&run, &SnapshotRun::advanced, this, [this](SnapshotRun::Phase phase, const QString &status) {
            m_runPhase = phase;
            m_runStatus = status;
            emit changed();
        });
        m_outcome = co_await awaitFor(this, run.perform());
        // A cancel that comes too late to stop the copy ends here as well: the stage goes from
        // cancelling to completed.
        enter(Stage::completed);
    } catch (const std::exception &error) {
        // An outdated plan blocks canRun and makes needsPlanning true; after other failures the
        // user can try again with the same plan.
        m_isPlanOutdated = callsForNewPlan(error);
        if (const auto *refusal = dynamic_cast<const LocalSnapshotExecutionError *>(&error);
            refusal && !refusal->refusals().isEmpty()) {
            // The refused columns become unresolved, which keeps canRun false until each has
            // another choice.
            m_privacy.refuse({ refusal->refusals().keyBegin(), refusal->refusals().keyEnd() });
            emit planChanged();
        }
        fallBackTo(Stage::planned, error);
    }
}

void LocalSnapshotViewModel::openDestination()
{
    if (m_stage == Stage::completed)
        launch(openCompletedDestination(m_operation.begin()));
}

QCoro::Task<> LocalSnapshotViewModel::openCompletedDestination(std::stop_token stop)
{
    enter(Stage::openingDestination);
    try {
        co_await awaitFor(this, m_connections.connect(m_outcome->destination, { .stop = stop }));
    } catch (const std::exception &error) {
        // Back to completed, since the copy itself is intact and opening can be tried again.
        co_return fallBackTo(Stage::completed, error, "Could not open the local destination: ");
    }
    // Read after connect, so that it is the schema of the copy and not of the source.
    const TableInfo table = tableToOpen(m_connections.currentSchema().value(), m_root.table);
    enter(Stage::completed);
    emit didOpenDestination(); // first, so that the new tab gets the keyboard
    notifications().post(brindleBrowseTable, { table });
}
