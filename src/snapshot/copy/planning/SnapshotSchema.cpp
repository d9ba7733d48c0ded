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
        const SchemaInfo declared = blockFor(engine->fetchSchema(stop));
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
