#include "model/sql/PlainReading.h"

#include "support/Testing.h"

using enum DatabaseType;

namespace {

bool readsPlainly(const QString &sql, DatabaseType dialect)
{
    return plainlyReads(SQLLexer::statements(sql, dialect).value(0), dialect);
}

}

TEST(PlainReading, KnowsWhatOnlyReads)
{
    const std::pair<DatabaseType, QString> cases[] {
        { postgresql, "SELECT \"a\".id, count(*) FILTER (WHERE b = 'INTO') FROM a WHERE id IN (1, 2) -- DELETE" },
        { postgresql, "WITH RECURSIVE n(i) AS (SELECT 1), m AS (SELECT now()::varchar(9)) SELECT * FROM n AS x(y), m" },
        { postgresql, "(SELECT substring(a FOR 2) FROM t) UNION VALUES (round(1.5, 0)::numeric(10, 2))" },
        { postgresql, "SELECT row_number() OVER (PARTITION BY a ORDER BY b) FROM t JOIN u USING (id)" },
        { postgresql,
          "SELECT ST_AsText(g) FROM t TABLESAMPLE SYSTEM (1) WHERE ST_DWithin(g::geography, ST_Point(1, 2), 9)" },
        { postgresql, "TABLE t" },
        { postgresql, "SHOW server_version" },
        { postgresql, "EXPLAIN (ANALYZE, FORMAT JSON) SELECT 1" },
        { mysql, "SHOW CREATE TABLE t" },
        { mysql, "DESCRIBE shop.`order` id" },
        { mysql, "EXPLAIN FORMAT=JSON SELECT IF(a, truncate(b, 2), replace(c, 'x', 'y')) FROM t USE INDEX (i)" },
        { sqlite, "EXPLAIN QUERY PLAN SELECT * FROM [t], pragma_table_info('t')" },
        { sqlite, "PRAGMA main.table_info(t)" },
        { sqlite, "PRAGMA journal_mode" },
    };
    for (const auto &[dialect, sql] : cases)
        EXPECT_TRUE(readsPlainly(sql, dialect)) << sql;
}

TEST(PlainReading, TakesNothingThatMayDoMoreForReading)
{
    const std::pair<DatabaseType, QStringList> cases[] {
        { postgresql,
          { "SELECT * INTO u FROM t",
            "WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone",
            "EXPLAIN ANALYZE DELETE FROM t",
            "EXPLAIN ANALYZE EXECUTE tidy",
            "EXPLAIN ANALYZE CREATE TABLE u AS SELECT 1",
            "SELECT pg_terminate_backend(7) AS done",
            "SELECT DISTINCT ON (a) pg_terminate_backend(a) FROM t",
            "SELECT nextval('s')",
            "SELECT setval('s', 1)",
            "SELECT lo_import('/etc/passwd')",
            "VALUES (pg_sleep(9))",
            "SELECT * FROM dblink_exec('', 'DROP TABLE t')",
            "SELECT pg_read_file('f')",
            "SELECT own.lower(a) FROM t",
            "SELECT \"lower\"(a) FROM t",
            "SELECT query_to_xml('DELETE FROM t', true, true, '')",
            "SELECT 1 OPERATOR(own.+) 2",
            "SELECT * FROM t FOR UPDATE",
            "SELECT * FROM t FOR NO KEY UPDATE",
            "SELECT * FROM t FOR SHARE",
            "COPY t TO PROGRAM 'rm'",
            "DO $$BEGIN END$$",
            "CALL tidy()",
            "GRANT ALL ON t TO u",
            "SET ROLE u",
            "SELECT 1 \\gexec",
            "SELECT system('rm')",
            "EXECUTE tidy",
            "LOCK t",
            "SELECT 'a" } },
        { mysql,
          { "SELECT 1 INTO OUTFILE 'f'", "TABLE t INTO DUMPFILE 'f'", "SELECT load_file('f')", "SELECT sleep(9)",
            "SELECT 1 /*! INTO OUTFILE 'f' */", "/*!50000 SELECT 1 */", "SELECT @a := 1", "SELECT NEXT VALUE FOR s",
            "SELECT s.nextval", R"(SELECT '\', sleep(9) -- ')", R"(SELECT "sleep"(9))",
            "SELECT * FROM t LOCK IN SHARE MODE", "SHOW TABLES WHERE sleep(9)", "DO sleep(9)", "HANDLER t OPEN",
            "EXPLAIN DELETE FROM t", "SELECT get_lock('a', 1)", "ANALYZE DELETE FROM t" } },
        { sqlite,
          { "PRAGMA journal_mode = DELETE", "PRAGMA journal_mode(DELETE)", "PRAGMA user_version(5)", "PRAGMA optimize",
            "PRAGMA wal_checkpoint", "SELECT * FROM pragma_optimize", "SELECT load_extension('x')", "ATTACH 'f' AS g",
            "REPLACE INTO t VALUES (1)", "EXPLAIN REPLACE INTO t VALUES (1)" } },
    };
    for (const auto &[dialect, texts] : cases) {
        for (const QString &sql : texts)
            EXPECT_FALSE(readsPlainly(sql, dialect)) << sql;
    }
}
