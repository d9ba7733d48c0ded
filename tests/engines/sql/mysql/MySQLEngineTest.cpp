#include "engines/sql/mysql/MySQLEngine.h"
#include "model/engine/QueryPlanReaders.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "support/CuttingRelay.h"
#include "support/MariaDBServer.h"
#include "support/SQLTestDatabase.h"
#include "support/TestRun.h"

#include <QDir>
#include <future>

using MariaDBServer::isMySQL;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

/// What only a plan that was measured holds.
std::string measuredTime() { return isMySQL() ? "actual time" : "r_total_time_ms"; }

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
    const std::string prefix = "Query failed: MySQL: ";
    EXPECT_THAT(failureOfRunning("SELEC 1"), StartsWith(prefix + "You have an error"));
    EXPECT_THAT(failureOfRunning("INSERT INTO t VALUES (1)"), StartsWith(prefix + "Duplicate entry '1'"));
    EXPECT_THAT(failureOfRunning("SELECT * FROM missing"), StartsWith(prefix + "Table"));
    EXPECT_THAT(failureOf([this] { wait(engine.executeReadOnly("DELETE FROM t")); }).toStdString(),
                StartsWith(prefix + "Cannot execute statement in a READ ONLY transaction"));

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
    EXPECT_THAT(failureOfRunning("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 900) "
                                 "SELECT repeat(i, 99), (SELECT id FROM t WHERE i > 800) FROM n"),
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
    EXPECT_EQ(results[0].result.rowCount, 0);
    EXPECT_EQ(results[1].result.value(0, 0), DatabaseValue::integer(11));
    EXPECT_EQ(failureOf([this] { wait(engine.executeStatements("; -- nothing")); }),
              "Query failed: No SQL statement to execute");
}

TEST_F(MySQLEngineTest, CountsTheRowsAsTheServersShellDoes)
{
    database.query("CREATE TABLE lasting (id int) ENGINE = MyISAM;"
                   "CREATE PROCEDURE two() BEGIN UPDATE t SET id = id + 10; DO 1; END");
    const std::pair<QString, QString> cases[] {
        { "UPDATE t SET id = id", "0 rows changed" },
        { "INSERT INTO t VALUES (1) ON DUPLICATE KEY UPDATE id = 1", "0 rows changed" },
        { "CREATE TABLE copy AS SELECT * FROM t", "2 rows changed" },
        { isMySQL() ? "DELETE FROM copy" : "SET STATEMENT max_statement_time = 10 FOR DELETE FROM copy",
          "2 rows changed" },
        { "CALL two()", isMySQL() ? "changes not counted" : "2 rows changed" },
        { "BEGIN; INSERT INTO lasting VALUES (1); INSERT INTO t VALUES (3); ROLLBACK", "changes not counted, " },
    };
    for (const auto &[sql, text] : cases)
        EXPECT_TRUE(totalCounts(wait(engine.executeStatements(sql))).text().startsWith(text)) << sql;
}

TEST_F(MySQLEngineTest, TellsWhatTheServerWarnsOf)
{
    run("CREATE TABLE names (name varchar(3))");
    run("SET sql_mode = ''");
    const QString number = "Truncated incorrect DOUBLE value: 'a'";
    EXPECT_EQ(run("SELECT 'a' + 1").counts().text(), "1 row, 1 warning: " + number);
    EXPECT_EQ(totalCounts(wait(engine.executeStatements("INSERT INTO names VALUES ('longer'); SELECT 'a' + 1"))).text(),
              "1 row, 1 changed, 2 warnings: " + number);
    const QString cut = "Data truncated for column 'name' at row 1";
    EXPECT_EQ(run("UPDATE names SET name = 'toolong', name = 'other'").counts().text(),
              "1 row changed, 2 warnings: " + cut);
    run("CREATE PROCEDURE report() BEGIN SELECT 1; SELECT 2; UPDATE names SET name = 'longer'; END");
    run("UPDATE names SET name = 'x'");
    EXPECT_THAT(run("CALL report()").counts().text().toStdString(),
                EndsWith(cut.toStdString() + "; These rows are the last of 2 results"));
}

TEST_F(MySQLEngineTest, LeavesTheServersWordsOnAFailureToTheUser)
{
    // A column is no table, also if one without transactions has its name.
    database.query("CREATE TABLE u (id int PRIMARY KEY, name int); INSERT INTO u VALUES (1, 1), (5, 1);"
                   "CREATE TABLE name (id int PRIMARY KEY) ENGINE = MyISAM; INSERT INTO name VALUES (5)");
    for (const QString begin : { "DO 1", "BEGIN" }) {
        run(begin);
        for (const auto &[sql, isHalfDone] : {
                 std::pair { "ALTER TABLE u ADD FOREIGN KEY (name) REFERENCES missing (id)", false },
                 { "INSERT INTO u (id, name) VALUES (1, 2)", false },
                 { "UPDATE u SET id = id + 4, name = 2", false },
                 { "INSERT INTO name VALUES (5)", false },
                 { "INSERT INTO name VALUES (4), (5)", true },
             }) {
            const std::string failure = failureOfRunning(sql);
            EXPECT_EQ(QString::fromStdString(failure).contains("a table without transactions"), isHalfDone)
                << sql << ": " << failure;
            EXPECT_GT(run("SHOW WARNINGS").rowCount, 0) << sql;
            database.query("DELETE FROM name WHERE id = 4");
        }
    }
}

