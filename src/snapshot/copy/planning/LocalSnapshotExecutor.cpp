#include "snapshot/copy/planning/LocalSnapshotExecutor.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/Log.h"
#include "snapshot/copy/DevelopmentDatabase.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/InsertionOrder.h"
#include "snapshot/copy/planning/LocalSnapshotClosureBuilder.h"
#include "snapshot/copy/planning/SnapshotTriggers.h"
#include "snapshot/copy/privacy/PrivacyReview.h"
#include "snapshot/copy/privacy/SchemaCompatibility.h"
#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include <QScopeGuard>

using namespace std::chrono_literals;

namespace {

// The source may be production, which comes first.
constexpr auto longestSourceRead = 5s;
constexpr auto longestWaitForSourceLock = 2s;

constexpr auto uniqueViolation = "23505";

constexpr auto searchPathQuery = "SELECT pg_catalog.array_to_string(ARRAY(SELECT pg_catalog.quote_ident(name) "
                                 "FROM pg_catalog.unnest(pg_catalog.current_schemas(false)) AS name), ', ')";

/// Undoes what has not been committed by then.
auto rollBackAtEnd(PostgreSQLEngine &engine)
{
    return qScopeGuard([&engine] {
        try {
            blockFor(engine.rollback());
        } catch (const std::exception &error) {
            logError("LocalSnapshot", "Could not roll back: " + errorMessage(error));
        }
    });
}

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
    validatePrivacyReview(detectSensitiveColumns(graph, tables), rules);
    validateRelatedColumnRules(graph.relationships, tables, rules);
}

