/*
 * Copies a reviewed plan from the source to the destination, and reads the two schemas that such a
 * copy compares. `execute` first checks what can be told from the schemas, the plan and the rules,
 * then reads the rows anew and holds them against the review, and only then writes them through
 * the sanitizer. Each step throws when it refuses, so the order matters: no row is read for a plan
 * that cannot run, and none is written from a selection that was not reviewed.
 */
#include "snapshot/copy/planning/LocalSnapshotExecutor.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/DevelopmentDatabase.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/SnapshotSchema.h"
#include "snapshot/copy/planning/SnapshotReader.h"
#include "snapshot/copy/planning/writing/SnapshotWriter.h"
#include "snapshot/copy/privacy/PrivacyReview.h"
#include "snapshot/copy/privacy/SchemaCompatibility.h"

namespace {

// `current_schemas(false)` gives the schemas that exist, without the implicit ones such as
// pg_catalog. Each name is quoted where it needs it, so the result, such as app, "Sales", can be
// set as a search path as it stands. The functions are qualified so that the session's own path
// does not matter.
constexpr auto searchPathQuery = "SELECT pg_catalog.array_to_string(ARRAY(SELECT pg_catalog.quote_ident(name) "
                                 "FROM pg_catalog.unnest(pg_catalog.current_schemas(false)) AS name), ', ')";

void refuseUnsafeCopy(const LocalSnapshotExecutor &executor, const SchemaRelationshipGraph &graph,
                      const LocalSnapshotPlan &plan, const SnapshotSanitizationRules &rules)
{
    if (!isDevelopmentDatabase(executor.destinationConnection))
        throw LocalSnapshotExecutionError::destinationMustBeLocal();
    // Such a plan lacks rows that others may need.
    if (plan.hasWarning(SnapshotPlanWarning::Kind::rowBudgetReached))
        throw LocalSnapshotExecutionError::incompletePlan();
    const QSet<SnapshotTableID> tables = plan.tableIDs();
    const QStringList differences = checkSchemaCompatibility(executor.sourceSchema, executor.destinationSchema, tables);
    if (!differences.isEmpty())
        throw LocalSnapshotExecutionError::incompatibleDestination(differences);
    for (const auto &[table, rowCount] : plan.tables) {
        // The plan may be older than the schema. This is asked first, so that a table that is gone
        // is reported as a change and not as one without a primary key.
        if (!graph.tables.contains(table))
            throw LocalSnapshotExecutionError::selectionChanged();
        if (graph.tables[table].primaryKeyColumns().isEmpty())
            throw LocalSnapshotExecutionError::missingPrimaryKey(table);
    }
    const QList<SensitiveColumnCandidate> sensitive = detectSensitiveColumns(graph, tables);
    // Both lists together, so the rules are checked against the columns that raised no suspicion
    // as well.
    validatePrivacyReview(sensitive + unsuspectedColumns(graph, tables, sensitive), rules);
    validateRelatedColumnRules(graph.relationships, tables, rules);
    validateGeneratedColumnRules(graph, tables, sensitive, rules);
}

/// Rows may have come and gone since the review, but only in tables whose columns it showed.
SnapshotRowsByTable readReviewedRows(const LocalSnapshotExecutor &executor, const SchemaRelationshipGraph &graph,
                                     const LocalSnapshotPlan &plan, const std::stop_token &stop)
{
    const SnapshotReader reader { executor.sourceEngine, executor.sourceWatcher };
    const auto [rows, warnings] = reader.select(graph, executor.limits, plan.roots, plan.relationshipPolicies, stop);
    // Compares the whole warning, with its limit and table. A warning that has gone since the
    // review does no harm; a new one stops the copy.
    const auto wasReviewed = [&plan](const SnapshotPlanWarning &warning) { return plan.warnings.contains(warning); };
    // Fewer tables than planned will do, more will not. If customers and orders were reviewed,
    // finding only customers goes on, while a row of payments ends the run, as nobody has seen its
    // columns.
    if (rows.isEmpty() || !plan.tableIDs().contains(QSet<SnapshotTableID>(rows.keyBegin(), rows.keyEnd()))
        || !std::ranges::all_of(warnings, wasReviewed))
        throw LocalSnapshotExecutionError::selectionChanged();
    return rows;
}

/// With the usual substitutes if the destination takes them.
void writeSanitized(const LocalSnapshotExecutor &executor, const QList<SnapshotTableRows> &tables,
                    SnapshotSanitizer sanitizer, const std::stop_token &stop)
{
    // Every turn writes all tables again with a new writer. It ends with a return, or with an
    // error that leaves the loop.
    while (true) {
        try {
            return SnapshotWriter(*executor.destinationEngine, executor.destinationSchema, sanitizer,
                                  executor.options.insertBatchSize, stop)
                .write(tables);
        } catch (const LocalSnapshotExecutionError &error) {
            // `adaptTo` changes this function's own copy of the sanitizer. If it cannot, the
            // refusal goes to the caller unchanged.
            if (!sanitizer.adaptTo(error.refusals()))
                throw;
        } catch (const DatabaseError &error) {
            // Passed on as they are, so that the caller can still tell a stop from a destination
            // that failed.
            if (error.isCancellation() || error.kind() == DatabaseError::Kind::unsupportedOperation)
                throw;
            throw LocalSnapshotExecutionError::destinationFailed(error);
        }
    }
}

}

QFuture<LocalSnapshotExecutionResult> LocalSnapshotExecutor::execute(LocalSnapshotPlan plan,
                                                                     SnapshotSanitizationRules rules,
                                                                     QByteArray transformKey,
                                                                     std::stop_token stop) const
{
    // Everything is captured by value, since `execute` returns while the work still runs.
    return runOnOwnQueue(
        [*this, plan, rules, transformKey, stop] {
            const SchemaRelationshipGraph graph(sourceSchema);
            refuseUnsafeCopy(*this, graph, plan, rules);
            const SnapshotRowsByTable rows = readReviewedRows(*this, graph, plan, stop);
            writeSanitized(*this, insertionOrder(graph, rows),
                           SnapshotSanitizer(transformKey, rules, graph, plan.tableIDs()), stop);
            // Counted from the rows just read and not from the plan, whose numbers may be out of
            // date.
            const QList<SnapshotTablePlan> copied = snapshotTablePlans(rows);
            return LocalSnapshotExecutionResult { copied, totalRowCount(copied) };
        },
        RequestOwner::user);
}

QFuture<SnapshotSchemas> fetchSnapshotSchemas(std::shared_ptr<PostgreSQLEngine> source,
                                              std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop)
{
    return runOnOwnQueue(
        [source, destination, stop] {
            const DatabaseValue path = blockFor(source->queryPreservingNumerics(searchPathQuery, stop)).value(0, 0);
            // Waited for, because the catalog queries below depend on it. The `false` makes the
            // setting last for the session and not just for the transaction.
            blockFor(destination->executeCommand(
                "SELECT pg_catalog.set_config('search_path', " + sqlLiteral(path) + ", false)", stop));
            // Started before the wait for the source, so that the two servers work at the same
            // time.
            const QFuture<SchemaInfo> ofDestination = fetchSnapshotSchema(destination, stop);
            return SnapshotSchemas { blockFor(fetchSnapshotSchema(source, stop)), blockFor(ofDestination) };
        },
        RequestOwner::user);
}
