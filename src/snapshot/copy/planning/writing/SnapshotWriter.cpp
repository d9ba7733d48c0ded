#include "snapshot/copy/planning/writing/SnapshotWriter.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/waiting/Stopping.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/SnapshotSQL.h"
#include "snapshot/copy/planning/writing/SnapshotTriggers.h"
#include "snapshot/copy/privacy/RelatedColumns.h"

#include <QRegularExpression>

namespace {

constexpr auto foreignKeyViolation = "23503";
constexpr auto checkViolation = "23514";
/// All errors that a value can cause begin so: it breaks a constraint, or an expression cannot work with it.
constexpr auto constraintViolation = "23", dataException = "22";

/// Whoever waits for a lock is looked at after this setting's time, and dies if it is a deadlock. The tables are locked one
/// by one, so that would hit the user's transaction where the copy has waited for longer than that already. But a vacuum
/// gives way only then.
constexpr auto shortWaits = "SELECT pg_catalog.set_config('lock_timeout', (setting::int * 3 / 2)::text, true) "
                            "FROM pg_catalog.pg_settings WHERE name = 'deadlock_timeout'";

/// What may refuse a row of a table: each check and each unique index or exclusion with its columns and, where one can, how
/// to drop it, and what the check says. What chooses the partition of a row has no name. %1 is the table's name as a text.
constexpr auto constraintsQuery = R"(
WITH RECURSIVE typed(name, type) AS (
    SELECT attname, atttypid FROM pg_catalog.pg_attribute WHERE attrelid = %1::regclass AND attnum > 0
    UNION
    SELECT name, typbasetype FROM typed JOIN pg_catalog.pg_type ON oid = type AND typtype = 'd'),
part(id) AS (
    SELECT %1::regclass::oid
    UNION
    SELECT inhrelid FROM part JOIN pg_catalog.pg_inherits ON inhparent = id
    JOIN pg_catalog.pg_class ON oid = inhrelid AND relispartition)
SELECT conname, name,
       'ALTER DOMAIN ' || contypid::regtype || ' DROP CONSTRAINT ' || pg_catalog.quote_ident(conname),
       pg_catalog.pg_get_constraintdef(pg_constraint.oid)
FROM typed JOIN pg_catalog.pg_constraint ON contypid = type AND contype = 'c'
UNION
SELECT conname, attname,
       'ALTER TABLE ' || conrelid::regclass || ' DROP CONSTRAINT ' || pg_catalog.quote_ident(conname),
       pg_catalog.pg_get_constraintdef(pg_constraint.oid)
FROM pg_catalog.pg_constraint
JOIN pg_catalog.pg_attribute ON attrelid = conrelid AND attnum = ANY (conkey)
WHERE conrelid = %1::regclass AND contype = 'c'
UNION
SELECT relname, attname,
       CASE WHEN indrelid <> %1::regclass THEN ''
            WHEN conname IS NULL THEN 'DROP INDEX ' || indexrelid::regclass
            ELSE 'ALTER TABLE ' || indrelid::regclass || ' DROP CONSTRAINT ' || pg_catalog.quote_ident(conname)
                 || ' CASCADE' END,
       ''
FROM pg_catalog.pg_index
JOIN pg_catalog.pg_class i ON i.oid = indexrelid
LEFT JOIN pg_catalog.pg_constraint ON conindid = indexrelid AND contype IN ('p', 'u', 'x')
JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND (attnum = ANY (indkey) OR EXISTS (
    SELECT FROM pg_catalog.pg_depend
    WHERE classid = 'pg_catalog.pg_class'::regclass AND objid = indexrelid AND refobjid = indrelid
      AND refobjsubid = attnum))
WHERE (indisunique OR indisexclusion) AND attnum > 0 AND indrelid IN (SELECT id FROM part)
UNION
SELECT '', attname, '', ''
FROM pg_catalog.pg_partitioned_table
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

/// The values or names that the server quotes, in whichever language it answers.
QStringList quotedIn(const QString &message)
{
    static const QRegularExpression quoted("[\"\u201C\u201E\u00AB\u00BB](.+?)[\"\u201C\u201D\u00AB\u00BB]");
    QStringList texts;
    for (const QRegularExpressionMatch &match : quoted.globalMatch(message))
        texts.append(match.captured(1).trimmed());
    return texts;
}

bool names(const QString &message, const QString &constraint)
{
    const QRegularExpression name("(?<!\\w)" + QRegularExpression::escape(constraint) + "(?!\\w)",
                                  QRegularExpression::UseUnicodePropertiesOption);
    return !constraint.isEmpty() && name.match(message).hasMatch();
}

}

void SnapshotWriter::write(const QList<SnapshotTableRows> &tables)
{
    blockFor(m_engine.begin(m_stop));
    const RollbackAtEnd rollback(m_engine);
    run({ shortWaits });
    const SnapshotTriggers ofCommands = SnapshotTriggers::ofCommands(m_engine, m_stop);
    run(ofCommands.disabling);
    for (const auto &[table, rows] : tables)
        lockEmpty(snapshotTableID(table));
    run({ "SET LOCAL lock_timeout = DEFAULT" }); // nobody else writes to them any more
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
        insertPastRefusals(table, rows);
        if (triggers.needsReplicaRole)
            run({ "SET LOCAL session_replication_role = DEFAULT" });
        m_closing += triggers.restoring;
    }
    if (!m_refusals.isEmpty())
        throw LocalSnapshotExecutionError::refusedSubstitutes(m_refusals);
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

