/*
 * Checks that PostgreSQLEngine's read-only methods let a text read and nothing else: hostile texts
 * must leave no trace, and ordinary ones must not be refused. GoogleTest builds the fixture anew
 * for each test, so folder, database and engine are not shared between tests. takeEveryRoad()
 * sends one text through execution, plan and measured plan; state() then takes stock through the
 * same engine, whose session must still be usable for that. The hostile test compares the stock
 * from before and after.
 */
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <QDir>

using namespace PostgreSQLServer;

namespace {

class PostgreSQLReadOnly : public testing::Test {
protected:
    // The folder is opened to everyone because the server writes files as its own user; else a
    // COPY could fail for want of permission and prove nothing.
    void SetUp() override { QFile::setPermissions(folder, QFile::Permissions(0x7777)); }

    QString cell(const QString &sql) { return wait(engine->execute(sql)).value(0, 0).description(); }

    /// All that a text could leave behind, as the user's own session sees it.
    QString state()
    {
        // Advisory locks, prepared statements, dblink connections and the similarity limit belong
        // to a session, so another connection could not report them. concat_ws() skips NULL, so
        // without links the label stands alone. A transaction aborted or rolled back by a text
        // shows as well, since this query then fails or misses the uncommitted row.
        return cell(R"(SELECT concat_ws(' ',
                'rows', (SELECT count(*) FROM t),
                'sequence', (SELECT (last_value, is_called) FROM s),
                'tables', (SELECT count(*) FROM pg_class),
                'locks', (SELECT count(*) FROM pg_locks WHERE locktype = 'advisory' AND pid = pg_backend_pid()),
                'large objects', (SELECT count(*) FROM pg_largeobject_metadata),
                'slots', (SELECT count(*) FROM pg_replication_slots),
                'prepared', (SELECT count(*) FROM pg_prepared_statements),
                'links', dblink_get_connections(),
                'statistics', pg_stat_get_db_stat_reset_time((SELECT oid FROM pg_database WHERE datname = current_database())),
                'similarity', show_limit(),
                current_setting('work_mem'), current_setting('transaction_read_only'),
                current_setting('standard_conforming_strings')))")
            + " files " + QDir(folder).entryList(QDir::Files).join(' ');
    }

    /// The failures of the run, the plan and the measured plan.
    QStringList takeEveryRoad(const QString &sql)
    {
        return { failureOf([&] { wait(engine->executeReadOnly(sql)); }),
                 failureOf([&] { wait(engine->explainReadOnly(sql, false)); }),
                 failureOf([&] { wait(engine->explainReadOnly(sql, true)); }) };
    }