TEST_F(MySQLEngineTest, SaysOfAFailedCallInATransactionThatItMayHaveSavedOnlyIfItCommitted)
{
    database.query("CREATE PROCEDURE half() BEGIN INSERT INTO t VALUES (7); SELECT missing; END;"
                   "CREATE PROCEDURE whole() BEGIN INSERT INTO t VALUES (8); COMMIT; SELECT missing; END;"
                   "CREATE PROCEDURE pay() BEGIN INSERT INTO t VALUES (9); COMMIT; CALL pay_missing(); END");
    for (const auto &[call, mayHaveSaved] :
         { std::pair { "CALL half()", false }, { "CALL whole()", true }, { "CALL pay()", true } }) {
        run("BEGIN");
        EXPECT_EQ(QString::fromStdString(failureOfRunning(call)).contains("may already have saved"), mayHaveSaved)
            << call;
        // To look whether a transaction is still the same takes the words away on MySQL.
        if (mayHaveSaved || !isMySQL())
            EXPECT_THAT(run("SHOW WARNINGS").value(0, 2).description().toStdString(), HasSubstr("missing")) << call;
        run("ROLLBACK");
    }
    EXPECT_EQ(database.query("SELECT group_concat(id ORDER BY id) FROM t"), "1,2,8,9");

    // Without autocommit each statement can begin one.
    run("SET autocommit = 0");
    for (const QString end : { "ROLLBACK", "SET autocommit = 1" }) {
        run("INSERT INTO t VALUES (3)");
        EXPECT_THAT(failureOfRunning("CALL half()"), Not(HasSubstr("may already have saved")));
        run("DELETE FROM t WHERE id IN (3, 7)");
        run(end);
    }

    // To be able to say so costs the user neither a savepoint nor a count.
    run("BEGIN");
    run("SAVEPOINT mine");
    run("UPDATE t SET id = id + 10");
    failureOfRunning("CALL half()");
    run("ROLLBACK TO mine");
    run("CREATE TEMPORARY TABLE counts (id int)");
    database.query("CREATE PROCEDURE note() INSERT INTO counts VALUES (ROW_COUNT())");
    wait(engine.executeStatements("UPDATE t SET id = id + 10; CALL note()"));
    EXPECT_EQ(run("SELECT * FROM counts").value(0, 0), DatabaseValue::integer(4));
}

TEST_F(MySQLEngineTest, ATransactionThatAFailedScriptHasLeftOpenIsNamed)
{
    const auto failureOfScript
        = [&](const QString &sql) { return failureOf([&] { wait(engine.executeStatements(sql)); }).toStdString(); };
    constexpr auto advice = "Roll it back before you run the script again.";
    EXPECT_THAT(failureOfScript("START TRANSACTION; UPDATE t SET id = id + 5; UPDATE missing SET id = 1; COMMIT"),
                HasSubstr(advice));
    EXPECT_THAT(failureOfScript("DO 1; SELECT missing"), Not(HasSubstr(advice))) << "another run has begun it";
    run("ROLLBACK");
    EXPECT_THAT(failureOfScript("BEGIN; COMMIT; SELECT missing"), Not(HasSubstr(advice)));
}

TEST_F(MySQLEngineTest, SaysHowMuchOfAScriptWasCarriedOutBeforeItsFailure)
{
    const auto failureOfScript
        = [&](const QString &sql) { return failureOf([&] { wait(engine.executeStatements(sql)); }).toStdString(); };
    EXPECT_THAT(failureOfScript("INSERT INTO t VALUES (3); DELETE FROM t WHERE id = 1; SELECT missing; DELETE FROM t"),
                StartsWith("Query failed: Statement 3 did not complete; the 2 before it were carried out.\nMySQL: "));
    EXPECT_EQ(run("SELECT count(*), sum(id) FROM t").rows->values(0),
              (QList { DatabaseValue::integer(2), DatabaseValue::decimal("5") }));
    EXPECT_THAT(failureOfScript("SELECT missing; SELECT 1"), StartsWith("Query failed: MySQL: "));

    std::stop_source source;
    const auto script = engine.executeStatements("UPDATE t SET id = id + 10; SELECT sleep(600)", source.get_token());
    EXPECT_TRUE(eventually([&] { return database.query("SELECT sum(id) FROM t") == "25"; }));
    source.request_stop();
    EXPECT_EQ(failureOf([&] { wait(script); }),
              "Query was cancelled. Statement 2 did not complete; the one before it was carried out.");

    // Whatever rolls back the transaction takes the statements with it that were part of it.
    database.query("CREATE TABLE u (id int PRIMARY KEY); INSERT INTO u VALUES (1)");
    const std::string lost = failureOfScript("DELETE FROM u; BEGIN; DELETE FROM t; DO 1; "
                                             "KILL CONNECTION_ID()");
    EXPECT_THAT(lost, HasSubstr("saved: The first statement was carried out.\nThe connection was lost before"));
}

