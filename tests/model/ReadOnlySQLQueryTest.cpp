#include "model/sql/ReadOnlySQLQuery.h"

#include "support/Testing.h"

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
        { "SELECT * FROM (SELECT 1 LIMIT 5) s", "SELECT * FROM (SELECT 1 LIMIT 5) s LIMIT 1000" },
        { "(SELECT substring(a FOR 2)) -- drop; it", "(SELECT substring(a FOR 2)) -- drop; it\nLIMIT 1000" },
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
          { "SELECT 1 LIMIT 10, 20", "SELECT 1 LIMIT ALL", "SELECT 1 LIMIT", "SELECT 1 LIMIT -1", "SELECT 1 LIMIT 1e9",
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
}
