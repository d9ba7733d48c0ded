#include "snapshot/copy/planning/SnapshotSQL.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/DatabaseError.h"
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"

namespace {

using Kind = DatabaseValue::Kind;

SQLMutationBuilder postgreSQL() { return SQLMutationBuilder(DatabaseType::postgresql); }

template <typename Items, typename Write> QString joined(const Items &items, const QString &separator, Write write)
{
    QStringList texts;
    texts.reserve(items.size());
    for (const auto &item : items)
        texts.append(write(item));
    return texts.join(separator);
}

QString identifierList(const QStringList &names) { return joined(names, ", ", sqlIdentifier); }

QString columnList(const QList<ColumnDefinition> &columns)
{
    return joined(columns, ", ", [](const ColumnDefinition &column) { return sqlIdentifier(column.name); });
}

QString tuple(const QList<DatabaseValue> &values) { return '(' + joined(values, ", ", sqlLiteral) + ')'; }

QString predicateClause(const SnapshotPredicate &predicate)
{
    return sqlIdentifier(predicate.column)
        + (predicate.value.isNull() ? " IS NULL" : " = " + sqlLiteral(predicate.value));
}

QString conditionOf(const QList<SnapshotPredicate> &predicates) { return joined(predicates, " AND ", predicateClause); }

/// Rows of partitions count as the table's; those of tables that INHERIT from it are copied as theirs. ONLY would
/// leave out both.
QString ownRowsWhere(const TableInfo &table)
{
    const QString name = sqlTableName(snapshotTableID(table));
    return QString(" FROM %1 WHERE (tableoid = %2::regclass OR "
                   "(SELECT relkind = 'p' FROM pg_catalog.pg_class WHERE oid = %2::regclass)) AND ")
        .arg(name, sqlLiteral(DatabaseValue::text(name)));
}

QString limitClause(qint64 limit) { return " LIMIT " + QString::number(limit); }

void requireFinite(const DatabaseValue &value, const ColumnDefinition &column)
{
    const bool isFloatingPoint = column.dataType == u"real" || column.dataType == u"double precision";
    if (isFloatingPoint && value.kind() == Kind::text
        && (value.asText() == u"NaN" || value.asText().endsWith(u"Infinity")))
        throw DatabaseError::unsupportedOperation("Non-finite numeric snapshot value");
}

/// Without those where a policy shows this login every row, as production often does for readers.
constexpr auto restrictedTables = R"(
SELECT n.nspname, r.relname
FROM pg_catalog.pg_class r
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
CROSS JOIN LATERAL (
    SELECT bool_or(polpermissive AND shows_all) AND bool_and(polpermissive OR shows_all) AS all_visible
    FROM (SELECT polpermissive, pg_catalog.pg_get_expr(polqual, polrelid) = 'true' AS shows_all
          FROM pg_catalog.pg_policy
          WHERE polrelid = r.oid AND polcmd IN ('r', '*')
            AND EXISTS (SELECT FROM pg_catalog.unnest(polroles) AS role
                        WHERE role = 0 OR pg_catalog.pg_has_role(role, 'USAGE'))) applying) policies
WHERE r.relrowsecurity AND pg_catalog.row_security_active(r.oid) AND all_visible IS NOT TRUE)";

constexpr auto unreadableTables = R"(
SELECT r.oid
FROM pg_catalog.pg_class r
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
WHERE r.relkind IN ('r', 'p') AND n.nspname !~ '^pg_' AND n.nspname <> 'information_schema'
  AND NOT (pg_catalog.has_schema_privilege(n.oid, 'USAGE') AND pg_catalog.has_table_privilege(r.oid, 'SELECT'))
  AND NOT EXISTS (SELECT FROM pg_catalog.pg_depend
                  WHERE classid = 'pg_catalog.pg_class'::regclass AND objid = r.oid AND deptype = 'e'))";

/// %1 is the table, %2 the number that a row has drawn; %3 and %4 are the table's and the column's name as texts.
constexpr auto sequenceReset = R"(
SELECT pg_catalog.setval(s.seqrelid, drawn.last::bigint)
FROM pg_catalog.pg_sequence s
CROSS JOIN LATERAL (
    SELECT CASE WHEN s.seqincrement > 0 THEN max(number) ELSE min(number) END AS last
    FROM (SELECT %2 AS number FROM %1) numbers
    WHERE number BETWEEN s.seqmin AND s.seqmax) drawn
WHERE s.seqrelid = ANY (ARRAY(
    SELECT pg_catalog.pg_get_serial_sequence(%3, %4)::regclass::oid
    UNION
    SELECT d.refobjid
    FROM pg_catalog.pg_attribute a
    JOIN pg_catalog.pg_attrdef def ON def.adrelid = a.attrelid AND def.adnum = a.attnum
    JOIN pg_catalog.pg_depend d ON d.classid = 'pg_catalog.pg_attrdef'::regclass AND d.objid = def.oid
    WHERE a.attrelid = %3::regclass AND a.attname = %4 AND d.refclassid = 'pg_catalog.pg_class'::regclass))
  AND sign(s.seqincrement)
      * (drawn.last - coalesce(pg_catalog.pg_sequence_last_value(s.seqrelid), s.seqstart)) >= 0)";

}

