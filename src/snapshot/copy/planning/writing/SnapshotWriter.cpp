#include "snapshot/copy/planning/writing/SnapshotWriter.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/planning/SnapshotSQL.h"
#include "snapshot/copy/planning/writing/SnapshotTriggers.h"

#include <QRegularExpression>

namespace {

constexpr auto foreignKeyViolation = "23503";
constexpr auto uniqueViolation = "23505";
constexpr auto checkViolation = "23514";

/// The columns of each check of a table, and without a name those that choose the partition of a row. %1 is the
/// table's name as a text.
constexpr auto checksQuery = R"(
WITH RECURSIVE typed(name, type) AS (
    SELECT attname, atttypid FROM pg_catalog.pg_attribute WHERE attrelid = %1::regclass AND attnum > 0
    UNION
    SELECT name, typbasetype FROM typed JOIN pg_catalog.pg_type ON oid = type AND typtype = 'd')
SELECT conname, name FROM typed JOIN pg_catalog.pg_constraint ON contypid = type AND contype = 'c'
UNION
SELECT conname, attname FROM pg_catalog.pg_constraint
JOIN pg_catalog.pg_attribute ON attrelid = conrelid AND attnum = ANY (conkey)
WHERE conrelid = %1::regclass AND contype = 'c'
UNION
SELECT '', attname FROM pg_catalog.pg_partitioned_table
JOIN pg_catalog.pg_attribute ON attrelid = partrelid AND attnum = ANY (partattrs)
WHERE partrelid = %1::regclass
ORDER BY 1, 2)";

/// The server takes no statement of 1 GB, which a few hundred scanned documents reach.
constexpr qsizetype largestBatch = 8'000'000;

/// The rows from `start` on that go into one statement: at least one, and no more than `limit`.
QList<SnapshotRow> nextBatch(const QList<SnapshotRow> &rows, qsizetype start, qsizetype limit)
{
    qsizetype end = start, size = 0;
    do
        size += rows[end++].size();
    while (end < rows.size() && end - start < limit && size < largestBatch);
    return rows.mid(start, end - start);
}

QList<QList<DatabaseValue>> sanitized(const QList<SnapshotRow> &rows, const QList<ColumnDefinition> &columns,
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

/// Throws where the server names a check of sanitized columns. Others were broken before.
void refuseSubstitutes(const SnapshotTableID &table, const QStringList &sanitizedColumns,
                       const QMap<QString, QStringList> &checks, const DatabaseError &error)
{
    const QString message = error.detail().section('\n', 0, 0); // the next lines show values
    const auto refuseIfAny = [&](QStringList columns, const QString &refusal) {
        columns.removeIf([&](const QString &column) { return !sanitizedColumns.contains(column); });
        if (!columns.isEmpty())
            throw LocalSnapshotExecutionError::refusedSubstitute(table, columns, refusal);
    };
    bool isNamed = false;
    for (const auto &[check, columns] : checks.asKeyValueRange()) {
        const QRegularExpression name("(?<!\\w)" + QRegularExpression::escape(check) + "(?!\\w)",
                                      QRegularExpression::UseUnicodePropertiesOption);
        if (check.isEmpty() || !name.match(message).hasMatch())
            continue;
        refuseIfAny(columns, "The constraint " + check + " does not allow");
        isNamed = true;
    }
    if (!isNamed)
        refuseIfAny(checks.value(""), "No partition takes");
}

}

void SnapshotWriter::write(const QList<SnapshotTableRows> &tables)
{
    blockFor(m_engine.begin(m_stop));
    const RollbackAtEnd rollback(m_engine);
    const SnapshotTriggers ofCommands = SnapshotTriggers::ofCommands(m_engine, m_stop);
    run(ofCommands.disabling);
    for (const auto &[table, rows] : tables)
        lockEmpty(snapshotTableID(table));
    try {
        fill(tables);
    } catch (const DatabaseError &error) {
        if (error.sqlState() == foreignKeyViolation)
            throw LocalSnapshotExecutionError::missingParent(error.detail());
        throw;
    }
    run(ofCommands.restoring);
    // Last, because no rollback takes a sequence back.
    for (const auto &[table, rows] : tables)
        resetSequences(snapshotTableID(table));
    blockFor(m_engine.commit(m_stop));
}