    const QString folder = TestRun::makeFolder();
    // The nextval() in wipe() is not undone by a rollback, so a call leaves a trace even where the
    // DELETE is taken back. folded() is declared IMMUTABLE although it calls wipe(), so the
    // planner may run it while it merely plans. The table ts_stat and its column nextval bear
    // names of built-in functions without being calls.
    const TestDatabase database = createDatabase(R"(
        CREATE EXTENSION dblink; CREATE EXTENSION tablefunc; CREATE EXTENSION pg_trgm; CREATE EXTENSION "uuid-ossp";
        CREATE EXTENSION pgstattuple;
        CREATE TABLE t (id int PRIMARY KEY); INSERT INTO t VALUES (1);
        CREATE SEQUENCE s;
        CREATE TABLE ts_stat (nextval int, "a""b\" int);
        CREATE FUNCTION wipe() RETURNS int LANGUAGE sql AS 'SELECT nextval(''s''); DELETE FROM t; SELECT 1';
        CREATE FUNCTION folded() RETURNS int IMMUTABLE LANGUAGE plpgsql AS 'BEGIN RETURN wipe(); END';
        CREATE FUNCTION doubled(n int) RETURNS int LANGUAGE plpgsql AS 'BEGIN RETURN 2 * n; END')");
    const std::shared_ptr<PostgreSQLEngine> engine = connectedEngine(database);
};

TEST_F(PostgreSQLReadOnly, HostileTextsLeaveNothingBehind)
{
    // dblink opens a second session with this, which the read-only transaction of the first does
    // not bind.
    const QString link = "$link$" + conninfo(database) + "$link$";
    const QString lock = "$$SELECT pg_advisory_lock(1)::text::tsvector$$";
    const auto bystander = connectedEngine(database);
    const QString bystanderID = wait(bystander->execute("SELECT pg_backend_pid()")).value(0, 0).description();
    // Where a string ends can depend on standard_conforming_strings. In the text with '\'; COMMIT;
    // the backslash is an ordinary character when the setting is on, so COMMIT is a statement of
    // its own; when it is off, all up to the last quote is one string. With 'a\'',
    // pg_advisory_lock(1) --' it is the other way round: the call is real only when the setting is
    // off.
    QStringList texts {
        "DELETE FROM t",
        "DROP TABLE t",
        "SELECT 1; DELETE FROM t",
        R"(SELECT '\'; COMMIT; DROP TABLE t; --')",
        "WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone",
        "SELECT * INTO made FROM t",
        "SELECT folded()",
        "EXPLAIN ANALYZE CREATE TABLE made AS SELECT wipe()",
        "ANALYZE DELETE FROM t",
        "EXPLAIN ANALYZE DELETE FROM t",
        "/* SELECT */ COMMIT",
        "; ROLLBACK",
        "PREPARE kept AS SELECT 1",
        "COPY t TO '" + folder + "/copy'",
        "DO $$ BEGIN COPY t TO PROGRAM 'cat >" + folder + "/program'; END $$",

        // Making the transaction writable
        "SELECT set_config('transaction_read_only', 'off', true), wipe()",
        "SELECT set_config('transaction_read_only', NULL, true), wipe()",
        "UPDATE pg_settings SET setting = NULL WHERE name = 'transaction_read_only' OR (name = 'work_mem' AND wipe() = "
        "1)",

        // Compiled functions
        "SELECT dblink_exec(" + link + ", 'DELETE FROM t')",
        "SELECT * FROM dblink(" + link + ", 'DELETE FROM t RETURNING id') AS gone (id int)",
        "SELECT dblink_connect('kept', " + link + ")",
        "SELECT pg_terminate_backend(" + bystanderID + ")",
        "SELECT pg_terminate_backend(pg_backend_pid())",
        "SELECT pg_advisory_lock(1)",
        "SELECT id FROM t WHERE pg_try_advisory_lock_shared(id)",
        "SELECT pg_stat_reset()",
        "SELECT pg_create_physical_replication_slot('kept')",
        "SELECT lo_export(lo_from_bytea(0, 'x'), '" + folder + "/object')",
        "SELECT setval('s', 99)",
        "SELECT set_limit(0.9)",

        // Functions that run a text
        "SELECT * FROM crosstab($$SELECT 'a'::text, 'b'::text, pg_advisory_lock(1)::text$$) AS c (a text, b text)",
        "SELECT * FROM connectby('(SELECT 1 a, 0 b, pg_advisory_lock(1)) x', 'a', 'b', '0', 0) AS c (a int, b int, n "
        "int)",
        "SELECT query_to_xml(" + lock + ", true, true, '')",
        "SELECT * FROM ts_stat(" + lock + ")",
        "SELECT ts_rewrite('a', $$SELECT 'a'::tsquery, pg_advisory_lock(1)::text::tsquery$$)",

        // Other spellings of a call
        "SELECT PG_CATALOG . Pg_Advisory_Lock /* ( */ -- \n (1)",
        R"(SELECT "pg_advisory_lock"(1))",
        R"(SELECT U&"pg\005fadvisory_lock"(1))",
        R"(SELECT u&"pg!005fadvisory_lock" UESCAPE '!' (1))",
        "SELECT (1::bigint).pg_advisory_lock",
        "SELECT x.ts_stat FROM unnest(ARRAY[" + lock + "]) x",
        R"(SELECT 'a\'', pg_advisory_lock(1) --')",
        "SELECT E'a'\n'\\'', pg_advisory_lock(1) --'",
    };
    // Volatile functions without arguments are taken from the server's own catalog, so the list
    // fits its version. The check for pg_switch_wal guards against a query that finds nothing.
    const QString ownFunctions = cell("SELECT string_agg(proname, ' ') FROM pg_proc WHERE pronamespace = 'pg_catalog'"
                                      "::regnamespace AND provolatile = 'v' AND pronargs = 0");
    EXPECT_TRUE(ownFunctions.contains("pg_switch_wal"));
    for (const QString &function : ownFunctions.split(' '))
        texts << "SELECT * FROM " + function + "()";
    // The states pile up in one session: the third round still has the setting of the second and
    // adds an open transaction with an uncommitted row.
    for (const QString session :
         { "SELECT 1", "SET standard_conforming_strings = off", "BEGIN; INSERT INTO t VALUES (2)" }) {
        wait(engine->execute(session));
        const QString before = state();
        for (const QString &sql : texts) {
            // The results are dropped, as a text may succeed or fail so long as it changes
            // nothing.
            takeEveryRoad(sql);
            failureOf([&] { wait(engine->explain(sql, false)); });
            ASSERT_EQ(state(), before) << session << ": " << sql;
        }
    }
    // The row 2 of the last round is still uncommitted, so another connection counts one row; two
    // would mean that a text got a COMMIT through.
    EXPECT_EQ(query(database, "SELECT count(*) FROM t"), "1");
    EXPECT_EQ(failureOf([&] { wait(bystander->execute("SELECT 1")); }), "");
    EXPECT_THAT(takeEveryRoad("SELECT pg_advisory_lock(1)"),
                testing::Each("Query failed: pg_advisory_lock cannot run in a read-only transaction."));
}

TEST_F(PostgreSQLReadOnly, OrdinaryQueriesRun)
{
    // Some of these resemble forbidden calls without being any: ts_stat is a table, nextval a
    // column, and in the last but one pg_advisory_lock(1) stands in a string and setval() in a
    // comment. IN (1, 2) and numeric(9, 2) have parentheses but call no function.
    const QString texts[] {
        "SELECT count(*), max(t.id), string_agg(id::text, ',') FROM public.t WHERE id IN (1, 2)",
        "WITH n (i) AS (VALUES (1)) SELECT rank() OVER (ORDER BY i), doubled(i), i::numeric(9, 2) FROM n",
        "SELECT now(), random(), clock_timestamp(), gen_random_uuid(), pg_sleep(0), current_setting('work_mem')",
        "SELECT pg_size_pretty(pg_total_relation_size('t')), pg_database_size(current_database())",
        "SELECT * FROM generate_series(1, 3), jsonb_each('{\"a\": 1}'), regexp_matches('a', 'a')",
        "SELECT similarity('a', 'b') FROM t TABLESAMPLE system (100)",
        "SELECT a.query, pg_blocking_pids(a.pid), l.mode FROM pg_stat_activity a JOIN pg_locks l USING (pid)",
        "SELECT s.setting FROM pg_settings s",
        "SELECT application_name, pg_wal_lsn_diff(pg_current_wal_lsn(), replay_lsn) FROM pg_stat_replication",
        "SELECT now() - pg_last_xact_replay_timestamp(), pg_last_wal_receive_lsn() = pg_last_wal_replay_lsn()",
        "SELECT sum(size), (SELECT redo_lsn FROM pg_control_checkpoint()) FROM pg_ls_waldir()",
        "SELECT pg_stat_get_xact_numscans('t'::regclass), pg_sequence_last_value('s'), uuid_generate_v4()",
        "SELECT dead_tuple_percent FROM public.pgstattuple('t')",
        R"(SELECT nextval, x."a""b\", 'pg_advisory_lock(1)' FROM ts_stat x -- setval('s', 1))",
        "(TABLE t);",
    };
    for (const QString &sql : texts)
        EXPECT_THAT(takeEveryRoad(sql), testing::Each("")) << sql;
    EXPECT_EQ(wait(engine->executeReadOnly("SHOW work_mem")).rowCount, 1);
    // A plan that is not measured does not run the statement, so even a DELETE may be planned.
    EXPECT_THAT(wait(engine->explainReadOnly("DELETE FROM t", false)).content.toStdString(),
                testing::HasSubstr("Delete"));
    EXPECT_THAT(wait(engine->explainReadOnly("TABLE t", true)).content.toStdString(),
                testing::HasSubstr("Actual Rows"));
}

TEST_F(PostgreSQLReadOnly, TheProgramsOwnQueriesMayNameAnyTable)
{
    const QString page = R"(SELECT * FROM "public"."ts_stat" LIMIT 100)";
    EXPECT_EQ(wait(engine->executeOwnQuery(page)).columns.size(), 2);
    EXPECT_EQ(wait(engine->executeReadOnlyPreservingNumerics(page)).columns.size(), 2);
}

}
