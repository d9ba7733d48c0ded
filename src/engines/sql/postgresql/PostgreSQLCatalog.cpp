/*
 * Reads the tables, columns, keys, indexes, partitions and routines of a database and assembles
 * them into a SchemaInfo. Reading the schema sends seven queries in one go and then takes their
 * replies in the same order, so the list of queries and the code that consumes them must stay in
 * step. The tables come first, because the rows that follow are attached to them by schema and
 * name. The small helpers below read the rows by column number, so a change to a select list must
 * be repeated in the helper that reads it. Routines are added later to a schema that has already
 * been read, and the source of a single routine is fetched on demand.
 */
#include "engines/sql/postgresql/PostgreSQLCatalog.h"

#include "model/sql/SQLExpression.h"
#include "platform/text/NumberText.h"

#include <QHash>
#include <QMap>

namespace {

// Rows about a table start with its schema and its name.
//
// `older` has what the catalogs of PostgreSQL 10 lack: a column's name is looked for in the innermost query first.

constexpr auto tablesQuery = R"(
SELECT t.table_schema, t.table_name, r.relkind = 'v', pg_catalog.pg_table_is_visible(r.oid),
       t.table_type = 'FOREIGN'
FROM information_schema.tables t
JOIN pg_catalog.pg_namespace n ON n.nspname = t.table_schema
JOIN pg_catalog.pg_class r ON r.relnamespace = n.oid AND r.relname = t.table_name
WHERE t.table_schema NOT IN ('pg_catalog', 'information_schema')
ORDER BY t.table_schema, t.table_name)";

// Column 3 is the type to show and column 8 the type whose enum labels apply. For an array of the
// enum mood in schema app these are app.mood[] and the id of mood itself, so that arrays find
// their labels too. The recursive part follows a domain down to the first type that is not a
// domain, and falls back to the data type of the information schema if that is neither composite,
// hstore nor a base type from pg_catalog. Reading attgenerated through to_jsonb gives NULL where
// the catalog has no such column, which then counts as STORED.
constexpr auto columnsQuery = R"(
SELECT c.table_schema, c.table_name, c.column_name,
       CASE WHEN t.typtype = 'e' THEN quote_ident(tn.nspname) || '.' || quote_ident(t.typname)
            WHEN element.typtype = 'e' THEN quote_ident(en.nspname) || '.' || quote_ident(element.typname) || '[]'
            ELSE pg_catalog.format_type(a.atttypid, a.atttypmod)
       END,
       c.is_nullable = 'YES', c.column_default, c.ordinal_position,
       CASE WHEN c.is_identity = 'YES' AND c.identity_generation = 'ALWAYS' THEN 'identityAlways'
            WHEN c.is_identity = 'YES' THEN 'identityByDefault'
            WHEN c.is_generated = 'ALWAYS' THEN 'stored'
       END,
       CASE WHEN element.typtype = 'e' THEN element.oid ELSE t.oid END,
       c.character_maximum_length, c.numeric_precision, c.numeric_scale,
       CASE WHEN t.typtype = 'd' AND c.udt_name = 'citext' THEN 'citext'
            -- A domain over another one: the information schema looks one step down only.
            WHEN t.typtype = 'd' AND c.data_type = 'USER-DEFINED' THEN coalesce((
                WITH RECURSIVE domain AS (
                    SELECT t.typbasetype AS base, t.typtypmod AS modifier
                    UNION ALL
                    SELECT inner_domain.typbasetype, inner_domain.typtypmod
                    FROM domain JOIN pg_catalog.pg_type inner_domain ON inner_domain.oid = domain.base
                    WHERE inner_domain.typtype = 'd')
                SELECT CASE typtype WHEN 'c' THEN 'record' ELSE pg_catalog.format_type(base, modifier) END
                FROM domain JOIN pg_catalog.pg_type ON pg_type.oid = base
                WHERE typtype = 'c'
                   OR typtype = 'b' AND (typnamespace = 'pg_catalog'::regnamespace OR typname = 'hstore')), c.data_type)
            WHEN t.typtype = 'c' THEN 'record'
            ELSE c.data_type
       END,
       pg_catalog.format_type(a.atttypid, a.atttypmod)
           || CASE WHEN a.attcollation <> t.typcollation
                   THEN ' COLLATE ' || coalesce(quote_ident(nullif(c.collation_schema, 'pg_catalog')) || '.', '')
                        || quote_ident(coalesce(c.collation_name, 'default'))
                   ELSE ''
              END,
       CASE WHEN c.is_identity = 'YES' THEN 'GENERATED ' || c.identity_generation || ' AS IDENTITY'
            WHEN c.is_generated = 'ALWAYS' THEN 'GENERATED ALWAYS AS (' || c.generation_expression || ') '
                 || CASE to_jsonb(a) ->> 'attgenerated' WHEN 'v' THEN 'VIRTUAL' ELSE 'STORED' END
       END