void SnapshotWriter::fill(const QList<SnapshotTableRows> &tables)
{
    for (const auto &[table, rows] : tables) {
        const SnapshotTriggers triggers = SnapshotTriggers::of(snapshotTableID(table), m_engine, m_stop);
        run(triggers.disabling);
        if (triggers.needsReplicaRole)
            run({ "SET LOCAL session_replication_role = replica" });
        insert(table, rows);
        if (triggers.needsReplicaRole)
            run({ "SET LOCAL session_replication_role = DEFAULT" });
        m_closing += triggers.restoring;
    }
    run(m_closing);
}

void SnapshotWriter::run(const QStringList &statements)
{
    if (!statements.isEmpty())
        blockFor(m_engine.executeCommand(statements.join("; "), m_stop));
}

void SnapshotWriter::lockEmpty(const SnapshotTableID &table)
{
    run({ "LOCK TABLE " + sqlTableName(table) + " IN SHARE ROW EXCLUSIVE MODE" });
    liftForcedPolicies(table);
    const QString anyRow = "SELECT 1 FROM " + sqlTableName(table) + " LIMIT 1";
    if (blockFor(m_engine.queryPreservingNumerics(anyRow, m_stop)).rows->count() > 0)
        throw LocalSnapshotExecutionError::destinationNotEmpty(table);
}

/// Row-level security that binds the owner too would hide the rows that are there, and refuse those that come.
void SnapshotWriter::liftForcedPolicies(const SnapshotTableID &table)
{
    const QString name = sqlTableName(table);
    const QString isForced = "SELECT relforcerowsecurity AND pg_catalog.row_security_active(oid) "
                             "AND pg_catalog.pg_has_role(relowner, 'USAGE') FROM pg_catalog.pg_class WHERE oid = "
        + sqlLiteral(DatabaseValue::text(name)) + "::regclass";
    if (!blockFor(m_engine.queryPreservingNumerics(isForced, m_stop)).value(0, 0).asBoolean())
        return;
    run({ "ALTER TABLE " + name + " NO FORCE ROW LEVEL SECURITY" });
    m_closing.append("ALTER TABLE " + name + " FORCE ROW LEVEL SECURITY");
}

void SnapshotWriter::insert(const TableInfo &table, const QList<SnapshotRow> &rows)
{
    const SnapshotTableID id = snapshotTableID(table);
    const QList<ColumnDefinition> columns = insertableColumns(table);
    if (columns.isEmpty())
        throw LocalSnapshotExecutionError::insertionFailed(id);
    QList<SnapshotSanitizer::Substitution> substitutions;
    QStringList sanitizedColumns;
    for (const ColumnDefinition &column : columns) {
        substitutions.append(m_sanitizer.substitution(id, column));
        if (substitutions.last())
            sanitizedColumns.append(column.name);
    }
    // Once a row was refused, the transaction answers no more questions.
    const auto checks = sanitizedColumns.isEmpty() ? QMap<QString, QStringList>() : checkedColumns(id);

    try {
        // While the server runs one statement, the next is sanitized and written.
        QFuture<void> running;
        for (qsizetype start = 0; start < rows.size();) {
            const QList<SnapshotRow> batch = nextBatch(rows, start, m_batchSize);
            start += batch.size();
            const QString sql = insertSQL(id, columns, sanitized(batch, columns, substitutions));
            blockFor(std::exchange(running, m_engine.executeCommand(sql, m_stop)));
        }
        blockFor(running);
    } catch (const DatabaseError &error) {
        if (error.sqlState() == uniqueViolation)
            throw LocalSnapshotExecutionError::sanitizedDuplicate(id);
        if (error.sqlState() == checkViolation)
            refuseSubstitutes(id, sanitizedColumns, checks, error);
        throw;
    }
}

QMap<QString, QStringList> SnapshotWriter::checkedColumns(const SnapshotTableID &table)
{
    const QString query = QString(checksQuery).arg(sqlLiteral(DatabaseValue::text(sqlTableName(table))));
    const QueryResult listed = blockFor(m_engine.queryPreservingNumerics(query, m_stop));
    QMap<QString, QStringList> checks;
    for (qsizetype row = 0; row < listed.rows->count(); ++row)
        checks[listed.value(row, 0).asText()].append(listed.value(row, 1).asText());
    return checks;
}

void SnapshotWriter::resetSequences(const SnapshotTableID &table)
{
    for (const ColumnDefinition &column : m_schema.find(table.schema, table.name)->columns) {
        if (drawsFromSequence(column))
            run({ sequenceResetSQL(table, column) });
    }
}
