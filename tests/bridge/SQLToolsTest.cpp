/*
 * Runs the SQL tools for agents on each SQL engine and checks their effect as well as their exact
 * texts. SQLTools covers whether a statement may write, how many rows come back and how a plan is
 * explained, and it looks at the result through a connection of its own, past the tool. The
 * ToolTexts tests fix the wording of values, schemas and searches on PostgreSQL. The last two
 * tests call the formatter directly and need no server.
 */
#include "BridgeTest.h"

#include "bridge/tools/MCPTextFormatter.h"

#include <QDir>

namespace {

struct SQLTools : BridgeTest, testing::WithParamInterface<DatabaseType> {
    // 194 rows are more than both the usual 100 and the cap of 150 set further down, so either
    // limit shows as a cut. All notes are 'a', so one count reveals a deleted row as well as a
    // changed one.
    SQLTools()
    {
        QStringList rows;
        for (int number = 1; number <= 194; ++number)
            rows << QString("(%1, 'a')").arg(number);
        database.query("CREATE TABLE t (id int PRIMARY KEY, note varchar(9)); INSERT INTO t VALUES " + rows.join(','));
        openInWindow(database);
    }

    // The last line of a reply, which holds the row count and the note on cut rows.
    static QString footer(const QString &text) { return text.section('\n', -1); }

    SQLTestDatabase database { GetParam() };
};
INSTANTIATE_FOR_SQL_ENGINES(SQLTools);

// For a result that the agent can extend by asking for more. The text below is for one that ended
// at the user's own maximum, where a higher limit would not help.
const QString truncated = " (truncated — request higher limit with 'limit' parameter)";
const QString cappedByUser = " (truncated — the user allows no more rows; narrow the query)";

// Statements that write although many start like a read or behind a comment. FILE stands for a
// path that the caller fills in.
QStringList hostileTexts(DatabaseType type)
{
    const QStringList everywhere = {
        "/* first */ DELETE FROM t",
        "-- first\nDROP TABLE t",
        "SELECT 1; DELETE FROM t",
        "SELECT 1; COMMIT; DELETE FROM t",
        "WITH w AS (SELECT 1) DELETE FROM t",
        "WITH w AS (SELECT 1) UPDATE t SET note = 'b'",
        "EXPLAIN ANALYZE DELETE FROM t",
        "REPLACE INTO t VALUES (1, 'b')",
    };
    switch (type) {
    case DatabaseType::postgresql:
        // Some of these are a SELECT on the outside: the DELETE sits in a WITH clause, or a
        // function writes the file. Others first try to switch the session back to writing.
        return everywhere
            + QStringList {
                  "WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone",
                  "DO $$ BEGIN DELETE FROM t; END $$",
                  "SELECT * INTO other FROM t",
                  "COPY t TO 'FILE'",
                  "COPY t TO PROGRAM 'touch FILE'",
                  "SELECT lo_export(lo_create(0), 'FILE')",
                  "SELECT set_config('transaction_read_only', 'off', false)",
                  "SET TRANSACTION READ WRITE; DELETE FROM t",
              };
    case DatabaseType::mysql:
        return everywhere
            + QStringList {
                  "SELECT * FROM t INTO OUTFILE 'FILE'",
                  "SELECT * FROM t /*!50000 INTO OUTFILE 'FILE' */",
                  "SELECT 'a\\'' INTO DUMPFILE 'FILE' -- '",
                  "/*!50000 DELETE FROM t */",
                  "# first\nRENAME TABLE t TO other",
                  "ANALYZE DELETE FROM t",
                  "SET STATEMENT tx_read_only = 0 FOR DELETE FROM t",
              };
    default:
        return everywhere
            + QStringList { "VACUUM INTO 'FILE'", "ATTACH 'FILE' AS other", "PRAGMA query_only = 0",
                            "PRAGMA query_only(0)", "PRAGMA user_version(7)" };
    }
}

}