FROM information_schema.columns c
JOIN pg_catalog.pg_namespace n ON n.nspname = c.table_schema
JOIN pg_catalog.pg_class r ON r.relnamespace = n.oid AND r.relname = c.table_name
JOIN pg_catalog.pg_attribute a ON a.attrelid = r.oid AND a.attname = c.column_name AND NOT a.attisdropped
JOIN pg_catalog.pg_type t ON t.oid = a.atttypid
JOIN pg_catalog.pg_namespace tn ON tn.oid = t.typnamespace
LEFT JOIN pg_catalog.pg_type element ON element.oid = t.typelem
LEFT JOIN pg_catalog.pg_namespace en ON en.oid = element.typnamespace
WHERE c.table_schema NOT IN ('pg_catalog', 'information_schema')
ORDER BY c.table_schema, c.table_name, c.ordinal_position)";

// Not from the information schema, which hides constraints from a role that may only read.
constexpr auto primaryKeysQuery = R"(
SELECT n.nspname, r.relname, a.attname, array_position(i.indkey[0:i.key_count - 1], a.attnum)
FROM (VALUES (NULL::smallint)) AS older(indnkeyatts)
CROSS JOIN LATERAL (SELECT *, coalesce(indnkeyatts, indnatts) AS key_count FROM pg_catalog.pg_index) i
JOIN pg_catalog.pg_class r ON r.oid = i.indrelid
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
JOIN pg_catalog.pg_attribute a ON a.attrelid = r.oid AND a.attnum = ANY (i.indkey[0:i.key_count - 1])
WHERE i.indisprimary AND n.nspname NOT IN ('pg_catalog', 'information_schema'))";

// A key that points to a partitioned table has a copy for each partition, which PostgreSQL makes itself.
constexpr auto foreignKeysQuery = R"(
SELECT source_schema.nspname, source.relname, con.conname, source_column.attname,
       target_schema.nspname, target.relname, target_column.attname,
       con.confdeltype, con.confupdtype, keys.ordinality - 1, con.parent <> 0,
       (SELECT ' (' || string_agg(quote_ident(attname), ', ' ORDER BY array_position(con.emptied, attnum)) || ')'
        FROM pg_catalog.pg_attribute WHERE attrelid = con.conrelid AND attnum = ANY (con.emptied))
FROM (VALUES (0::oid, NULL::smallint[])) AS older(conparentid, confdelsetcols)
CROSS JOIN LATERAL (SELECT *, conparentid AS parent, confdelsetcols AS emptied FROM pg_catalog.pg_constraint) con
JOIN pg_catalog.pg_class source ON source.oid = con.conrelid
JOIN pg_catalog.pg_namespace source_schema ON source_schema.oid = source.relnamespace
JOIN pg_catalog.pg_class target ON target.oid = con.confrelid
JOIN pg_catalog.pg_namespace target_schema ON target_schema.oid = target.relnamespace
CROSS JOIN LATERAL unnest(con.conkey, con.confkey) WITH ORDINALITY AS keys(source_number, target_number, ordinality)
JOIN pg_catalog.pg_attribute source_column
     ON source_column.attrelid = source.oid AND source_column.attnum = keys.source_number
JOIN pg_catalog.pg_attribute target_column
     ON target_column.attrelid = target.oid AND target_column.attnum = keys.target_number
WHERE con.contype = 'f' AND source_schema.nspname NOT IN ('pg_catalog', 'information_schema')
  AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_constraint original
                  WHERE original.oid = con.parent AND original.conrelid = con.conrelid)
ORDER BY source_schema.nspname, source.relname, con.conname, keys.ordinality)";

// One row for each column or expression of an index.
constexpr auto indexesQuery = R"(
SELECT n.nspname, r.relname, index_relation.relname, i.indisunique AND i.indisvalid, method.amname,
       pg_catalog.pg_get_expr(i.indpred, i.indrelid, true),
       pg_catalog.pg_get_indexdef(i.indexrelid, part, true), part <= i.key_count,
       CASE WHEN part = 1 THEN pg_catalog.pg_get_indexdef(i.indexrelid) END, i.indisvalid