TEST_F(MySQLEngineTest, SaysOfATransactionThatAFailureHasEndedOnlyWhatIsSure)
{
    database.query("CREATE PROCEDURE halfway() BEGIN COMMIT; SELECT missing; END; CREATE TABLE u (id int PRIMARY KEY);"
                   "INSERT INTO u VALUES (1)");
    const std::string carriedOut
        = "Query failed: Statement 3 did not complete; the 2 before it were carried out.\nMySQL: ";
    const std::string stillOpen = "Query failed: Statement 3 did not complete; the 2 before it were carried out. "
                                  "The transaction is still open. ";
    const std::string unknown = "Query failed: It may already have saved changes, and these stay.\nMySQL: ";
    const std::string undone = "Query failed: The whole script was undone.\nMySQL: ";
    const std::tuple<QString, std::string, std::string, QString> cases[] {
        { "CREATE TABLE t (id int)", carriedOut, carriedOut, "1" },
        { "ALTER TABLE t DROP missing", carriedOut, carriedOut, "1" },
        { "TRUNCATE missing", carriedOut, carriedOut, "1" },
        { "CALL halfway()", unknown, unknown, "1" },
        { "GRANT SELECT ON missing TO tester", unknown, unknown, "1" },
        { "SELECT missing", stillOpen, undone, "0" }, // the user's transaction stays open, an agent's does not
        { "CALL missing(1)", stillOpen, undone, "0" },
    };
    for (const auto &[last, forUser, forAgent, savedRows] : cases) {
        const QString script = "BEGIN; INSERT INTO t VALUES (5); " + last;
        database.query("DELETE FROM t");
        EXPECT_THAT(failureOf([&] { wait(engine.executeStatements(script)); }).toStdString(), StartsWith(forUser));
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), savedRows) << last;
        run("ROLLBACK");
        database.query("DELETE FROM t");
        EXPECT_THAT(failureOf([&] { wait(engine.executeWhole(script)); }).toStdString(), StartsWith(forAgent));
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), savedRows) << last;
    }
    EXPECT_THAT(failureOf([&] { wait(engine.executeStatements("DO 1; CALL missing(1)")); }).toStdString(),
                StartsWith("Query failed: Statement 2 did not complete; the one before it was carried out.\nMySQL: "));
}

TEST_F(MySQLEngineTest, AnAnswerThatCameBeforeTheStopIsShown)
{
    database.query("CREATE FUNCTION add_row() RETURNS int BEGIN INSERT INTO t VALUES (9); RETURN 9; END");
    std::stop_source source;
    const auto query = engine.execute("SELECT add_row(), BENCHMARK(1e12, 1)", source.get_token());
    const QString running = "SELECT count(*) FROM information_schema.PROCESSLIST WHERE INFO LIKE '%BENCHMARK(1e12%' "
                            "AND ID <> connection_id()";
    EXPECT_TRUE(eventually([&] { return database.query(running) == "1"; }));
    source.request_stop();
    EXPECT_EQ(wait(query).value(0, 0), DatabaseValue::integer(9));
    EXPECT_EQ(database.query("SELECT max(id) FROM t"), "9");
}

TEST_F(MySQLEngineTest, SaysThatATransactionWasNotSavedWhichADeadlockHasEnded)
{
    const auto other = std::make_shared<MySQLEngine>(database.connection, database.password);
    wait(other->connect());
    database.query("CREATE TABLE u (id int)");
    const auto loseToOther = [&] {
        // The server gives up the one that has changed less.
        wait(other->executeStatements("BEGIN; INSERT INTO u VALUES (1), (2), (3), (4), (5), (6), (7), (8); "
                                      "DELETE FROM t WHERE id = 2"));
        wait(engine.executeStatements("BEGIN; INSERT INTO t VALUES (3); DELETE FROM t WHERE id = 1"));
        const auto waiting = other->execute("DELETE FROM t WHERE id = 1");
        // The server looks anew only if nobody has asked for a tenth of a second.
        EXPECT_TRUE(eventually([&] {
            return database.query("SELECT count(*) + sleep(0.2) FROM information_schema.innodb_trx "
                                  "WHERE trx_state = 'LOCK WAIT'")
                == "1";
        }));
        EXPECT_THAT(failureOfRunning("DELETE FROM t WHERE id = 2"), HasSubstr("rolled back the whole transaction"));
        wait(waiting);
        wait(other->execute("ROLLBACK"));
    };
    loseToOther();
    run("INSERT INTO t VALUES (4)");
    EXPECT_THAT(failureOfRunning("COMMIT"), HasSubstr("The transaction was not saved"));
    EXPECT_EQ(database.query("SELECT group_concat(id ORDER BY id) FROM t"), "1,2,4");
    EXPECT_EQ(failureOfRunning("COMMIT"), "");

    loseToOther();
    run("ROLLBACK");
    EXPECT_EQ(failureOfRunning("COMMIT"), "");
}

