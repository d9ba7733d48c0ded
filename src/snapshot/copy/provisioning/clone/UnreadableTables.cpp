#include "snapshot/copy/provisioning/clone/UnreadableTables.h"

#include "platform/files/Files.h"
#include "snapshot/copy/planning/SnapshotSQL.h"

namespace {

// A table also takes those along that inherit from it. Only partitions of a readable table come back in the end, since
// its rows need them: whoever adds one every month often forgets to let readers in.
constexpr auto query = R"(
SET search_path = '';
WITH RECURSIVE lost(id) AS (
    SELECT oid FROM (%1) unreadable
    UNION
    SELECT inhrelid FROM lost JOIN pg_catalog.pg_inherits ON inhparent = id),
part(id, parent, depth) AS (
    SELECT id, inhparent, 1
    FROM lost
    JOIN pg_catalog.pg_inherits ON inhrelid = id
    JOIN pg_catalog.pg_class r ON r.oid = id
    WHERE relispartition AND inhparent NOT IN (SELECT id FROM lost)
    UNION ALL
    SELECT inhrelid, inhparent, depth + 1 FROM part JOIN pg_catalog.pg_inherits ON inhparent = id),
answer(kind, place, text) AS (
    SELECT 'table', 0, id::regclass::text FROM lost
    UNION ALL
    SELECT 'function', 0, pg_catalog.regexp_replace(proname, '(\W)', '\\\1', 'g')
    FROM pg_catalog.pg_proc p
    WHERE EXISTS (
        SELECT FROM pg_catalog.pg_depend
        LEFT JOIN pg_catalog.pg_type t ON refclassid = 'pg_catalog.pg_type'::regclass AND t.oid = refobjid
        LEFT JOIN pg_catalog.pg_type element ON element.oid = t.typelem
        JOIN lost ON id IN (t.typrelid, element.typrelid)
                     OR (refclassid = 'pg_catalog.pg_class'::regclass AND id = refobjid)
        WHERE classid = 'pg_catalog.pg_proc'::regclass AND objid = p.oid)
    UNION ALL
    SELECT 'first', 0, 'CREATE TABLE ' || id::regclass || ' (' || pg_catalog.concat_ws(', ', (
        SELECT pg_catalog.string_agg(pg_catalog.quote_ident(attname) || ' '
                                     || pg_catalog.format_type(atttypid, atttypmod), ', ' ORDER BY attnum)
        FROM pg_catalog.pg_attribute
        WHERE attrelid = id AND attnum > 0 AND NOT attisdropped), (
        SELECT pg_catalog.string_agg(CASE WHEN indisprimary THEN 'PRIMARY KEY (' ELSE 'UNIQUE (' END || (
                   SELECT pg_catalog.string_agg(pg_catalog.quote_ident(attname), ', ')
                   FROM pg_catalog.pg_attribute
                   WHERE attrelid = id AND attnum = ANY (indkey[0:indnkeyatts - 1])) || ')', ', ')
        FROM pg_catalog.pg_index
        WHERE indrelid = id AND indisunique AND indpred IS NULL AND indexprs IS NULL)) || ')'
    FROM lost
    UNION ALL
    SELECT 'last', 0, 'DROP TABLE IF EXISTS ' || id::regclass || ' CASCADE' FROM lost
    UNION ALL
    SELECT 'last', depth, 'CREATE TABLE ' || id::regclass || ' PARTITION OF ' || parent::regclass || ' '
        || pg_catalog.pg_get_expr(relpartbound, 0)
        || coalesce(' PARTITION BY ' || pg_catalog.pg_get_partkeydef(id), '')
    FROM part JOIN pg_catalog.pg_class ON oid = id)
SELECT kind, text FROM answer ORDER BY place)";

/// Event triggers of the copy may refuse a DROP, or write about it. Only a superuser has brought them along.
constexpr auto quietEventTriggers = "SELECT pg_catalog.set_config('session_replication_role', 'replica', false) "
                                    "FROM pg_catalog.pg_roles WHERE rolname = current_user AND rolsuper";

}

QStringList UnreadableTables::question()
{
    return { "--no-align",
             "--tuples-only",
             "--field-separator-zero",
             "--record-separator-zero",
             "--command",
             QString(query).arg(unreadableTablesSQL()) };
}

UnreadableTables::UnreadableTables(const QString &answer)
{
    const QStringList fields = answer.split(QChar(u'\0'));
    for (qsizetype place = 0; place + 1 < fields.size(); place += 2)
        m_textsByKind[fields[place]].append(fields[place + 1]);
    if (!m_textsByKind.isEmpty())
        m_textsByKind["last"].prepend(quietEventTriggers);
}

QString UnreadableTables::writeStatements(const QString &kind) const
{
    const QString path = m_folder.filePath(kind);
    writeFileAtomically(path, (m_textsByKind.value(kind).join(";\n") + ";\n").toUtf8());
    return path;
}

void UnreadableTables::leaveOutOf(SchemaDump &dump) const
{
    if (m_textsByKind.isEmpty())
        return;
    for (const QString &table : m_textsByKind.value("table"))
        dump.arguments << "--exclude-table=" + table;
    // The types of their columns come before whatever may need a table, but other functions may come before those.
    QString neededBy = R"(.*; Type: (TABLE|VIEW|MATERIALIZED VIEW|FOREIGN TABLE))";
    if (const QStringList functions = m_textsByKind.value("function"); !functions.isEmpty())
        neededBy += "|(" + functions.join('|') + R"()\(.*; Type: (FUNCTION|PROCEDURE))";
    dump.expressions.prepend("0,/^-- Name: (" + neededBy + "); /{//r " + writeStatements("first") + "\n}");
    dump.expressions.append("/^-- PostgreSQL database dump complete$/r " + writeStatements("last"));
}