FROM (VALUES (NULL::smallint)) AS older(indnkeyatts)
CROSS JOIN LATERAL (SELECT *, coalesce(indnkeyatts, indnatts) AS key_count FROM pg_catalog.pg_index) i
JOIN pg_catalog.pg_class index_relation ON index_relation.oid = i.indexrelid
JOIN pg_catalog.pg_class r ON r.oid = i.indrelid
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
JOIN pg_catalog.pg_am method ON method.oid = index_relation.relam
CROSS JOIN LATERAL generate_series(1, i.indnatts) AS part
WHERE NOT i.indisprimary AND n.nspname NOT IN ('pg_catalog', 'information_schema')
ORDER BY n.nspname, r.relname, index_relation.relname, part)";

// One row for each partition.
constexpr auto partitionsQuery = R"(
WITH RECURSIVE part(id, root) AS (
    SELECT oid, oid FROM pg_catalog.pg_class WHERE relkind = 'p' AND NOT relispartition
    UNION ALL
    SELECT i.inhrelid, part.root FROM part JOIN pg_catalog.pg_inherits i ON i.inhparent = part.id)
SELECT n.nspname, r.relname, root_schema.nspname, root.relname
FROM part
JOIN pg_catalog.pg_class r ON r.oid = part.id
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
JOIN pg_catalog.pg_class root ON root.oid = part.root
JOIN pg_catalog.pg_namespace root_schema ON root_schema.oid = root.relnamespace
WHERE part.id <> part.root)";

// The order runs across all enum types at once. That is enough, since the labels are grouped by
// type while reading and keep their relative order within each group.
constexpr auto enumLabelsQuery = "SELECT enumtypid, enumlabel FROM pg_catalog.pg_enum ORDER BY enumsortorder";

// Inside the subquery, prokind, proisagg and proiswindow mean the columns of pg_proc where it has
// them, and the constants of older where it does not. Aggregates and window functions are thus
// left out either way: by their prokind, or by the two flags.
constexpr auto routinesQuery = R"(
SELECT n.nspname, p.proname, pg_catalog.pg_get_function_arguments(p.oid), pg_catalog.pg_get_function_result(p.oid),
       p.kind
FROM (VALUES ('f'::"char", false, false)) AS older(prokind, proisagg, proiswindow)
CROSS JOIN LATERAL (
    SELECT oid, proname, pronamespace, prokind AS kind FROM pg_catalog.pg_proc
    WHERE prokind IN ('f', 'p') AND NOT proisagg AND NOT proiswindow) p
JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace
WHERE n.nspname NOT IN ('pg_catalog', 'information_schema')
ORDER BY 2, 3)";

// The parameters are schema, kind code, name and arguments. The arguments tell overloads apart,
// such as f(integer) and f(text), and are compared as text, so they must come from
// pg_get_function_arguments, as they do in the query for the list of routines.
constexpr auto routineSourceQuery = R"(
SELECT pg_catalog.pg_get_functiondef(p.oid)
FROM (VALUES ('f'::"char", false, false)) AS older(prokind, proisagg, proiswindow)
CROSS JOIN LATERAL (
    SELECT oid, proname, pronamespace FROM pg_catalog.pg_proc
    WHERE prokind = $2 AND NOT proisagg AND NOT proiswindow) p
JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace
WHERE n.nspname = $1 AND p.proname = $3 AND pg_catalog.pg_get_function_arguments(p.oid) = $4)";

// One row of a reply, found by its index. It shares ownership of the rows, so it stays usable
// after the reply itself is gone.
struct CatalogRow {
    std::shared_ptr<const ResultRows> rows;
    qsizetype row;

    /// Empty for NULL.
    QString text(int column) const { return fromUtf8(rows->bytes(row, column)); }
    // Keeps NULL apart from an empty text, where text() gives the same for both. A column without
    // a default thus differs from one whose default expression is there.
    std::optional<QString> optionalText(int column) const
    {
        return rows->isNull(row, column) ? std::nullopt : std::optional(text(column));
    }
    // Gives nothing when the cell holds no integer; callers that need a plain number fall back to
    // 0.
    std::optional<qint64> number(int column) const { return parseInteger(rows->bytes(row, column)); }
    // PostgreSQL writes a boolean as t or f in text format. NULL counts as false.
    bool isTrue(int column) const { return rows->bytes(row, column) == "t"; }
};

// The reply may be a temporary: what is returned holds the row data through shared pointers, not
// through the reply.
std::vector<CatalogRow> rowsOf(const PostgreSQLConnection::Reply &reply)
{
    const auto &rows = reply.result.rows;
    std::vector<CatalogRow> all;
    for (qsizetype row = 0; row < rows->count(); ++row)
        all.push_back({ rows, row });
    return all;
}