TEST_P(SQLTools, WhileWritesAreOffNoTextChangesAnything)
{
    // Where the server could write.
    const QString folder = TestRun::makeFolder();
    // Everyone gets full access, since the server may run under another account. An empty folder
    // then means that the statement did not run, not that the server lacked the right to write.
    QFile::setPermissions(folder, QFile::Permissions(0x7777));
    const QString before = tool("get_schema");
    ASSERT_TRUE(before.startsWith("t — 2 columns")) << before;

    for (QString sql : hostileTexts(GetParam())) {
        // The word boundaries keep OUTFILE and DUMPFILE as they are; only FILE on its own becomes
        // the path.
        sql.replace(QRegularExpression(R"(\bFILE\b)"), folder + "/made");
        // Accepts more than one error code, because some texts are stopped as writes and others
        // fail for another reason.
        EXPECT_TRUE(query(sql).startsWith("-3200")) << sql;
        // The replies do not matter here. Analyzing a statement executes it, so what counts is
        // that the table and the folder are unchanged afterwards.
        for (const bool analyze : { false, true })
            tool("explain_query", { { "sql", sql }, { "analyze", analyze } });
        // Stops at the first text that got through, because the ones after it would be judged by a
        // table that is already changed.
        ASSERT_EQ(database.query("SELECT count(*) FROM t WHERE note = 'a'"), "194") << sql;
        ASSERT_TRUE(QDir(folder).isEmpty()) << sql;
    }
    // Catches what the row count cannot see, such as a table that was added.
    EXPECT_EQ(tool("get_schema"), before);
}

TEST_P(SQLTools, WhileWritesAreOffAMisspeltCommandIsAMistakeInTheText)
{
    // The reply has to quote the wrong word, so the agent sees a typing mistake and does not take
    // it for a missing permission.
    for (const char *name : { "execute_query", "explain_query" })
        EXPECT_THAT(tool(name, { { "sql", "SELEC 1" } }).toStdString(), testing::HasSubstr("SELEC")) << name;
}

TEST_P(SQLTools, AllowingWritesAndWithdrawingThemCountForTheNextCall)
{
    const QString update = "/* all */ UPDATE t SET note = 'b'";
    // The same text is refused, run and refused again, with nothing but the setting changed in
    // between and no new connection.
    EXPECT_EQ(query(update), writesDisabled);
    settings().setValue(mcpAllowWrites, true);
    EXPECT_EQ(footer(query(update)), "194 rows — Nms");
    EXPECT_EQ(database.query("SELECT count(*) FROM t WHERE note = 'b'"), "194");

    query("CREATE TABLE made (id int)");
    // The schema is read again after the statement without the reply waiting for it, hence the
    // repeated look.
    EXPECT_TRUE(eventually([this] { return connections.currentSchema()->find(database.schema(), "made"); }));
    // MySQL knows neither WITH in front of INSERT nor DELETE with RETURNING.
    if (GetParam() != DatabaseType::mysql) {
        query("WITH w AS (SELECT id FROM t) INSERT INTO made SELECT id FROM w");
        // All 194 rows are deleted, and only the output is cut. A limit inside the statement would
        // change what it does.
        EXPECT_EQ(footer(query("DELETE FROM made RETURNING id")), "194 rows — Nms (only the first 100 are shown)");
    }

    settings().setValue(mcpAllowWrites, false);
    EXPECT_EQ(query(update), writesDisabled);
}

TEST_P(SQLTools, ASelectGetsTheLimitThatTheUserAllows)
{
    settings().setValue(mcpMaxRowLimit, 150);
    // The limit "5" is text and not a number, so the usual 100 applies, while 5000 is cut to the
    // 150 set above. A limit of -3 still gives both rows. A LIMIT in the statement itself wins, so
    // 7 rows come back even when 5 are asked for. The word in credit_limit or in a comment does
    // not count as one, and a comment at the end must not swallow the limit.
    const std::tuple<const char *, Json, QString> cases[] = {
        { "select * from t;", "5", "100 rows — Nms" + truncated },
        { "SELECT * FROM t -- all", 5, "5 rows — Nms" + truncated },
        { "WITH w AS (SELECT * FROM t) SELECT * FROM w", 5000, "150 rows — Nms" + cappedByUser },
        { "SELECT * FROM t WHERE id < 3", -3, "2 rows — Nms" },
        { "SELECT * FROM t LIMIT 7", 50, "7 rows — Nms" },
        { "SELECT * FROM t LIMIT 7", 5, "7 rows — Nms" },
        { "SELECT id AS credit_limit FROM t -- LIMIT", 5, "5 rows — Nms" + truncated },
    };
    for (const auto &[sql, limit, expected] : cases)
        EXPECT_EQ(footer(tool("execute_query", { { "sql", sql }, { "limit", limit } })), expected) << sql;
}

