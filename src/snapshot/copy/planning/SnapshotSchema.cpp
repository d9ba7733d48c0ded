#include "snapshot/copy/planning/SnapshotSchema.h"

#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/planning/SnapshotSQL.h"

namespace {

constexpr auto ancestorsQuery = R"(
WITH RECURSIVE line(heir, ancestor) AS (
    SELECT inhrelid, inhparent FROM pg_catalog.pg_inherits
    JOIN pg_catalog.pg_class r ON r.oid = inhparent AND r.relkind = 'r'
    UNION
    SELECT heir, inhparent FROM line JOIN pg_catalog.pg_inherits ON inhrelid = ancestor)
SELECT hn.nspname, h.relname, an.nspname, a.relname
FROM line
JOIN pg_catalog.pg_class h ON h.oid = heir
JOIN pg_catalog.pg_namespace hn ON hn.oid = h.relnamespace
JOIN pg_catalog.pg_class a ON a.oid = ancestor
JOIN pg_catalog.pg_namespace an ON an.oid = a.relnamespace
ORDER BY 3, 4)";

constexpr auto extensionTablesQuery = R"(
SELECT n.nspname, r.relname
FROM pg_catalog.pg_depend d
JOIN pg_catalog.pg_class r ON r.oid = d.objid
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
WHERE d.classid = 'pg_catalog.pg_class'::regclass AND d.deptype = 'e')";

/// One row for each column pair of a foreign key, and at least one for each table. Through its parent, a partition may
/// be readable all the same.
constexpr auto unreadableTablesQuery = R"(
SELECT n.nspname, r.relname, con.conname, a.attname, pn.nspname, p.relname, pa.attname, keys.ordinality
FROM pg_catalog.pg_class r
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
LEFT JOIN (pg_catalog.pg_constraint con
           CROSS JOIN LATERAL unnest(conkey, confkey) WITH ORDINALITY AS keys(source, referenced, ordinality)
           JOIN pg_catalog.pg_class p ON p.oid = confrelid
           JOIN pg_catalog.pg_namespace pn ON pn.oid = p.relnamespace
           JOIN pg_catalog.pg_attribute a ON a.attrelid = conrelid AND a.attnum = keys.source
           JOIN pg_catalog.pg_attribute pa ON pa.attrelid = confrelid AND pa.attnum = keys.referenced)
       ON conrelid = r.oid AND contype = 'f' AND conparentid = 0
WHERE NOT r.relispartition AND r.oid IN (%1))";

SchemaInfo withUnreadableTables(SchemaInfo schema, const QueryResult &listed)
{
    QMap<SnapshotTableID, TableInfo> unreadable;
    for (qsizetype row = 0; row < listed.rows->count(); ++row) {
        const auto text = [&](int column) { return listed.value(row, column).asText(); };
        TableInfo &table = unreadable[{ text(0), text(1) }];
        table.schema = text(0);
        table.name = text(1);
        if (listed.value(row, 2).isNull())
            continue;
        table.foreignKeys.append({ .name = text(2),
                                   .sourceColumn = text(3),
                                   .referencedSchema = text(4),
                                   .referencedTable = text(5),
                                   .referencedColumn = text(6),
                                   .position = int(listed.value(row, 7).asInteger()) });
    }
    // Some are listed: a login may be allowed to write into a table only, or to read some of its columns.
    for (SchemaEntry &entry : schema.schemas)
        entry.tables.removeIf([&](const TableInfo &table) { return unreadable.contains(snapshotTableID(table)); });
    for (const TableInfo &table : std::as_const(unreadable)) {
        auto entry = std::ranges::find(schema.schemas, table.schema, &SchemaEntry::name);
        if (entry == schema.schemas.end())
            entry = schema.schemas.insert(entry, { .name = table.schema });
        entry->tables.append(table);
    }
    return schema;
}

void inheritKeys(TableInfo &heir, const TableInfo &ancestor)
{
    const QList<ForeignKeyInfo> own = heir.foreignKeys;
    for (const ForeignKeyInfo &pair : ancestor.foreignKeys) {
        if (std::ranges::count(own, pair.name, &ForeignKeyInfo::name) == 0)
            heir.foreignKeys.append(pair);
    }
}

}

QFuture<SchemaInfo> fetchSnapshotSchema(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop)
{
    return runOnOwnQueue([engine, stop] {
        const SchemaInfo declared
            = withUnreadableTables(blockFor(engine->fetchSchema(stop)),
                                   blockFor(engine->executeReadOnlyPreservingNumerics(
                                       QString(unreadableTablesQuery).arg(unreadableTablesSQL()), stop)));
        const QueryResult lines = blockFor(engine->executeReadOnlyPreservingNumerics(ancestorsQuery, stop));
        QHash<SnapshotTableID, QList<const TableInfo *>> ancestors;
        for (qsizetype row = 0; row < lines.rows->count(); ++row) {
            const auto text = [&](int column) { return lines.value(row, column).asText(); };
            if (const TableInfo *ancestor = declared.find(text(2), text(3)))
                ancestors[{ text(0), text(1) }].append(ancestor);
        }
        const QSet<SnapshotTableID> ofExtensions
            = tablesIn(blockFor(engine->executeReadOnlyPreservingNumerics(extensionTablesQuery, stop)));

        SchemaInfo schema = declared;
        for (SchemaEntry &entry : schema.schemas) {
            entry.tables.removeIf(
                [&](const TableInfo &table) { return ofExtensions.contains(snapshotTableID(table)); });
            for (TableInfo &table : entry.tables) {
                for (const TableInfo *ancestor : ancestors.value(snapshotTableID(table)))
                    inheritKeys(table, *ancestor);
            }
        }
        return schema;
    });
}