// Translates the one-letter codes of confdeltype and confupdtype, for example c into CASCADE. The
// code a, and whatever else is not in the table, becomes NO ACTION.
QString referentialAction(const QString &code)
{
    static const QHash<QString, QString> actions {
        { "r", "RESTRICT" }, { "c", "CASCADE" }, { "n", "SET NULL" }, { "d", "SET DEFAULT" }
    };
    return actions.value(code, "NO ACTION");
}

// These are the values of prokind. The same code serves as a query parameter and to sort the
// listed routines, so both must agree with what the queries return.
QString routineKindCode(RoutineRef::Kind kind) { return kind == RoutineRef::Kind::function ? "f" : "p"; }

// Needs the complete map of enum labels, since a column takes its copy of them here and is not
// visited again for it.
void addColumn(TableInfo &table, const CatalogRow &row, const QHash<QString, QStringList> &labelsByType)
{
    // A lookup with find keeps a type that is no enum apart from one with a list of labels: the
    // first leaves enumValues unset.
    const auto labels = labelsByType.find(row.text(8));
    table.columns.append({
        .name = row.text(2),
        .dataType = normalizeSQLExpressionLowercased(row.text(3)),
        .isNullable = row.isTrue(4),
        .defaultValue = row.optionalText(5),
        .position = int(row.number(6).value_or(0)),
        .enumValues = labels == labelsByType.end() ? std::nullopt : std::optional(*labels),
        .generation = fromRawValue<ColumnGeneration>(row.text(7)),
        .characterMaximumLength = row.number(9),
        .numericPrecision = row.number(10),
        .numericScale = row.number(11),
        .underlyingDataType = row.optionalText(12),
        .declaredType = row.text(13),
        .valueClause = row.optionalText(14),
    });
}

// Must run after the columns have been added, because it marks an existing one. The position
// follows the order of the key and not of the table: with columns a, b and a key (b, a), b comes
// first. A key column that is not among the table's columns is passed over.
void markPrimaryKey(TableInfo &table, const CatalogRow &row)
{
    const auto column = std::ranges::find(table.columns, row.text(2), &ColumnDefinition::name);
    if (column == table.columns.end())
        return;
    column->isPrimaryKey = true;
    column->primaryKeyPosition = int(row.number(3).value_or(0));
}

// Adds one entry for each pair of columns, so a key over two columns yields two entries with the
// same name and the positions 0 and 1. Column 11 is the column list of the delete action with a
// leading space: SET NULL and " (a)" make SET NULL (a). It is NULL without such a list, and then
// adds nothing.
void addForeignKey(TableInfo &table, const CatalogRow &row)
{
    table.foreignKeys.append({
        .name = row.text(2),
        .sourceColumn = row.text(3),
        .referencedSchema = row.text(4),
        .referencedTable = row.text(5),
        .referencedColumn = row.text(6),
        .onDelete = referentialAction(row.text(7)) + row.text(11),
        .onUpdate = referentialAction(row.text(8)),
        .position = int(row.number(9).value_or(0)),
        .isInherited = row.isTrue(10),
    });
}

// Builds an index from consecutive rows, one for each of its parts.
void addIndexPart(TableInfo &table, const CatalogRow &row)
{
    // A new name starts a new index. This relies on the query's order by schema, table, index and
    // part; without it, the parts of one index could be split over several entries. The full
    // definition is present in the row of part 1 alone, which is the row that creates the entry.
    if (table.indexes.isEmpty() || table.indexes.last().name != row.text(2)) {
        const auto predicate = row.optionalText(5);
        table.indexes.append({ .name = row.text(2),
                               .isUnique = row.isTrue(3),
                               .indexType = row.text(4),
                               .predicate = predicate ? std::optional(normalizeSQLExpression(*predicate)) : predicate,
                               .definition = row.text(8),
                               .isValid = row.isTrue(9) });
    }
    // Parts beyond the key are those of INCLUDE. For an index on (a) INCLUDE (b), part 1 goes to
    // the columns and part 2 to the included columns.
    IndexInfo &index = table.indexes.last();
    (row.isTrue(7) ? index.columns : index.includedColumns).append(normalizeSQLExpression(row.text(6)));
}

// The root is the topmost table and not the direct parent. If a is divided into b, and b into c,
// both b and c get a.
void setPartitionRoot(TableInfo &table, const CatalogRow &row)
{
    table.partitionRoot.emplace(row.text(2), row.text(3));
}