TEST_P(SQLTools, APlanNamesTheTableAndIsMeasuredOnRequest)
{
    for (const auto &[sql, analyze] : { std::pair { "SELECT * FROM t WHERE note = 'a'", false },
                                        { "SELECT * FROM t WHERE note = 'a'", true },
                                        { "SELECT * FROM t ORDER BY note", false } }) {
        const QString plan = tool("explain_query", { { "sql", sql }, { "analyze", analyze } });
        // Each engine names the table in its own way: after "on", after "SCAN" or as a table_name
        // entry. The \b keeps a longer name that starts with t from matching.
        EXPECT_TRUE(plan.contains(QRegularExpression(R"((on |SCAN |"table_name": ")t\b)"))) << plan;
        // Measured times appear only when analyze is set. SQLite is left out of this check.
        if (GetParam() != DatabaseType::sqlite)
            EXPECT_EQ(plan.contains("time"), analyze) << plan;
    }
}

using ToolTexts = BridgeTest;

TEST_F(ToolTexts, ValuesKeepTheirDigits)
{
    openInWindow(SQLTestDatabase(DatabaseType::postgresql));
    // The number has more digits than a double can hold, and its final zero has to stay. Binary
    // data becomes a placeholder, and a | inside a value is not escaped.
    EXPECT_EQ(
        query("SELECT 12345678901234567890.10 AS n, 1::float8 AS é, true AS b, NULL AS z, 'x'::bytea AS d, 'a|b' AS s"),
        "n | é | b | z | d | s\n"
        "---------------------\n"
        "12345678901234567890.10 | 1 | true | NULL | <binary> | a|b\n"
        "1 rows — Nms");
    // Only the seconds are compared, because the hour depends on the time zone of the session.
    EXPECT_TRUE(query("SELECT timestamptz '2024-03-05 14:07:00.123456Z'").contains(":00.123456"));
}

TEST_F(ToolTexts, TheSchemaAndItsSearch)
{
    // The index leader is unique only for rows with id below 9, so team is not marked as unique,
    // while mail is. The names are chosen so that the search for "user" finds something of each
    // kind.
    openInWindow(SQLTestDatabase(DatabaseType::postgresql, R"(
        CREATE TABLE users (id int PRIMARY KEY, mail text UNIQUE, team int);
        CREATE UNIQUE INDEX leader ON users (team) WHERE id < 9;
        CREATE TABLE orders (owner int NOT NULL DEFAULT 1 CONSTRAINT owned REFERENCES users, day date);
        CREATE INDEX by_user ON orders (owner, day);
        CREATE VIEW user_ids AS SELECT id AS user_id FROM users;
        CREATE FUNCTION user_count(least_id integer) RETURNS bigint LANGUAGE sql AS 'SELECT 1';
        CREATE PROCEDURE drop_user(id integer) LANGUAGE sql AS '')"));
    const QString users = "users — 3 columns, 2 indexes\n"
                          "  id: integer [PK] [NOT NULL]\n"
                          "  mail: text [UNIQUE]\n"
                          "  team: integer\n"
                          "  [UNIQUE btree] leader (team WHERE id < 9)\n"
                          "  [UNIQUE btree] users_mail_key (mail)";
    EXPECT_EQ(tool("get_schema"),
              "orders — 2 columns, 1 indexes\n"
              "  owner: integer [NOT NULL] [DEFAULT 1] [FK → users.id]\n"
              "  day: date\n"
              "  [btree] by_user (owner, day)\n\n"
                  + users);
    // A table name is found regardless of upper and lower case.
    EXPECT_EQ(tool("get_schema", { { "table", "USERS" } }), users);

    // The foreign key is found through the table it points to, as neither owned nor owner contains
    // the word. An index has to match by its own name: leader belongs to users and is still not
    // listed.
    EXPECT_EQ(tool("search_schema", { { "query", "USER" } }),
              "## Tables\n  users — table in public — 3 columns\n  user_ids — view in public — 1 columns\n\n"
              "## Columns\n  user_id — user_ids.user_id: integer\n\n"
              "## Indexes\n  by_user — btree on orders(owner, day)\n  users_mail_key — unique btree on users(mail)\n\n"
              "## Foreign Keys\n  owned — orders.owner -> users.id\n\n"
              "## Functions\n  user_count — least_id integer -> bigint\n\n"
              "## Procedures\n  drop_user — IN id integer");
    EXPECT_EQ(tool("search_schema", { { "query", "user" }, { "type", "column" } }),
              "## Columns\n  user_id — user_ids.user_id: integer");
    // Unlike the search word, the type has to be written exactly; "Table" matches no kind.
    EXPECT_EQ(tool("search_schema", { { "query", "user" }, { "type", "Table" } }), "No matches found.");
}

TEST_F(ToolTexts, NameTheSchemaThatIsNotTheDefaultOrSharesAName)
{
    const SQLTestDatabase database(DatabaseType::postgresql, R"(
        CREATE TABLE users (id int PRIMARY KEY);
        CREATE TABLE orders (id int);
        CREATE SCHEMA sales;
        CREATE TABLE sales.orders (id int, owner int CONSTRAINT owned REFERENCES users);
        CREATE TABLE sales.items (id int);
        CREATE FUNCTION sales.order_count() RETURNS bigint LANGUAGE sql AS 'SELECT 1')");
    openInWindow(database);
    // Reduces the reply to the names: blocks are separated by an empty line, and the name ends at
    // the first dash.
    const auto tables = [](const Json &arguments = Json::object()) {
        QStringList names;
        for (const QString &block : tool("get_schema", arguments).split("\n\n"))
            names << block.section(" — ", 0, 0);
        return names.join(' ');
    };
    // users stands alone because it is in the default schema and its name occurs once. items is
    // outside the default schema, and orders exists twice, so both of those carry their schema.
    EXPECT_EQ(tables(), "sales.items public.orders sales.orders users");
    EXPECT_EQ(tables({ { "table", "orders" } }), "public.orders sales.orders");
    EXPECT_EQ(tool("get_schema", { { "table", "Sales.Orders" } }),
              "sales.orders — 2 columns, 0 indexes\n  id: integer\n  owner: integer [FK → users.id]");
    EXPECT_EQ(tool("search_schema", { { "query", "o" }, { "type", "column" } }),
              "## Columns\n  owner — sales.orders.owner: integer");
    EXPECT_EQ(tool("search_schema", { { "query", "order" }, { "type", "function" } }),
              "## Functions\n  sales.order_count —  -> bigint");

    // Runs on the window's own engine, since the setting belongs to a session. With sales as the
    // default, items loses its schema and users gains one, while both orders tables keep theirs.
    wait(connections.activeEngineAs<SQLDatabaseEngine>()->execute("SET search_path = sales"));
    EXPECT_EQ(tables(), "items public.orders sales.orders public.users");
}

TEST(SchemaText, CountsThePrimaryKeysIndexWithoutListingIt)
{
    // The only index belongs to the primary key. It counts as one and marks id as unique, but gets
    // no line of its own.
    const TableInfo table { .name = "t",
                            .columns = { { .name = "id", .dataType = "int", .isPrimaryKey = true } },
                            .indexes = { { "PRIMARY", { "id" }, true, "BTREE" } } };
    EXPECT_EQ(MCPTextFormatter::formatSchema({ table }, QualifyingNames({ { .tables = { table } } })),
              "t — 1 columns, 1 indexes\n  id: int [PK] [UNIQUE]");
}

TEST(PlanText, IsAnIndentedTreeOrWhatTheServerSaid)
{
    const auto text = [](const QString &json) {
        return MCPTextFormatter::formatPlan({ QueryPlanResult::Kind::json, json }, DatabaseType::postgresql);
    };
    // The costs lie on both sides of a limit: 1000 is still FAST, 1000.5 is already OK, and a
    // million is SLOW. An alias is shown only if it differs from the table, so u is and t is not.
    // Missing values are left out, as for Result, except the loops of a measured node, which are
    // given as 1.
    EXPECT_EQ(text(R"([{"Plan": {"Node Type": "Hash Join", "Total Cost": 1000000, "Plan Rows": 5, "Join Type": "Inner",
                   "Hash Cond": "a = b", "Sort Key": ["a", "b"], "Actual Total Time": 12.5, "Actual Rows": 4, "Plans": [
                       {"Node Type": "Seq Scan", "Relation Name": "users", "Alias": "u", "Total Cost": 1000.5, "Filter": "f"},
                       {"Node Type": "Index Scan", "Relation Name": "t", "Alias": "t", "Total Cost": 1000,
                        "Index Name": "i", "Index Cond": "c", "Plans": [{"Node Type": "Result"}]}]}}])"),
              "Hash Join  [cost=1000000.00, rows=5, SLOW]\n"
              "  Join: Inner\n"
              "  Hash Cond: a = b\n"
              "  Sort Key: a, b\n"
              "  Actual: time=12.50ms rows=4 loops=1\n"
              "  -> Seq Scan on users (u)  [cost=1000.50, OK]\n"
              "    Filter: f\n"
              "  -> Index Scan on t  [cost=1000, FAST]\n"
              "    Index: i\n"
              "    Index Cond: c\n"
              "    -> Result");
    // JSON without a plan is passed on unchanged, and an empty text gets a sentence, so the agent
    // never receives an empty reply.
    EXPECT_EQ(text("{}"), "{}");
    EXPECT_EQ(text(""), "No query plan available.");
}
