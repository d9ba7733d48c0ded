#include "platform/Files.h"
#include "platform/Json.h"
#include "support/SQLTestDatabase.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

class MySQLEngineTest : public testing::Test {
protected:
    QueryResult run(const QString &sql) const { return wait(engine.execute(sql)); }
    std::string failureOfRunning(const QString &sql) const
    {
        return failureOf([&] { run(sql); }).toStdString();
    }

    const SQLTestDatabase database { DatabaseType::mysql,
                                     "CREATE TABLE t (id int PRIMARY KEY); INSERT INTO t VALUES (1), (2)" };
    SQLDatabaseEngine &engine = *database.engine;
};

TEST_F(MySQLEngineTest, WordsTheErrorsOfTheServer)
{
    const std::string prefix = "Query failed: MySQL: MySQL error: ";
    EXPECT_THAT(failureOfRunning("SELEC 1"), StartsWith(prefix + "Invalid syntax: You have an error"));
    EXPECT_THAT(failureOfRunning("INSERT INTO t VALUES (1)"), StartsWith(prefix + "Duplicate entry: "));
    EXPECT_THAT(failureOfRunning("SELECT * FROM missing"), StartsWith(prefix + "Server error: Table"));
    EXPECT_THAT(failureOf([this] { wait(engine.executeReadOnly("DELETE FROM t")); }).toStdString(),
                StartsWith(prefix + "Server error: Cannot execute statement in a READ ONLY transaction"));

    database.query("KILL " + run("SELECT connection_id()").value(0, 0).description());
    const std::string lost = prefix + "Connection closed.\nThe connection is lost. Connect again to go on.";
    EXPECT_TRUE(eventually([&] { return failureOfRunning("SELECT 1") == lost; }));
    EXPECT_EQ(failureOfRunning("SELECT 1"), lost);
    EXPECT_EQ(failureOf([this] { wait(engine.fetchSchema()); }).toStdString(), lost);
    wait(engine.connect());
    EXPECT_EQ(failureOfRunning("SELECT 1"), "");
}

TEST_F(MySQLEngineTest, ReportsAResultThatBreaksOff)
{
    EXPECT_THAT(failureOfRunning("SELECT seq, (SELECT id FROM t WHERE seq > 50000) FROM seq_1_to_60000"),
                HasSubstr("more than 1 row"));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);
}

TEST_F(MySQLEngineTest, NamesTypesAsTheProtocolDoes)
{
    run("CREATE TABLE kinds (a tinyint, b mediumint, c decimal, d char(2), e text, f datetime, g bit(12), h point)");
    run("INSERT INTO kinds (g) VALUES (300)");
    const QueryResult result = run("SELECT *, NULL, max(g) FROM kinds");
    QStringList names;
    for (const ColumnInfo &column : result.columns)
        names << column.dataType;
    EXPECT_EQ(names.join(' '), "tinyint mediumint decimal varchar blob datetime bit unknown null bit");
    EXPECT_EQ(result.value(0, 6), DatabaseValue::integer(300));
    EXPECT_EQ(result.value(0, 9), DatabaseValue::integer(300));
}

TEST_F(MySQLEngineTest, GivesOneResultForEachStatementOfAScript)
{
    const auto results = wait(engine.executeStatements("UPDATE t SET id = id + 10; SELECT * FROM t;"));
    ASSERT_EQ(results.size(), 2);
    EXPECT_EQ(results[0].sql, "UPDATE t SET id = id + 10");
    EXPECT_EQ(results[0].result.statementType, StatementType::update);
    EXPECT_EQ(results[0].result.rowCount, 0);
    EXPECT_EQ(results[1].result.value(0, 0), DatabaseValue::integer(11));
    EXPECT_EQ(failureOf([this] { wait(engine.executeStatements("; -- nothing")); }),
              "Query failed: No SQL statement to execute");
}

TEST_F(MySQLEngineTest, CutsNoScriptInsideWhatTheServerTakesForATextOrAComment)
{
    wait(engine.executeStatements(R"(SET sql_mode = 'NO_BACKSLASH_ESCAPES'; SELECT 'C:\' -- it's; DELETE FROM t)"));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);
    const auto results = wait(engine.executeStatements(R"(SELECT '\\'; SELECT 'C:\', 'a;b';)"));
    ASSERT_EQ(results.size(), 2);
    EXPECT_EQ(results[1].result.value(0, 1), DatabaseValue::text("a;b"));
}

