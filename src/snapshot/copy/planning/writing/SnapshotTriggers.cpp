#include "snapshot/copy/planning/writing/SnapshotTriggers.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/SnapshotSQL.h"

namespace {

// From the top down, since a change to a partitioned table's trigger also reaches its partitions.
constexpr auto triggersQuery = R"(
WITH RECURSIVE part(id, depth) AS (
    SELECT %1::regclass::oid, 0
    UNION ALL
    SELECT r.oid, part.depth + 1
    FROM part
    JOIN pg_catalog.pg_inherits i ON i.inhparent = part.id
    JOIN pg_catalog.pg_class r ON r.oid = i.inhrelid AND r.relispartition)
SELECT n.nspname, r.relname, t.name, t.mode, pg_catalog.pg_has_role(r.relowner, 'USAGE'), t.kind
FROM part
JOIN pg_catalog.pg_class r ON r.oid = part.id
JOIN pg_catalog.pg_namespace n ON n.oid = r.relnamespace
JOIN (SELECT tgrelid, tgname, tgenabled, 'TRIGGER' FROM pg_catalog.pg_trigger WHERE NOT tgisinternal
      UNION ALL
      SELECT ev_class, rulename, ev_enabled, 'RULE' FROM pg_catalog.pg_rewrite) t(id, name, mode, kind) ON t.id = r.oid
ORDER BY part.depth)";

QString commandForMode(const QString &mode)
{
    static const QHash<QString, QString> commands { { "D", "DISABLE" },
                                                    { "A", "ENABLE ALWAYS" },
                                                    { "R", "ENABLE REPLICA" } };
    return commands.value(mode, "ENABLE");
}

}

SnapshotTriggers SnapshotTriggers::of(const SnapshotTableID &table, PostgreSQLEngine &destination,
                                      const std::stop_token &stop)
{
    const QString query = QString(triggersQuery).arg(sqlLiteral(DatabaseValue::text(sqlTableName(table))));
    const QueryResult listed = blockFor(destination.queryPreservingNumerics(query, stop));
    SnapshotTriggers triggers;
    for (qsizetype row = 0; row < listed.rows->count(); ++row) {
        const auto text = [&](int column) { return listed.value(row, column).asText(); };
        const auto alter = [&](const QString &command) {
            return "ALTER TABLE " + sqlTableName({ text(0), text(1) }) + ' ' + command + ' ' + text(5) + ' '
                + sqlIdentifier(text(2));
        };
        const QString mode = text(3);
        if (const bool isOwned = listed.value(row, 4).asBoolean(); isOwned) {
            triggers.disabling.append(alter("DISABLE"));
            triggers.restoring.append(alter(commandForMode(mode)));
        } else if (mode == "O") {
            triggers.needsReplicaRole = true;
        }
    }
    return triggers;
}

SnapshotTriggers SnapshotTriggers::ofCommands(PostgreSQLEngine &destination, const std::stop_token &stop)
{
    const QueryResult listed = blockFor(
        destination.queryPreservingNumerics("SELECT evtname, evtenabled FROM pg_catalog.pg_event_trigger "
                                            "WHERE evtenabled <> 'D' AND pg_catalog.pg_has_role(evtowner, 'USAGE')",
                                            stop));
    SnapshotTriggers triggers;
    for (qsizetype row = 0; row < listed.rows->count(); ++row) {
        const QString alter = "ALTER EVENT TRIGGER " + sqlIdentifier(listed.value(row, 0).asText()) + ' ';
        triggers.disabling.append(alter + "DISABLE");
        triggers.restoring.append(alter + commandForMode(listed.value(row, 1).asText()));
    }
    return triggers;
}
