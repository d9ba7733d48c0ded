#include "snapshot/copy/planning/LocalSnapshotExecutor.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/DevelopmentDatabase.h"
#include "snapshot/copy/GivingWay.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/SnapshotSchema.h"
#include "snapshot/copy/planning/LocalSnapshotClosureBuilder.h"
#include "snapshot/copy/planning/writing/SnapshotWriter.h"
#include "snapshot/copy/privacy/PrivacyReview.h"
#include "snapshot/copy/privacy/SchemaCompatibility.h"

using namespace std::chrono_literals;

namespace {

// The source may be production, which comes first.
constexpr auto longestSourceRead = 5s;
constexpr auto longestWaitForSourceLock = 2s;

constexpr auto searchPathQuery = "SELECT pg_catalog.array_to_string(ARRAY(SELECT pg_catalog.quote_ident(name) "
                                 "FROM pg_catalog.unnest(pg_catalog.current_schemas(false)) AS name), ', ')";

void refuseUnsafeCopy(const LocalSnapshotExecutor &executor, const SchemaRelationshipGraph &graph,
                      const LocalSnapshotPlan &plan, const SnapshotSanitizationRules &rules)
{
    if (!isDevelopmentDatabase(executor.destinationConnection))
        throw LocalSnapshotExecutionError::destinationMustBeLocal();
    if (plan.hasWarning(SnapshotPlanWarning::Kind::rowBudgetReached))
        throw LocalSnapshotExecutionError::incompletePlan();
    const QSet<SnapshotTableID> tables = plan.tableIDs();
    const QStringList differences = checkSchemaCompatibility(executor.sourceSchema, executor.destinationSchema, tables);
    if (!differences.isEmpty())
        throw LocalSnapshotExecutionError::incompatibleDestination(differences);
    for (const auto &[table, rowCount] : plan.tables) {
        if (!graph.tables.contains(table))
            throw LocalSnapshotExecutionError::selectionChanged();
        if (graph.tables[table].primaryKeyColumns().isEmpty())
            throw LocalSnapshotExecutionError::missingPrimaryKey(table);
    }
    const QList<SensitiveColumnCandidate> sensitive = detectSensitiveColumns(graph, tables);
    validatePrivacyReview(sensitive + unsuspectedColumns(graph, tables, sensitive), rules);
    validateRelatedColumnRules(graph.relationships, tables, rules);
    validateGeneratedColumnRules(graph, tables, rules);
}

SnapshotRowsByTable readReviewedRows(const LocalSnapshotExecutor &executor, const SchemaRelationshipGraph &graph,
                                     const LocalSnapshotPlan &plan, const std::stop_token &stop)
{
    blockFor(executor.sourceEngine->beginReadOnlySnapshot(longestSourceRead, longestWaitForSourceLock, stop));
    const RollbackAtEnd rollback(*executor.sourceEngine);
    const PostgreSQLSnapshotTransactionSource source(executor.sourceEngine);
    const LocalSnapshotClosureBuilder builder { graph, source, executor.limits };
    const auto [rows, warnings] = builder.build(plan.roots, plan.relationshipPolicies, stop);
    // New warnings count too: rows beyond a limit leave the selection as it was, but not complete.
    const auto wasReviewed = [&plan](const SnapshotPlanWarning &warning) { return plan.warnings.contains(warning); };
    if (builder.selectionFingerprint(graph.tables, plan.fingerprintSalt, rows) != plan.selectionFingerprint
        || !std::ranges::all_of(warnings, wasReviewed))
        throw LocalSnapshotExecutionError::selectionChanged();
    return rows;
}

SnapshotRowsByTable readWithoutHoldingOthersUp(const LocalSnapshotExecutor &executor,
                                               const SchemaRelationshipGraph &graph, const LocalSnapshotPlan &plan,
                                               const std::stop_token &stop)
{
    const QString name = GivingWay::newSessionName();
    blockFor(executor.sourceEngine->executeCommand("SET application_name = '" + name + '\'', stop));
    GivingWay givingWay(executor.sourceWatcher, name, GivingWay::Ending::statement);
    while (true) {
        try {
            return readReviewedRows(executor, graph, plan, stop);
        } catch (const std::exception &) {
            if (stop.stop_requested() || !givingWay.callsForNewAttempt())
                throw;
        }
    }
}

/// With the usual substitutes if the destination takes them.
void writeSanitized(const LocalSnapshotExecutor &executor, const QList<SnapshotTableRows> &tables,
                    SnapshotSanitizer sanitizer, const std::stop_token &stop)
{
    while (true) {
        try {
            return SnapshotWriter(*executor.destinationEngine, executor.destinationSchema, sanitizer,
                                  executor.options.insertBatchSize, stop)
                .write(tables);
        } catch (const LocalSnapshotExecutionError &error) {
            if (!sanitizer.keepShapeOf(error.refusedColumns()))
                throw;
        }
    }
}

}

QFuture<LocalSnapshotExecutionResult> LocalSnapshotExecutor::execute(LocalSnapshotPlan plan,
                                                                     SnapshotSanitizationRules rules,
                                                                     QByteArray transformKey,
                                                                     std::stop_token stop) const
{
    return runOnOwnQueue([*this, plan, rules, transformKey, stop] {
        const SchemaRelationshipGraph graph(sourceSchema);
        refuseUnsafeCopy(*this, graph, plan, rules);
        const SnapshotRowsByTable rows = readWithoutHoldingOthersUp(*this, graph, plan, stop);
        writeSanitized(*this, insertionOrder(graph, rows),
                       SnapshotSanitizer(transformKey, rules, graph, plan.tableIDs()), stop);
        return LocalSnapshotExecutionResult { plan.tables, totalRowCount(plan.tables) };
    });
}

QFuture<SnapshotSchemas> fetchSnapshotSchemas(std::shared_ptr<PostgreSQLEngine> source,
                                              std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop)
{
    return runOnOwnQueue([source, destination, stop] {
        const DatabaseValue path = blockFor(source->queryPreservingNumerics(searchPathQuery, stop)).value(0, 0);
        blockFor(destination->executeCommand(
            "SELECT pg_catalog.set_config('search_path', " + sqlLiteral(path) + ", false)", stop));
        const QFuture<SchemaInfo> ofDestination = fetchSnapshotSchema(destination, stop);
        return SnapshotSchemas { blockFor(fetchSnapshotSchema(source, stop)), blockFor(ofDestination) };
    });
}