TEST_F(MySQLEngineTest, RunsNothingReadOnlyThatWritesAFileInSomeModeOfTheServer)
{
    for (const QString sql :
         { R"(SELECT '\' INTO OUTFILE '/tmp/x' -- ')", R"(SELECT 1 "\" INTO DUMPFILE '/tmp/x' -- ")",
           R"(SELECT 1 ['] INTO OUTFILE "/tmp/x" -- ')" })
        EXPECT_EQ(failureOf([&] { wait(engine.executeReadOnly(sql)); }),
                  "Query failed: This statement cannot be run read-only.");
    EXPECT_EQ(wait(engine.executeReadOnly("SELECT 'outfile'")).rowCount, 1);
}

TEST_F(MySQLEngineTest, APlainPlanUndoesWhatAFunctionWroteWhileItWasMade)
{
    database.query("CREATE FUNCTION wipe() RETURNS int DETERMINISTIC BEGIN DELETE FROM t; RETURN 1; END;"
                   "CREATE TABLE u (id int PRIMARY KEY); INSERT INTO u VALUES (1), (2)");
    const QString sql = "SELECT * FROM u WHERE id = wipe()";
    wait(engine.explain(sql, false));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);

    wait(engine.executeStatements("BEGIN; INSERT INTO t VALUES (3)"));
    wait(engine.explain(sql, false));
    EXPECT_EQ(database.query("SELECT count(*) FROM t"), "2");
    run("COMMIT");
    EXPECT_EQ(database.query("SELECT count(*) FROM t"), "3");
}

TEST_F(MySQLEngineTest, AnswersACallWithItsLastResult)
{
    database.query("CREATE PROCEDURE twice() BEGIN SELECT 1; SELECT 2; DO 3; END;"
                   "CREATE PROCEDURE failing() BEGIN SELECT 1; SELECT * FROM missing; END");
    EXPECT_THAT(failureOfRunning("CALL failing()"), HasSubstr("missing"));
    EXPECT_EQ(run("CALL twice()").value(0, 0), DatabaseValue::integer(2));
    EXPECT_EQ(run("SELECT 3").value(0, 0), DatabaseValue::integer(3));
}

TEST_F(MySQLEngineTest, HandsNoLocalFileToTheServer)
{
    const QString path = TestRun::makeFolder() + "/private";
    writeFileAtomically(path, "3\n");
    EXPECT_NE(failureOfRunning("LOAD DATA LOCAL INFILE '" + path + "' INTO TABLE t"), "");
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);
}

TEST_F(MySQLEngineTest, SaysWhenARollbackCouldNotUndoEverything)
{
    const auto failureOfDeleting = [this] {
        return failureOf([this] {
                   wait(
                       engine.executeTransaction({ { "DELETE FROM t WHERE id = 1" }, { "INSERT INTO t VALUES (2)" } }));
               })
            .toStdString();
    };
    EXPECT_THAT(failureOfDeleting(), testing::EndsWith("for key 'PRIMARY'"));
    run("ALTER TABLE t ENGINE = MyISAM");
    EXPECT_THAT(failureOfDeleting(), HasSubstr("has kept the changes"));
}

TEST_F(MySQLEngineTest, ReadsWithoutBeingConnected)
{
    wait(engine.disconnect());
    const QueryResult result = wait(engine.executeReadOnly("SHOW TABLES"));
    EXPECT_EQ(result.value(0, 0), DatabaseValue::text("t"));
    EXPECT_EQ(result.statementType, StatementType::select);
}