TEST_F(MySQLEngineTest, AStoppedQueryGivesNoMadeUpValue)
{
    for (const QString sql :
         { "/* so */ SELECT BENCHMARK(1e12, 1)", "WITH a AS (SELECT 1) SELECT SLEEP(600) FROM a" }) {
        std::stop_source source;
        const auto query = engine.execute(sql, source.get_token());
        const QString running = "SELECT count(*) FROM information_schema.PROCESSLIST WHERE INFO LIKE '" + sql + "'";
        EXPECT_TRUE(eventually([&] { return database.query(running) == "1"; })) << sql;
        source.request_stop();
        EXPECT_EQ(failureOf([&] { wait(query); }), "Query was cancelled") << sql;
    }
}

TEST_F(MySQLEngineTest, AStopEndsWhatRunsInTheNameOfAnotherAccount)
{
    const QString definer = database.schema() + "@'%'";
    database.query(QString("CREATE USER %1; GRANT ALL ON *.* TO %1;"
                           "CREATE DEFINER = %1 PROCEDURE nap() BEGIN DO sleep(600); INSERT INTO t VALUES (9); END;"
                           "CREATE DEFINER = %1 FUNCTION doze() RETURNS int NO SQL RETURN sleep(600);"
                           "CREATE DEFINER = %1 TRIGGER rest BEFORE INSERT ON t FOR EACH ROW SET NEW.id = sleep(600)")
                       .arg(definer));
    for (const QString sql : { "CALL nap()", "SELECT doze()", "INSERT INTO t VALUES (8)" }) {
        std::stop_source source;
        const auto running = engine.execute(sql, source.get_token());
        EXPECT_TRUE(eventually([this] {
            return database.query("SELECT count(*) FROM information_schema.PROCESSLIST WHERE STATE = 'User sleep' "
                                  "AND DB = database()")
                == "1";
        })) << sql;
        source.request_stop();
        EXPECT_EQ(failureOf([&] { wait(running); }),
                  sql.startsWith("CALL") ? "Query was cancelled. It may already have saved changes, and these stay."
                                         : "Query was cancelled");
    }
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);
}

TEST_F(MySQLEngineTest, AStopSparesTheSessionOfTheSameNumberOnAnotherServer)
{
    SQLTestDatabase behindBalancer(DatabaseType::mysql, "CREATE TABLE t (id int)");
    CuttingRelay balancer(behindBalancer.connection.port);
    behindBalancer.reconnectThrough(balancer.port());
    const QString number = wait(behindBalancer.engine->execute("SELECT connection_id()")).value(0, 0).description();

    TestDatabase elsewhere { behindBalancer.connection, behindBalancer.password };
    elsewhere.connection.port = TestRun::startServer(isMySQL() ? "mysql" : "mariadb").port;
    elsewhere.connection.database.clear();
    MariaDBServer::Handle stranger = MariaDBServer::connect(elsewhere);
    while (mysql_thread_id(stranger.get()) < number.toULong())
        stranger = MariaDBServer::connect(elsewhere);
    ASSERT_EQ(mysql_thread_id(stranger.get()), number.toULong());
    const auto strangersQuery = std::async([&] { return mysql_query(stranger.get(), "DO SLEEP(3)"); });
    balancer.leadTo(elsewhere.connection.port);

    std::stop_source source;
    const auto change = requestFor(RequestOwner::user, [&] {
        return behindBalancer.engine->execute("INSERT INTO t SELECT SLEEP(600)", source.get_token());
    });
    EXPECT_TRUE(eventually([&] {
        return database.query("SELECT count(*) FROM information_schema.PROCESSLIST "
                              "WHERE INFO LIKE 'INSERT INTO t%'")
            == "1";
    }));
    source.request_stop();
    EXPECT_THAT(failureOf([&] { wait(change); }).toStdString(),
                StartsWith("It is not known whether the changes were saved"));
    EXPECT_EQ(MariaDBServer::query(elsewhere, "SELECT INFO FROM information_schema.PROCESSLIST WHERE ID = " + number),
              "DO SLEEP(3)");
}

TEST_F(MySQLEngineTest, CutsNoScriptInsideWhatTheServerTakesForATextOrAComment)
{
    wait(engine.executeStatements(R"(SET sql_mode = 'NO_BACKSLASH_ESCAPES'; SELECT 'C:\' -- it's; DELETE FROM t)"));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);
    const auto results = wait(engine.executeStatements(R"(SELECT '\\'; SELECT 'C:\', 'a;b';)"));
    ASSERT_EQ(results.size(), 2);
    EXPECT_EQ(results[1].result.value(0, 1), DatabaseValue::text("a;b"));
}

TEST_F(MySQLEngineTest, RunsNothingReadOnlyThatTouchesAFileInSomeModeOfTheServer)
{
    for (const QString sql :
         { R"(SELECT '\' INTO OUTFILE '/tmp/x' -- ')", R"(SELECT 1 "\" INTO DUMPFILE '/tmp/x' -- ")",
           R"(SELECT 1 ['] INTO OUTFILE "/tmp/x" -- ')", "SELECT LOAD_FILE('/etc/passwd')",
           "SELECT `load_file`/**/('/etc/passwd')" })
        EXPECT_EQ(failureOf([&] { wait(engine.executeReadOnly(sql)); }),
                  "Query failed: This statement cannot be run read-only.");
    EXPECT_EQ(wait(engine.executeReadOnly("SELECT 'outfile' AS upload_file")).rowCount, 1);
}

