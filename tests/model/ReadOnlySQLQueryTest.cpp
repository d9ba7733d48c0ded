#include "model/sql/ReadOnlySQLQuery.h"

#include "support/SQLTestDatabase.h"

using enum DatabaseType;
using enum ReadOnlySQLQueryError::Kind;

namespace {

std::optional<ReadOnlySQLQueryError::Kind> refusal(const QString &sql, DatabaseType dialect, qint64 limit = 1000)
{
    try {
        ReadOnlySQLQuery::prepare(sql, limit, dialect);
        return std::nullopt;
    } catch (const ReadOnlySQLQueryError &error) {
        return error.kind();
    }
}

}

TEST(ReadOnlySQLQuery, LetsOneQueryThroughWithTheLimit)
{
    const std::pair<QString, QString> cases[] {
        { " select update_count from t ; ", "select update_count from t LIMIT 1000" },
        { "SELECT * FROM t LIMIT 5", "SELECT * FROM t LIMIT 5" },
        { "SELECT * FROM t LIMIT /**/ 5000 OFFSET 10", "SELECT * FROM t LIMIT /**/ 1000 OFFSET 10" },
        { "SELECT * FROM t LIMIT 10, 5", "SELECT * FROM t LIMIT 10, 5" },
        { "SELECT * FROM t LIMIT 10, 5000", "SELECT * FROM t LIMIT 10, 1000" },
        { "SELECT * FROM (SELECT 1 LIMIT 5) s", "SELECT * FROM (SELECT 1 LIMIT 5) s LIMIT 1000" },
        { "SELECT * FROM t FETCH FIRST 5 ROWS ONLY", "SELECT * FROM t FETCH FIRST 5 ROWS ONLY" },
        { "(SELECT substring(a FOR 2)) -- drop; it", "(SELECT substring(a FOR 2)) -- drop; it\nLIMIT 1000" },
        { "SELECT truncate(1.99, 1)", "SELECT truncate(1.99, 1) LIMIT 1000" },
        { "WITH x AS (SELECT ';drop') SELECT \"into\"", "WITH x AS (SELECT ';drop') SELECT \"into\" LIMIT 1000" },
    };
    for (const DatabaseType dialect : { postgresql, mysql, sqlite }) {
        for (const auto &[sql, expected] : cases)
            EXPECT_EQ(ReadOnlySQLQuery::prepare(sql, 1000, dialect), expected);
    }
}

TEST(ReadOnlySQLQuery, RefusesEverythingElse)
{
    const std::pair<ReadOnlySQLQueryError::Kind, QStringList> cases[] {
        { malformedSQL, { "", ";", "SELECT 'a", "SELECT (1", "SELECT (", "SELECT 1) (", "SELECT 1 /*", "SELECT\v1" } },
        { multipleStatements, { "SELECT 1; SELECT 2", "SELECT 1;;" } },
        { notReadOnly,
          { "-- a", "EXPLAIN SELECT 1", "SELECT * FROM t FOR SHARE", "SELECT * INTO u FROM t", "SELECT t.update",
            "WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d", "WITH x AS (SELECT 1) TABLE x",
            "SELECT 1 -- a\r\nINTO u" } },
        { unsupportedLimit,
          { "SELECT 1 LIMIT 10,", "SELECT 1 LIMIT ALL", "SELECT 1 LIMIT", "SELECT 1 LIMIT -1", "SELECT 1 LIMIT 1e9",
            "SELECT 1 LIMIT 1 * 99999", "SELECT 1 LIMIT 99999999999999999999",
            "SELECT 1 LIMIT 1 OFFSET 1 UNION SELECT 2 LIMIT 1" } },
    };
    for (const DatabaseType dialect : { postgresql, mysql, sqlite }) {
        for (const auto &[kind, texts] : cases) {
            for (const QString &sql : texts)
                EXPECT_EQ(refusal(sql, dialect), kind) << sql;
        }
    }
    EXPECT_EQ(refusal("SELECT 1", postgresql, 0), unsupportedLimit);
    EXPECT_EQ(refusal("SELECT * FROM t LOCK IN SHARE MODE", mysql), notReadOnly);
}