TEST_F(MySQLEngineTest, DescribesTheSchema)
{
    const SQLTestDatabase other(DatabaseType::mysql, "CREATE TABLE t (id int PRIMARY KEY)");
    database.query(QString(R"(
        CREATE TABLE `ö rders` (
            id int PRIMARY KEY, size enum('small', 'it''s', '', 'a\\n\nb'), a int NOT NULL DEFAULT 0, b int, word char(4) DEFAULT 'NULL',
            INDEX by_both (b, a), UNIQUE INDEX a_only (a),
            CONSTRAINT near FOREIGN KEY (a) REFERENCES t (id) ON DELETE CASCADE ON UPDATE NO ACTION,
            CONSTRAINT far FOREIGN KEY (b) REFERENCES %1.t (id) ON DELETE SET NULL ON UPDATE CASCADE);
        CREATE VIEW v AS SELECT id FROM t)")
                       .arg(other.schema()));
    const SchemaInfo schema = wait(engine.fetchSchema());
    ASSERT_EQ(schema.schemas.size(), 1);
    EXPECT_EQ(schema.tables().size(), 2);
    ASSERT_EQ(schema.views().size(), 1);
    EXPECT_EQ(schema.views()[0].columns.size(), 1);

    const TableInfo *orders = schema.find(database.schema(), "ö rders");
    ASSERT_TRUE(orders);
    // What only serves to declare a column is tried by running the DDL.
    QList<ColumnDefinition> columns = orders->columns;
    for (ColumnDefinition &column : columns) {
        column.declaredType = column.valueClause = std::nullopt;
        column.primaryKeyPosition = 0;
    }
    EXPECT_EQ(columns,
              (QList<ColumnDefinition> {
                  { "id", "int", false, {}, true, 1 },
                  { "size", "enum", true, {}, false, 2, QStringList { "small", "it's", "", "a\\n\nb" } },
                  { "a", "int", false, "0", false, 3 },
                  { "b", "int", true, {}, false, 4 },
                  { "word", "char", true, "'NULL'", false, 5 } }));
    EXPECT_EQ(orders->indexes,
              (QList<IndexInfo> { { "a_only", { "a" }, true, "btree", {}, {}, "UNIQUE KEY `a_only` (`a`)" },
                                  { "by_both", { "b", "a" }, false, "btree", {}, {}, "KEY `by_both` (`b`, `a`)" },
                                  { "PRIMARY", { "id" }, true, "btree", {}, {}, "PRIMARY KEY (`id`)" } }));
    EXPECT_EQ(orders->foreignKeys,
              (QList<ForeignKeyInfo> { { "far", "b", other.schema(), "t", "id", "SET NULL", "CASCADE" },
                                       { "near", "a", {}, "t", "id", "CASCADE", "NO ACTION" } }));
}

TEST_F(MySQLEngineTest, ListsRoutinesAndShowsTheirSource)
{
    database.query("CREATE FUNCTION `a``b`(n int) RETURNS varchar(9) RETURN 'function';"
                   "CREATE PROCEDURE `a``b`() SELECT 'procedure'");
    const QString schema = database.schema();
    EXPECT_EQ(wait(engine.fetchFunctions(schema)), (QList<FunctionInfo> { { "a`b", "varchar", "", schema } }));
    EXPECT_EQ(wait(engine.fetchProcedures(schema)), (QList<ProcedureInfo> { { "a`b", "", schema } }));
    EXPECT_TRUE(wait(engine.fetchFunctions("' OR '' = '")).isEmpty());

    using enum RoutineRef::Kind;
    EXPECT_TRUE(wait(engine.fetchRoutineSource({ function, "a`b", schema })).endsWith("RETURN 'function'"));
    EXPECT_TRUE(wait(engine.fetchRoutineSource({ procedure, "a`b", schema })).endsWith("SELECT 'procedure'"));
    EXPECT_THROW(wait(engine.fetchRoutineSource({ function, "missing", schema })), DatabaseError);
}

TEST_F(MySQLEngineTest, ExplainsAndRunsTheStatementOnlyToAnalyzeIt)
{
    const QueryPlanResult plan = wait(engine.explain("DELETE FROM t WHERE id > 1", false));
    EXPECT_EQ(plan.kind, QueryPlanResult::Kind::json);
    EXPECT_TRUE(parseJson(plan.content.toUtf8()).contains("query_block"));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);

    const QueryPlanResult measured = wait(engine.explain("DELETE FROM t WHERE id > 1", true));
    EXPECT_EQ(measured.kind, QueryPlanResult::Kind::text);
    EXPECT_TRUE(measured.content.contains("r_total_time_ms"));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 1);
}

}