/// Whoever has to choose other rules wants to hear of all refusals at once. So what refuses is dropped and the rest
/// tried; nothing of this is ever committed.
void SnapshotWriter::insertPastRefusals(const TableInfo &table, const QList<SnapshotRow> &rows)
{
    const SnapshotTableID id = snapshotTableID(table);
    const QList<ColumnDefinition> columns = insertableColumns(table);
    if (columns.isEmpty())
        throw LocalSnapshotExecutionError::insertionFailed(id);
    QList<SnapshotSanitizer::Substitution> substitutions;
    QList<ColumnDefinition> sanitizedColumns;
    for (const ColumnDefinition &column : columns) {
        substitutions.append(m_sanitizer.substitution(id, column));
        if (substitutions.last())
            sanitizedColumns.append(column);
    }
    if (sanitizedColumns.isEmpty())
        return insert(id, columns, substitutions, rows);

    // Once a row was refused, the transaction answers no more questions.
    const QMap<QString, Constraint> constraints = constraintsOf(id);
    while (true) {
        run({ "SAVEPOINT filling" });
        Constraint refusing;
        try {
            return insert(id, columns, substitutions, rows);
        } catch (const DatabaseError &error) {
            refusing = refusingConstraint(table, rows, sanitizedColumns, constraints, error);
        }
        try {
            if (refusing.dropping.isEmpty())
                throw LocalSnapshotExecutionError::refusedSubstitutes(m_refusals);
            run({ "ROLLBACK TO SAVEPOINT filling", refusing.dropping });
        } catch (const DatabaseError &) { // the login may not, or others need it
            throwIfStopped(m_stop);
            throw LocalSnapshotExecutionError::refusedSubstitutes(m_refusals);
        }
    }
}

/// Notes the refusal. Throws the error where it is about no sanitized column: then it was so before.
SnapshotWriter::Constraint SnapshotWriter::refusingConstraint(const TableInfo &table, const QList<SnapshotRow> &rows,
                                                              const QList<ColumnDefinition> &sanitizedColumns,
                                                              const QMap<QString, Constraint> &constraints,
                                                              const DatabaseError &error)
{
    const QString state = error.sqlState();
    if (state == foreignKeyViolation || !(state.startsWith(constraintViolation) || state.startsWith(dataException)))
        throw error;
    const QString message = error.detail().section('\n', 0, 0); // the next lines show values
    QString name;
    for (const QString &each : constraints.keys()) {
        if (each.size() > name.size() && names(message, each))
            name = each;
    }
    SubstituteRefusal refusal { "The constraint " + name + " does not allow" };
    Constraint constraint = constraints.value(name);
    if (name.isEmpty() && state == checkViolation) {
        refusal.reason = "No partition takes";
    } else if (name.isEmpty()) {
        refusal.reason = "A check, an index or a computed column cannot work with";
        constraint = { columnsQuotedIn(message, table, rows, sanitizedColumns) };
    }
    for (const ColumnDefinition &column : sanitizedColumns) {
        if (constraint.columns.contains(column.name))
            refusal.columns.append({ { snapshotTableID(table), column.name },
                                     textsComparedWith(column, constraint.columns, constraint.check) });
    }
    if (refusal.columns.isEmpty())
        throw error;
    m_refusals.append(refusal);
    return constraint;
}

/// The server quotes a value that it cannot work with, or the column that it has computed from it.
QStringList SnapshotWriter::columnsQuotedIn(const QString &message, const TableInfo &table,
                                            const QList<SnapshotRow> &rows,
                                            const QList<ColumnDefinition> &sanitizedColumns) const
{
    const QStringList quoted = quotedIn(message);
    QStringList columns;
    for (const ColumnDefinition &column : table.columns) {
        if (quoted.contains(column.name))
            columns << column.name << columnsComputedFrom(table, column);
    }
    const auto isQuoted = [&quoted](const QString &substitute) {
        return std::ranges::any_of(quoted, [&](const QString &text) { return substitute.contains(text); });
    };
    for (const ColumnDefinition &column : sanitizedColumns) {
        const auto substitute = m_sanitizer.substitution(snapshotTableID(table), column);
        if (std::ranges::any_of(rows, [&](const SnapshotRow &row) {
                return isQuoted(substitute(row.value(column.name)).description());
            }))
            columns << column.name;
    }
    return columns;
}

void SnapshotWriter::insert(const SnapshotTableID &table, const QList<ColumnDefinition> &columns,
                            const QList<SnapshotSanitizer::Substitution> &substitutions, const QList<SnapshotRow> &rows)
{
    // While the server runs one statement, the next is sanitized and written.
    QFuture<void> running;
    for (qsizetype start = 0; start < rows.size();) {
        const QList<SnapshotRow> batch = nextBatch(rows, start, m_batchSize);
        start += batch.size();
        const QString sql = insertSQL(table, columns, sanitized(batch, columns, substitutions));
        blockFor(std::exchange(running, m_engine.executeCommand(sql, m_stop)));
    }
    blockFor(running);
}

QMap<QString, SnapshotWriter::Constraint> SnapshotWriter::constraintsOf(const SnapshotTableID &table)
{
    const QString query = QString(constraintsQuery).arg(sqlLiteral(DatabaseValue::text(sqlTableName(table))));
    const QueryResult listed = blockFor(m_engine.queryPreservingNumerics(query, m_stop));
    QMap<QString, Constraint> constraints;
    for (qsizetype row = 0; row < listed.rows->count(); ++row) {
        Constraint &constraint = constraints[listed.value(row, 0).asText()];
        constraint.columns.append(listed.value(row, 1).asText());
        constraint.dropping = listed.value(row, 2).asText();
        constraint.check = listed.value(row, 3).asText();
    }
    return constraints;
}

void SnapshotWriter::resetSequences(const SnapshotTableID &table)
{
    for (const ColumnDefinition &column : m_schema.find(table.schema, table.name)->columns) {
        if (drawsFromSequence(column))
            run({ sequenceResetSQL(table, column) });
    }
}