SnapshotRowsByTable readReviewedRows(const LocalSnapshotExecutor &executor, const SchemaRelationshipGraph &graph,
                                     const LocalSnapshotPlan &plan, const std::stop_token &stop)
{
    blockFor(executor.sourceEngine->beginReadOnlySnapshot(longestSourceRead, longestWaitForSourceLock, stop));
    const auto rollback = rollBackAtEnd(*executor.sourceEngine);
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

/// Fills the destination's tables in one transaction.
class Writer {
public:
    Writer(const LocalSnapshotExecutor &executor, SnapshotSanitizer sanitizer, std::stop_token stop)
        : m_engine(*executor.destinationEngine),
          m_schema(executor.destinationSchema),
          m_batchSize(std::max(executor.options.insertBatchSize, 1)),
          m_sanitizer(std::move(sanitizer)),
          m_stop(std::move(stop))
    {
    }

    void write(const QList<SnapshotTableRows> &tables)
    {
        blockFor(m_engine.begin(m_stop));
        const auto rollback = rollBackAtEnd(m_engine);
        for (const auto &[table, rows] : tables)
            lockEmpty(snapshotTableID(table));

        QStringList closing { "SET CONSTRAINTS ALL IMMEDIATE" };
        for (const auto &[table, rows] : tables) {
            const SnapshotTriggers triggers = SnapshotTriggers::of(snapshotTableID(table), m_engine, m_stop);
            run(triggers.disabling);
            if (triggers.needsReplicaRole)
                run({ "SET LOCAL session_replication_role = replica" });
            insert(table, rows);
            if (triggers.needsReplicaRole)
                run({ "SET LOCAL session_replication_role = DEFAULT" });
            closing += triggers.restoring;
        }
        run(closing);
        // Last, because no rollback takes a sequence back.
        for (const auto &[table, rows] : tables)
            resetSequences(snapshotTableID(table));
        blockFor(m_engine.commit(m_stop));
    }

private:
    void run(const QStringList &statements)
    {
        if (!statements.isEmpty())
            blockFor(m_engine.executeCommand(statements.join("; "), m_stop));
    }

    void lockEmpty(const SnapshotTableID &table)
    {
        run({ "LOCK TABLE " + sqlTableName(table) + " IN SHARE ROW EXCLUSIVE MODE" });
        const QString anyRow = "SELECT 1 FROM " + sqlTableName(table) + " LIMIT 1";
        if (blockFor(m_engine.queryPreservingNumerics(anyRow, m_stop)).rows->count() > 0)
            throw LocalSnapshotExecutionError::destinationNotEmpty(table);
    }

    void insert(const TableInfo &table, const QList<SnapshotRow> &rows)
    {
        const SnapshotTableID id = snapshotTableID(table);
        const QList<ColumnDefinition> columns = insertableColumns(table);
        if (columns.isEmpty())
            throw LocalSnapshotExecutionError::insertionFailed(id);
        QList<SnapshotSanitizer::Substitution> substitutions;
        for (const ColumnDefinition &column : columns)
            substitutions.append(m_sanitizer.substitution(id, column));

        try {
            // While the server runs one statement, the next is sanitized and written.
            QFuture<void> running;
            for (qsizetype start = 0; start < rows.size(); start += m_batchSize) {
                const QString sql
                    = insertSQL(id, columns, sanitized(rows.mid(start, m_batchSize), columns, substitutions));
                blockFor(std::exchange(running, m_engine.executeCommand(sql, m_stop)));
            }
            blockFor(running);
        } catch (const DatabaseError &error) {
            if (error.sqlState() == uniqueViolation)
                throw LocalSnapshotExecutionError::sanitizedDuplicate(id);
            throw;
        }
    }

    static QList<QList<DatabaseValue>> sanitized(const QList<SnapshotRow> &rows, const QList<ColumnDefinition> &columns,
                                                 const QList<SnapshotSanitizer::Substitution> &substitutions)
    {
        QList<QList<DatabaseValue>> result;
        for (const SnapshotRow &row : rows) {
            QList<DatabaseValue> &values = result.emplaceBack();
            values.reserve(columns.size());
            for (qsizetype index = 0; index < columns.size(); ++index) {
                const DatabaseValue original = row.value(columns[index].name);
                values.append(substitutions[index] ? substitutions[index](original) : original);
            }
        }
        return result;
    }

    void resetSequences(const SnapshotTableID &table)
    {
        for (const ColumnDefinition &column : m_schema.find(table.schema, table.name)->columns) {
            if (drawsFromSequence(column))
                run({ sequenceResetSQL(table, column) });
        }
    }

    PostgreSQLEngine &m_engine;
    const SchemaInfo &m_schema;
    const int m_batchSize;
    const SnapshotSanitizer m_sanitizer;
    const std::stop_token m_stop;
};

}

QFuture<LocalSnapshotExecutionResult> LocalSnapshotExecutor::execute(LocalSnapshotPlan plan,
                                                                     SnapshotSanitizationRules rules,
                                                                     QByteArray transformKey,
                                                                     std::stop_token stop) const
{
    return runOnOwnQueue([*this, plan, rules, transformKey, stop] {
        const SchemaRelationshipGraph graph(sourceSchema);
        refuseUnsafeCopy(*this, graph, plan, rules);
        const SnapshotRowsByTable rows = readReviewedRows(*this, graph, plan, stop);
        Writer(*this, SnapshotSanitizer(transformKey, rules, graph, plan.tableIDs()), stop)
            .write(insertionOrder(graph, rows));
        return LocalSnapshotExecutionResult { plan.tables, totalRowCount(plan.tables) };
    });
}

QFuture<SnapshotSchemas> fetchSnapshotSchemas(std::shared_ptr<PostgreSQLEngine> source,
                                              std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop)
{
    return runOnOwnQueue([source, destination, stop] {
        const DatabaseValue path
            = blockFor(source->executeReadOnlyPreservingNumerics(searchPathQuery, stop)).value(0, 0);
        blockFor(destination->executeCommand(
            "SELECT pg_catalog.set_config('search_path', " + sqlLiteral(path) + ", false)", stop));
        const QFuture<SchemaInfo> ofDestination = destination->fetchSchema(stop);
        return SnapshotSchemas { blockFor(source->fetchSchema(stop)), blockFor(ofDestination) };
    });
}