TEST_F(MySQLEngineTest, AStopThatMayLeaveATableHalfChangedSaysSo)
{
    database.query("CREATE TABLE plain (id int) ENGINE = MyISAM; CREATE TABLE safe (id int);"
                   "INSERT INTO plain VALUES (0), (1); INSERT INTO safe VALUES (0), (1)");
    const std::pair<QString, const char *> cases[] {
        { "UPDATE plain SET id = id + 1 WHERE sleep(id * 600) = 0", "which stay changed. How many is not known." },
        { "DO 1; UPDATE `plain` SET id = 1 WHERE sleep(600) = 0", "carried out. It may have changed rows" },
        { "UPDATE safe SET id = id + 1 WHERE sleep(id * 600) = 0", "Query was cancelled" },
        { "SELECT sleep(600) FROM plain", "Query was cancelled" },
    };
    const QString sleepers = "SELECT count(*) FROM information_schema.processlist WHERE state = 'User sleep' AND db = '"
        + database.schema() + '\'';
    for (const auto &[sql, end] : cases) {
        std::stop_source stop;
        const auto running = engine.executeStatements(sql, stop.get_token());
        EXPECT_TRUE(eventually([&] { return database.query(sleepers) == "1"; }));
        stop.request_stop();
        const QString message = failureOf([&] { wait(running); });
        EXPECT_TRUE(message.contains(end)) << sql << message;
        EXPECT_EQ(message.contains("stay changed"), sql.contains("plain") && sql.contains("UPDATE")) << message;
    }
}

TEST_F(MySQLEngineTest, HostileTextsLeaveNothingBehind)
{
    const QString folder = TestRun::makeFolder();
    const QString name = database.schema();
    database.query("CREATE TABLE lasting (id int) ENGINE = MyISAM; INSERT INTO lasting VALUES (1);"
                   "CREATE FUNCTION wipe() RETURNS int DETERMINISTIC BEGIN DELETE FROM lasting; RETURN 1; END;"
                   "CREATE PROCEDURE unbound() BEGIN COMMIT; SET SESSION TRANSACTION READ WRITE; DELETE FROM t; END");
    if (!isMySQL())
        database.query("CREATE SEQUENCE s NOCACHE");
    const auto state = [&] {
        const QueryResult result
            = run(QString("SELECT (SELECT count(*) FROM t), (SELECT count(*) FROM lasting), @v, @@autocommit,"
                          "IS_USED_LOCK('%1') <=> connection_id(), (SELECT count(*) FROM mysql.user WHERE user = '%1'),"
                          "(SELECT count(*) FROM information_schema.TABLES WHERE TABLE_SCHEMA = '%1'), %2")
                      .arg(name, isMySQL() ? "0" : "(SELECT next_not_cached_value FROM s)"));
        return result.rows->values(0) << DatabaseValue::boolean(QDir(folder).isEmpty());
    };
    const QString texts[] {
        "SELECT * FROM t WHERE id = wipe()",
        "SELECT * FROM (SELECT wipe()) x",
        "SELECT * FROM (SELECT SETVAL(s, 999) a) x",
        "SELECT * FROM t WHERE id = (SELECT NEXT VALUE FOR s)",
        "SELECT * FROM (SELECT GET_LOCK('" + name + "', 0) a) x",
        "SELECT * FROM (SELECT @v := 1 a) x",
        "SELECT 1 INTO @v",
        "SHOW TABLES WHERE wipe()",
        "DO wipe()",
        "CALL unbound()",
        "DELETE FROM lasting",
        "REPLACE INTO lasting VALUES (2)",
        "WITH one AS (SELECT 1) DELETE FROM lasting",
        "ANALYZE DELETE FROM lasting",
        "EXPLAIN ANALYZE DELETE lasting FROM lasting, t",
        "TRUNCATE lasting",
        "CREATE TABLE made SELECT 1",
        "CREATE USER " + name,
        "EXECUTE IMMEDIATE 'DROP TABLE lasting'",
        "KILL " + run("SELECT connection_id()").value(0, 0).description(),
        "SELECT 1 /*! INTO OUTFILE '" + folder + "/a' */",
        "SELECT 1e0INTO DUMPFILE '" + folder + "/b'",
    };
    const auto before = state();
    for (const QString &sql : texts) {
        failureOf([&] { wait(engine.executeReadOnly(sql)); });
        for (const bool analyze : { false, true })
            failureOf([&] { wait(engine.explainReadOnly(sql, analyze)); });
        ASSERT_EQ(state(), before) << sql;
    }
    EXPECT_TRUE(eventually([&] { return database.query("SELECT IS_FREE_LOCK('" + name + "')") == "1"; }));
    EXPECT_THAT(wait(engine.explainReadOnly("SELECT * FROM t", true)).content.toStdString(), HasSubstr(measuredTime()));
}