QString sqlTableName(const SnapshotTableID &table) { return postgreSQL().qualifiedTableName(table.schema, table.name); }

QString sqlIdentifier(const QString &name) { return postgreSQL().quoteIdentifier(name); }

QString sqlLiteral(const DatabaseValue &value)
{
    // As jsonb, a json value would lose its order; as a bare number, 0.1 would not equal the real 0.1.
    const bool wouldBeTyped = value.kind() == Kind::json || value.kind() == Kind::decimal;
    return postgreSQL().literal(wouldBeTyped ? DatabaseValue::text(value.asText()) : value);
}

QString selectSQL(const TableInfo &table, const QList<SnapshotPredicate> &predicates, qint64 limit)
{
    return "SELECT " + columnList(table.columns) + ownRowsWhere(table) + conditionOf(predicates) + limitClause(limit);
}

QString heirsHoldingSQL(const TableInfo &table, const QList<SnapshotPredicate> &predicates)
{
    return "SELECT nspname, relname FROM pg_catalog.pg_class r JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace "
           "WHERE NOT relispartition AND r.oid IN (SELECT tableoid FROM "
        + sqlTableName(snapshotTableID(table)) + " WHERE " + conditionOf(predicates) + ")";
}

QString restrictedTablesSQL() { return restrictedTables; }

QString unreadableTablesSQL() { return unreadableTables; }

QSet<SnapshotTableID> tablesIn(const QueryResult &answer)
{
    QSet<SnapshotTableID> tables;
    for (qsizetype row = 0; row < answer.rows->count(); ++row)
        tables.insert({ answer.value(row, 0).asText(), answer.value(row, 1).asText() });
    return tables;
}

QString lookupSQL(const TableInfo &table, const SnapshotLookups &lookups, qint64 totalLimit)
{
    const QString columns = '(' + identifierList(lookups.columns) + ')';
    QStringList tuples;
    QString cases;
    for (const QList<DatabaseValue> &group : lookups.groups) {
        const QString values = tuple(group);
        cases += " WHEN " + columns + " = " + values + " THEN " + QString::number(tuples.size());
        tuples.append(values);
    }
    return "SELECT CASE" + cases + " END AS " + snapshotGroupColumn + ", " + columnList(table.columns)
        + ownRowsWhere(table) + columns + " IN (" + tuples.join(", ") + ')' + limitClause(totalLimit);
}

QString batchSelectSQL(const TableInfo &table, const SnapshotLookups &lookups, qint64 groupLimit, qint64 totalLimit)
{
    const QStringList key = table.primaryKeyColumns();
    const QString search
        = "SELECT " + columnList(table.columns) + ownRowsWhere(table) + '(' + identifierList(lookups.columns) + ") = ";
    const QString firstRows = (key.isEmpty() ? "" : " ORDER BY " + identifierList(key)) + limitClause(groupLimit);
    QStringList branches;
    for (const QList<DatabaseValue> &group : lookups.groups) {
        branches.append("SELECT " + QString::number(branches.size()) + " AS " + snapshotGroupColumn
                        + ", snapshot_group.* FROM (" + search + tuple(group) + firstRows + ") AS snapshot_group");
    }
    return branches.join(" UNION ALL ") + limitClause(totalLimit);
}

QList<ColumnDefinition> insertableColumns(const TableInfo &table)
{
    QList<ColumnDefinition> columns = table.columns;
    columns.removeIf([](const ColumnDefinition &column) { return column.generation == ColumnGeneration::stored; });
    return columns;
}

QString insertSQL(const SnapshotTableID &table, const QList<ColumnDefinition> &columns,
                  const QList<QList<DatabaseValue>> &rows)
{
    const auto values = [&columns](const QList<DatabaseValue> &row) {
        for (qsizetype index = 0; index < columns.size(); ++index)
            requireFinite(row[index], columns[index]);
        return tuple(row);
    };
    const bool overrides = std::ranges::any_of(
        columns, [](const ColumnDefinition &column) { return column.generation == ColumnGeneration::identityAlways; });
    return "INSERT INTO " + sqlTableName(table) + " (" + columnList(columns) + ')'
        + (overrides ? " OVERRIDING SYSTEM VALUE" : "") + " VALUES " + joined(rows, ", ", values);
}

bool drawsFromSequence(const ColumnDefinition &column)
{
    return column.generation ? column.generation != ColumnGeneration::stored
                             : column.defaultValue.value_or("").contains("nextval(");
}

QString sequenceResetSQL(const SnapshotTableID &table, const ColumnDefinition &column)
{
    // A default may also make a text of the number: 'INV-' || nextval(…).
    const QString number = column.numericPrecision || column.dataType == "numeric"
        ? sqlIdentifier(column.name) + "::numeric"
        : "substring(" + sqlIdentifier(column.name) + "::text FROM '([0-9]+)[^0-9]*$')::numeric";
    return QString(sequenceReset)
        .arg(sqlTableName(table), number, sqlLiteral(DatabaseValue::text(sqlTableName(table))),
             sqlLiteral(DatabaseValue::text(column.name)));
}