TEST(ReadOnlySQLQuery, SeesWhatOnlyOneServerWouldRun)
{
    const std::pair<DatabaseType, QString> cases[] {
        { postgresql, R"(SELECT '\'; COMMIT; DROP TABLE t; --')" },
        { postgresql, "SELECT $$'$$; DROP TABLE t; --'" },
        { postgresql, "SELECT E''\n'\\''; DROP TABLE t; --'" },
        { postgresql, "SELECT 1 /* /* */ ' */; DROP TABLE t; --'" },
        { postgresql, "SELECT 1 --\r; DROP TABLE t" },
        { mysql, "SELECT 1 /*! INTO OUTFILE 'f' */" },
        { mysql, "SELECT 1 --1 INTO OUTFILE 'f'" },
        { mysql, "SELECT 1 #'\nINTO OUTFILE 'f' #'" },
        { mysql, "SELECT 1 AS `\\` INTO OUTFILE 'f' #`" },
        { sqlite, "SELECT 1 AS [']; DROP TABLE t; --']" },
    };
    for (const auto &[dialect, sql] : cases)
        EXPECT_NE(refusal(sql, dialect), std::nullopt) << sql;
}

TEST(ReadOnlySQLQuery, AddsARowLimitOnlyWhereItChangesNothingElse)
{
    const std::pair<QString, QString> limited[] {
        { "SELECT * FROM t; -- all", "SELECT * FROM t LIMIT 7" },
        { "-- a\nSELECT 'LIMIT' -- b\n", "-- a\nSELECT 'LIMIT' -- b\nLIMIT 7" },
        { "WITH x AS (SELECT 1 LIMIT 9) SELECT * FROM x", "WITH x AS (SELECT 1 LIMIT 9) SELECT * FROM x LIMIT 7" },
    };
    for (const auto &[sql, expected] : limited)
        EXPECT_EQ(ReadOnlySQLQuery::withRowLimit(sql, 7, postgresql), expected);
    for (const char *sql : { "", "SELECT 1 LIMIT 9", "SELECT 1 FETCH FIRST 9 ROWS ONLY", "SELECT 1 INTO t", "SELECT 'a",
                             "SELECT * FROM t FOR UPDATE", "SELECT 1; SELECT 2", "(SELECT 1 LIMIT 9)",
                             "WITH x AS (SELECT 1) INSERT INTO t SELECT * FROM x", "CREATE TABLE t AS SELECT 1" })
        EXPECT_EQ(ReadOnlySQLQuery::withRowLimit(sql, 7, postgresql), std::nullopt) << sql;
    EXPECT_EQ(ReadOnlySQLQuery::withRowLimit("SELECT * FROM t PROCEDURE ANALYSE()", 7, mysql), std::nullopt);
}

using LimitedQuery = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(LimitedQuery);

TEST_P(LimitedQuery, RunsWhereverTheServerTakesItAsItStands)
{
    SQLTestDatabase database(GetParam(),
                             "CREATE TABLE t (id INTEGER PRIMARY KEY, g INTEGER);"
                             "INSERT INTO t VALUES (1, 1), (2, 1), (3, 1), (4, 1), (5, 1), (6, 1), (7, 1), (8, 2)");
    const auto countRows = [&database](const QString &sql) -> std::optional<qint64> {
        try {
            return wait(asTask(database.engine->executeStatements(sql))).last().result.rows->count();
        } catch (const std::exception &) {
            return std::nullopt;
        }
    };
    constexpr int limit = 5;
    for (const QString sql : {
             "SELECT a.id, b.id FROM t a JOIN t b ON a.id = b.id FETCH FIRST 6 ROWS ONLY -- all",
             "SELECT * FROM t FETCH NEXT ROW ONLY",
             "SELECT * FROM t ORDER BY g FETCH FIRST 2 ROWS WITH TIES",
             "WITH x AS (SELECT * FROM t) SELECT * FROM x OFFSET 1 ROWS FETCH NEXT (2 + 4) ROWS ONLY",
             "SELECT * FROM t OFFSET 2",
             "SELECT * FROM t OFFSET 2 ROWS",
             "(SELECT * FROM t LIMIT 6)",
             "((SELECT * FROM t FETCH FIRST 6 ROWS ONLY)) ORDER BY id",
             "(SELECT * FROM t LIMIT 6) UNION ALL (SELECT * FROM t LIMIT 1)",
             "SELECT id FROM t UNION ALL VALUES (9)",
             "SELECT id, g FROM t UNION ALL TABLE t",
             "SELECT * FROM t WHERE id IN (SELECT id FROM t)",
             "SELECT id AS fetch FROM t",
         }) {
        const auto rows = countRows(sql);
        if (!rows)
            continue; // another server's words
        EXPECT_EQ(countRows(ReadOnlySQLQuery::prepare(sql, limit, GetParam())), std::min<qint64>(*rows, limit)) << sql;
        if (const auto limited = ReadOnlySQLQuery::withRowLimit(sql, limit, GetParam()))
            EXPECT_EQ(countRows(*limited), std::min<qint64>(*rows, limit)) << sql;
    }
}