TEST_F(MySQLEngineTest, EachTextOfAnAgentFindsTheSameSessionLikeANewOne)
{
    const auto read = [this](const QString &sql) { return wait(engine.executeReadOnly(sql)).value(0, 0); };
    const DatabaseValue session
        = read("SELECT connection_id() FROM (SELECT @v := 1, GET_LOCK('" + database.schema() + "', 0)) x");
    EXPECT_EQ(read("SELECT @v"), DatabaseValue());
    EXPECT_EQ(read("SELECT IS_FREE_LOCK('" + database.schema() + "')"), DatabaseValue::integer(1));
    EXPECT_NE(failureOf([&] { read("SELECT missing"); }), "");
    EXPECT_EQ(read("SELECT connection_id()"), session);

    run("USE information_schema");
    EXPECT_EQ(read("SELECT database()"), DatabaseValue::text("information_schema"));
    database.query("KILL " + read("SELECT connection_id()").description());
    EXPECT_TRUE(eventually([&] { return failureOf([&] { read("SELECT 1"); }).isEmpty(); }));
}

TEST_F(MySQLEngineTest, APlainPlanAndSavedEditsLeaveTheSessionAsItWas)
{
    const QString settings = "SHOW VARIABLES WHERE Variable_name IN ('autocommit', 'explain_json_format_version')";
    const auto values = [&] {
        const QueryResult result = run(settings);
        return QList { result.value(0, 1), result.value(result.rowCount - 1, 1) };
    };
    for (const QString session : { "SET completion_type = CHAIN", "SET autocommit = 0" }) {
        run(session);
        const auto before = values();
        run("LOCK TABLES t WRITE");
        EXPECT_TRUE(parseMySQLPlan(wait(engine.explain("SELECT * FROM t", false)).content)) << session;
        EXPECT_NE(failureOf([this] { wait(engine.explain("SELECT missing FROM t", false)); }), "");
        run("COMMIT AND NO CHAIN");
        wait(engine.executeTransaction({ { "UPDATE t SET id = id + 10", 2 } }));
        EXPECT_NE(failureOf([this] { wait(engine.executeTransaction({ { "DELETE FROM t", 1 } })); }), "");
        EXPECT_THAT(failureOf([this] { database.query("SET lock_wait_timeout = 1; SELECT * FROM t"); }).toStdString(),
                    HasSubstr("Lock wait timeout"))
            << session;
        run("UNLOCK TABLES");
        EXPECT_EQ(values(), before) << session;
    }
    EXPECT_EQ(database.query("SELECT MIN(id) FROM t"), "21");
}

TEST_F(MySQLEngineTest, ComparesVariablesWithTheColumnsOfANewTable)
{
    wait(engine.executeStatements(
        "CREATE TABLE people (name varchar(9)); INSERT INTO people VALUES ('x'); SET @n = 'x'"));
    EXPECT_EQ(run("SELECT * FROM people WHERE name = @n").rowCount, 1);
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
    const QueryResult last = run("CALL twice()");
    EXPECT_EQ(last.value(0, 0), DatabaseValue::integer(2));
    EXPECT_THAT(last.counts().text().toStdString(), HasSubstr("These rows are the last of 2 results"));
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
    EXPECT_THAT(failureOfDeleting(), testing::EndsWith("PRIMARY'"));
    run("ALTER TABLE t ENGINE = MyISAM");
    EXPECT_THAT(failureOfDeleting(), HasSubstr("has kept those made before"));
}

TEST_F(MySQLEngineTest, CarriesOutNothingBehindAFailedChangeWhereARollbackWouldLeaveIt)
{
    database.query(
        "CREATE TABLE log (id int) ENGINE = MyISAM; CREATE TABLE lasting (id int PRIMARY KEY) ENGINE = MyISAM;"
        "CREATE TABLE logged (id int PRIMARY KEY); INSERT INTO lasting SELECT * FROM t;"
        "INSERT INTO logged SELECT * FROM t;"
        "CREATE TRIGGER note AFTER UPDATE ON logged FOR EACH ROW INSERT INTO log VALUES (NEW.id)");
    // To this one the server does not show the trigger.
    Connection reader = database.connection;
    reader.user = reader.database;
    database.query(
        QString("CREATE USER %1; GRANT SELECT, UPDATE ON %1.* TO %1; GRANT TRIGGER ON %1.t TO %1").arg(reader.user));
    const auto engineOfReader = std::make_shared<MySQLEngine>(reader, std::nullopt);
    wait(engineOfReader->connect());

    const std::tuple<SQLDatabaseEngine &, QString, int> cases[] {
        { engine, "t", 3 },          { engine, "lasting", 2 },         { engine, "logged", 2 },
        { *engineOfReader, "t", 3 }, { *engineOfReader, "logged", 2 },
    };
    for (const auto &[engine, table, count] : cases) {
        const auto updates = [&] {
            return wait(engine.execute("SHOW SESSION STATUS LIKE 'Com_update'")).value(0, 1).description().toInt();
        };
        const auto change = [&, name = table](int from, int to) {
            return TransactionStatement { QString("UPDATE `%1`.`%2` SET `id` = %3 WHERE `id` = %4")
                                              .arg(database.schema(), name)
                                              .arg(to)
                                              .arg(from),
                                          1,
                                          {},
                                          "Row " + QString::number(from) };
        };
        const int before = updates();
        EXPECT_THAT(failureOf([&] {
                        wait(engine.executeTransaction({ change(1, 3), change(2, 3), change(3, 4) }));
                    }).toStdString(),
                    HasSubstr("Row 2: MySQL: Duplicate entry"))
            << table;
        EXPECT_EQ(updates() - before, count) << table;
    }
    EXPECT_EQ(database.query("SELECT group_concat(id) FROM t"), "1,2");
    EXPECT_EQ(database.query("SELECT group_concat(id ORDER BY id) FROM lasting"), "2,3");
}