// The map sorts the schemas by name, while tables and views keep the order in which they came. A
// schema without either gets no entry.
SchemaInfo groupedBySchema(const QList<TableInfo> &tables)
{
    QMap<QString, SchemaEntry> entries;
    for (const TableInfo &table : tables) {
        SchemaEntry &entry = entries[table.schema];
        entry.name = table.schema;
        (table.isView() ? entry.views : entry.tables).append(table);
    }
    return { entries.values() };
}

}

// The transaction is held by reference and must outlive this object.
PostgreSQLCatalog::PostgreSQLCatalog(PostgreSQLTransaction &transaction, std::stop_token stop)
    : m_stop(std::move(stop)),
      m_transaction(transaction)
{
}

// For a single query. The end has to be sent before the reply is awaited, and exactly one reply is
// taken for the one query sent.
PostgreSQLConnection::Reply PostgreSQLCatalog::run(const char *query, const QStringList &parameters)
{
    m_transaction.send(query, parameters);
    m_transaction.sendEnd();
    return m_transaction.receive(m_stop);
}

SchemaInfo PostgreSQLCatalog::readSchema()
{
    // Each query here needs its own read at the same place below. An extra or missing one would
    // shift all later replies, which would then be read with the column numbers of another query.
    for (const char *query : { tablesQuery, enumLabelsQuery, columnsQuery, primaryKeysQuery, foreignKeysQuery,
                               indexesQuery, partitionsQuery })
        m_transaction.send(query);
    m_transaction.sendEnd();
    // Each call takes the next reply off the transaction, so it must be called once for each
    // query, even if its rows were of no interest.
    const auto nextRows = [this] { return rowsOf(m_transaction.receive(m_stop)); };

    QList<TableInfo> tables;
    // Holds indexes and not pointers, because the list of tables may move its elements while it
    // grows.
    QHash<std::pair<QString, QString>, qsizetype> places;
    for (const CatalogRow &row : nextRows()) {
        places.insert({ row.text(0), row.text(1) }, tables.size());
        tables.append({ .name = row.text(1),
                        .schema = row.text(0),
                        .kind = row.isTrue(2) ? SchemaTableKind::view : SchemaTableKind::table,
                        .isForeign = row.isTrue(4),
                        .needsSchema = !row.isTrue(3) });
    }
    QHash<QString, QStringList> labelsByType;
    for (const CatalogRow &row : nextRows())
        labelsByType[row.text(0)].append(row.text(1));

    // Rows of tables that the user may not see are dropped.
    const auto addToTables = [&](const auto &add) {
        for (const CatalogRow &row : nextRows()) {
            // The default is -1 because 0 is the place of the first table.
            if (const qsizetype place = places.value({ row.text(0), row.text(1) }, -1); place >= 0)
                add(tables[place], row);
        }
    };
    // The labels are bound here, as the other helpers need the table and the row alone.
    addToTables([&](TableInfo &table, const CatalogRow &row) { addColumn(table, row, labelsByType); });
    addToTables(markPrimaryKey);
    addToTables(addForeignKey);
    addToTables(addIndexPart);
    addToTables(setPartitionRoot);
    return groupedBySchema(tables);
}

// Works on its own copy of the schema and returns it with the routines added.
SchemaInfo PostgreSQLCatalog::readRoutines(SchemaInfo schema)
{
    // The pointers lead into schema.schemas and stay valid as long as no entry is added to or
    // removed from that list; below, only the lists inside the entries grow.
    QHash<QString, SchemaEntry *> entries;
    for (SchemaEntry &entry : schema.schemas)
        entries.insert(entry.name, &entry);
    for (const CatalogRow &row : rowsOf(run(routinesQuery))) {
        // Gives null for a schema that has no entry, and its routines are left out.
        SchemaEntry *entry = entries.value(row.text(0));
        // A function also takes its result type from column 3, which a procedure does not have.
        if (entry && row.text(4) == routineKindCode(RoutineRef::Kind::function))
            entry->functions.append({ row.text(1), row.text(3), row.text(2), entry->name });
        else if (entry)
            entry->procedures.append({ row.text(1), row.text(2), entry->name });
    }
    return schema;
}

QString PostgreSQLCatalog::readRoutineSource(const RoutineRef &routine)
{
    // The order of the parameters must match $1 to $4 of the query, where the kind comes before
    // the name.
    const auto rows = rowsOf(
        run(routineSourceQuery, { routine.schema, routineKindCode(routine.kind), routine.name, routine.arguments }));
    // No row means that no routine fits all four values, for instance because it has been dropped
    // since the list was read. The text given instead is itself an SQL comment, so it can stand
    // where source is expected.
    return rows.empty() ? "-- No source found" : rows.front().text(0);
}