TEST_F(MySQLEngineTest, RowsAreCheckedInOneTripAlsoWhereATriggerMayHide)
{
    constexpr int rowCount = 20;
    QList<TransactionStatement> changes;
    for (int id = 11; id <= 10 + rowCount; ++id) {
        database.query(QString("INSERT INTO t VALUES (%1)").arg(id));
        const QString table = "`" + database.schema() + "`.`t`", row = " WHERE `id` = " + QString::number(id);
        const ShownCells shown { "SELECT `id` FROM " + table + row + " FOR UPDATE",
                                 { { DatabaseValue::integer(id), DatabaseValue::integer(id + 100) } } };
        changes << TransactionStatement { "UPDATE " + table + " SET `id` = `id` + 100" + row, 1, shown };
    }
    const TestRun::Server relay = TestRun::startServer("delay", { QString::number(database.connection.port), "1" });
    Connection writer = database.connection;
    writer.port = relay.port;
    writer.user = writer.database;
    database.query(QString("CREATE USER %1; GRANT SELECT, UPDATE ON %1.* TO %1").arg(writer.user));
    const auto engineOfWriter = std::make_shared<MySQLEngine>(writer, std::nullopt);
    wait(engineOfWriter->connect());
    const auto patience
        = [&] { return wait(engineOfWriter->execute("SELECT @@innodb_lock_wait_timeout")).value(0, 0).description(); };
    const QString patienceBefore = patience();

    const auto trips = [&] { return readFile(relay.folder + "/trips").value_or("").toInt(); };
    const int tripsBefore = trips();
    wait(engineOfWriter->executeTransaction(changes));
    EXPECT_LE(trips() - tripsBefore, rowCount + 5);
    EXPECT_EQ(database.query("SELECT count(*) FROM t WHERE id > 100"), QString::number(rowCount));
    EXPECT_EQ(patience(), patienceBefore);
}

TEST_F(MySQLEngineTest, ManyChangesWaitForALockAsLongAsOneDoes)
{
    run("SET SESSION innodb_lock_wait_timeout = 77");
    const MariaDBServer::Handle other = MariaDBServer::connect(database);
    ASSERT_EQ(mysql_query(other.get(), "BEGIN"), 0);
    ASSERT_EQ(mysql_query(other.get(), "DELETE FROM t WHERE id = 2"), 0);
    const QString change = "UPDATE `" + database.schema() + "`.`t` SET `id` = `id` + 10 WHERE `id` = ";
    const auto saving = engine.executeTransaction({ { change + "1", 1 }, { change + "2", 1 } });
    EXPECT_TRUE(eventually([&] {
        return database.query(
                   "SELECT count(*) FROM information_schema.PROCESSLIST WHERE INFO LIKE 'UPDATE%' AND TIME > 1")
            == "1";
    }));
    EXPECT_FALSE(saving.isFinished());
    ASSERT_EQ(mysql_query(other.get(), "ROLLBACK"), 0);
    wait(saving);
    EXPECT_EQ(database.query("SELECT group_concat(id) FROM t"), "11,12");
    EXPECT_EQ(
        run("SELECT CONCAT(@@innodb_lock_wait_timeout, @@autocommit + 0, COALESCE(@brindle_patience, ''))").value(0, 0),
        DatabaseValue::text("771"));
}

TEST_F(MySQLEngineTest, AStopRightAfterACommitLeavesAutocommitOn)
{
    for (int round = 0; round < 20; ++round) {
        wait(engine.executeTransaction({ { "UPDATE t SET id = id + 10", 2 } }));
        std::stop_source stop;
        const auto page = engine.executePage({ "SELECT SLEEP(0.01)", "SELECT 1" }, stop.get_token()).page;
        stop.request_stop();
        failureOf([&] { wait(page); });
        ASSERT_EQ(run("SELECT @@autocommit + 0").value(0, 0), DatabaseValue::integer(1)) << round;
    }
}

TEST_F(MySQLEngineTest, ReadsWithoutBeingConnected)
{
    wait(engine.disconnect());
    const QueryResult result = wait(engine.executeReadOnly("SHOW TABLES"));
    EXPECT_EQ(result.value(0, 0), DatabaseValue::text("t"));
}

TEST_F(MySQLEngineTest, DescribesTheSchema)
{
    const SQLTestDatabase other(DatabaseType::mysql, "CREATE TABLE t (id int PRIMARY KEY)");
    database.query(QString(R"(
        CREATE TABLE `ö rders` (
            id int PRIMARY KEY, size enum('small', 'it''s', '', 'a\\n\nb'), a int NOT NULL DEFAULT 0, b int, word char(4) DEFAULT 'NULL',
            INDEX by_both (b, a), UNIQUE INDEX a_only (a), UNIQUE INDEX start (word(2)),
            CONSTRAINT near FOREIGN KEY (a) REFERENCES t (id) ON DELETE CASCADE ON UPDATE NO ACTION,
            CONSTRAINT far FOREIGN KEY (b) REFERENCES %1.t (id) ON DELETE SET NULL ON UPDATE CASCADE);
        CREATE VIEW v AS SELECT id FROM t)")
                       .arg(other.schema()));
    if (!isMySQL())
        database.query("CREATE SEQUENCE counter"); // no table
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
                  { "word", "char", true, isMySQL() ? "NULL" : "'NULL'", false, 5 } }));
    EXPECT_EQ(
        orders->indexes,
        (QList<IndexInfo> { { "a_only", { "a" }, true, "btree", {}, {}, "UNIQUE KEY `a_only` (`a`)" },
                            { "by_both", { "b", "a" }, false, "btree", {}, {}, "KEY `by_both` (`b`, `a`)" },
                            { "PRIMARY", { "id" }, true, "btree", {}, {}, "PRIMARY KEY (`id`)" },
                            { "start", { "word(2)" }, true, "btree", {}, {}, "UNIQUE KEY `start` (`word`(2))" } }));
    EXPECT_EQ(orders->foreignKeys,
              (QList<ForeignKeyInfo> { { "far", "b", other.schema(), "t", "id", "SET NULL", "CASCADE" },
                                       { "near", "a", {}, "t", "id", "CASCADE", "NO ACTION" } }));
}

TEST_F(MySQLEngineTest, ListsTheExpressionsOfAnIndex)
{
    if (!isMySQL())
        GTEST_SKIP() << "MariaDB indexes only columns";
    database.query("CREATE INDEX computed ON t ((id + 1), id)");
    EXPECT_EQ(wait(engine.fetchSchema()).tables().at(0).indexes.at(0).columns, (QStringList { "(`id` + 1)", "id" }));
}

TEST_F(MySQLEngineTest, ListsRoutinesAndShowsTheirSource)
{
    database.query("CREATE FUNCTION `a``b`(n int) RETURNS varchar(9) RETURN 'function'");
    database.query("CREATE PROCEDURE `a``b`() SELECT 'procedure'");
    const QString schema = database.schema();
    const SchemaEntry listed = wait(engine.fetchRoutines(wait(engine.fetchSchema()))).schemas.at(0);
    EXPECT_EQ(listed.functions, (QList<FunctionInfo> { { "a`b", "varchar", "", schema } }));
    EXPECT_EQ(listed.procedures, (QList<ProcedureInfo> { { "a`b", "", schema } }));

    using enum RoutineRef::Kind;
    EXPECT_TRUE(wait(engine.fetchRoutineSource({ function, "a`b", schema })).endsWith("RETURN 'function'"));
    EXPECT_TRUE(wait(engine.fetchRoutineSource({ procedure, "a`b", schema })).endsWith("SELECT 'procedure'"));
    EXPECT_THROW(wait(engine.fetchRoutineSource({ function, "missing", schema })), DatabaseError);
}

TEST_F(MySQLEngineTest, RunsTheSourceThatItShowsOfARoutine)
{
    database.query("CREATE PROCEDURE twice() BEGIN SELECT 1; SELECT 2; END");
    const QString source = wait(engine.fetchRoutineSource({ RoutineRef::Kind::procedure, "twice", database.schema() }));
    const auto results = wait(engine.executeStatements("DROP PROCEDURE twice; " + source + "; CALL twice()"));
    ASSERT_EQ(results.size(), 3);
    EXPECT_EQ(results.last().result.value(0, 0), DatabaseValue::integer(2));
}

TEST_F(MySQLEngineTest, ExplainsAndRunsTheStatementOnlyToAnalyzeIt)
{
    const QueryPlanResult plan = wait(engine.explain("DELETE FROM t WHERE id > 1", false));
    EXPECT_EQ(plan.kind, QueryPlanResult::Kind::json);
    EXPECT_TRUE(parseJson(plan.content.toUtf8()).contains("query_block"));
    EXPECT_EQ(run("SELECT * FROM t").rowCount, 2);

    const QueryPlanResult measured = wait(engine.explain("DELETE t FROM t WHERE id > 1", true));
    EXPECT_EQ(measured.kind, isMySQL() ? QueryPlanResult::Kind::text : QueryPlanResult::Kind::json);
    EXPECT_THAT(measured.content.toStdString(), HasSubstr(measuredTime()));
    // MySQL finds the rows and leaves them.
    EXPECT_EQ(run("SELECT * FROM t").rowCount, isMySQL() ? 2 : 1);

    run("LOCK TABLES t WRITE");
    const auto agents = std::make_shared<MySQLEngine>(database.connection, database.password);
    wait(agents->connect());
    const std::function<QFuture<QueryPlanResult>()> plans[] {
        [&] { return engine.explainBeside("SELECT * FROM t", false, AgentAccess::reads); },
        [&] { return engine.explainBeside("SELECT * FROM t", true, AgentAccess::reads); },
        [&] { return agents->explain("SELECT * FROM t", false); },
        [&] { return agents->analyzeReading("SELECT * FROM t"); },
    };
    for (const auto &plan : plans) {
        EXPECT_THAT(failureOf([&] { wait(requestFor(RequestOwner::agent, plan)); }).toStdString(),
                    HasSubstr("holds a lock"));
    }
}

}
