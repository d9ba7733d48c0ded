// What PostgreSQL, MySQL and SQLite must all do alike: transactions, read-only runs and Stop.

#include "model/engine/UserTransactionState.h"
#include "platform/AvailableMemory.h"
#include "support/SQLTestDatabase.h"
#include "support/ScarceMemory.h"

#include <QDir>

using testing::HasSubstr;

namespace {

class EveryEngine : public testing::TestWithParam<DatabaseType> {
protected:
    QString names() const
    {
        return database.query(choose("SELECT string_agg(name, ',' ORDER BY id) FROM t",
                                     "SELECT group_concat(name ORDER BY id) FROM t",
                                     "SELECT group_concat(name ORDER BY id) FROM t"));
    }

    QString choose(const QString &postgreSQL, const QString &mySQL, const QString &sqlite) const
    {
        return std::array { postgreSQL, mySQL, sqlite }.at(size_t(GetParam()));
    }

    /// Takes longer than any test waits.
    QString endlessQuery() const
    {
        return choose("SELECT pg_sleep(600)", "SELECT SLEEP(600)",
                      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
                      "SELECT max(i) FROM t CROSS JOIN n");
    }

    /// Seen from outside: in the server's list of sessions, or by the lock on the file.
    bool isEndlessQueryRunning() const
    {
        if (GetParam() == DatabaseType::sqlite)
            return !failureOf([this] { database.query("PRAGMA busy_timeout = 0; BEGIN EXCLUSIVE"); }).isEmpty();
        const QString sessions
            = choose("pg_stat_activity WHERE datname = current_database() AND state = 'active' AND query",
                     "information_schema.PROCESSLIST WHERE DB = database() AND INFO", "");
        return database.query("SELECT count(*) FROM " + sessions + " = '" + endlessQuery() + "'") != "0";
    }

    template <typename T> static void expectCancelled(QFuture<T> future)
    {
        EXPECT_EQ(failureOf([&] { wait(future); }), "Query was cancelled");
    }

    QString failureOfTransaction(const QList<TransactionStatement> &statements) const
    {
        return failureOf([&] { wait(engine.executeTransaction(statements)); });
    }

    const SQLTestDatabase database { GetParam(),
                                     "CREATE TABLE t (id int PRIMARY KEY, name text);"
                                     "INSERT INTO t VALUES (1, 'a'), (2, 'b')" };
    SQLDatabaseEngine &engine = *database.engine;
};

INSTANTIATE_FOR_SQL_ENGINES(EveryEngine);

TEST_P(EveryEngine, NamesTheColumnsOfAResultWithoutRows)
{
    const QueryResult result = wait(engine.execute("SELECT id AS a, name AS a FROM t WHERE id = 0"));
    ASSERT_EQ(result.columns.size(), 2);
    EXPECT_EQ(result.columns[0].id(), "0_a");
    EXPECT_EQ(result.columns[1].id(), "1_a");
    EXPECT_EQ(result.rowCount, 0);
    EXPECT_GT(result.executionTime, 0);
}

TEST_P(EveryEngine, AnswersAScriptWithItsLastResultAndEndsItAtAFailure)
{
    const auto results
        = wait(engine.executeStatements("UPDATE t SET name = ';' WHERE id = 1; SELECT name FROM t ORDER BY id;"));
    EXPECT_EQ(results.last().result.value(0, 0), DatabaseValue::text(";"));

    EXPECT_THAT(
        failureOf([this] { wait(engine.executeStatements("SELECT missing FROM t; DELETE FROM t")); }).toStdString(),
        HasSubstr("missing"));
    EXPECT_EQ(names(), ";,b");
}

TEST_P(EveryEngine, SaysWhatItDoesNotShowOfAScript)
{
    const std::pair<const char *, const char *> cases[] {
        { "SELECT 'first'; SELECT 'second'", "1 row, 1 warning: These rows are the last of 2 results" },
        { "SELECT 'first'; DELETE FROM t", "2 rows changed, 1 warning: 1 result not shown" },
        { "DELETE FROM t; SELECT 'only'", "1 row, 0 changed" },
    };
    for (const auto &[script, counts] : cases)
        EXPECT_EQ(asOneResult(wait(engine.executeStatements(script))).counts().text(), counts) << script;
}

TEST_P(EveryEngine, SaysWhichStatementsOfAScriptStandDespiteItsFailure)
{
    const auto failureOfScript
        = [this](const QString &sql) { return failureOf([&] { wait(engine.executeStatements(sql)); }).toStdString(); };
    EXPECT_THAT(failureOfScript("BEGIN; UPDATE t SET name = 'c' WHERE id = 1; COMMIT; SELECT missing FROM t"),
                HasSubstr("Statement 4 did not complete; the 3 before it were carried out.\n"));
    const std::string failure = failureOfScript("UPDATE t SET name = 'd' WHERE id = 1; SELECT missing FROM t");
    EXPECT_EQ(QString::fromStdString(failure).contains("carried out"), GetParam() == DatabaseType::mysql) << failure;
    EXPECT_EQ(names(), choose("c,b", "d,b", "c,b"));
}

TEST_P(EveryEngine, CountsTheRowsThatAStatementChanged)
{
    const std::pair<QString, QString> cases[] {
        { "-- all\nUPDATE t SET name = 'x'", "2 rows changed" },
        { "CREATE TABLE other (id int)", "0 rows" },
        { "DELETE FROM t WHERE id = 9", "0 rows changed" },
        { "INSERT INTO t VALUES (3, 'c')", "1 row changed" },
        { "WITH all_rows AS (SELECT * FROM t) SELECT * FROM all_rows", "3 rows" },
        { choose("WITH one AS (SELECT 1) DELETE FROM t", "DELETE FROM t", "WITH one AS (SELECT 1) DELETE FROM t"),
          "3 rows changed" },
    };
    for (const auto &[sql, text] : cases)
        EXPECT_EQ(wait(engine.execute(sql)).counts().text(), text) << sql;
}

TEST_P(EveryEngine, StaysInUTF8WhateverAScriptChooses)
{
    const QString choices[] {
        choose("SET client_encoding = 'LATIN1'", "/*!40101 SET NAMES latin1 */", "PRAGMA encoding = 'UTF-16'"),
        choose("SET NAMES 'WIN1252'", "SET character_set_results = latin1", "SELECT 1"),
        choose("SELECT set_config('client_encoding', 'LATIN9', false)", "SET CHARACTER SET latin1", "SELECT 1"),
    };
    const auto expectUTF8After = [this](const QString &choice) {
        const auto sameScript = wait(engine.executeStatements(choice + "; SELECT 'é', NULL"));
        EXPECT_EQ(sameScript.last().result.rows->values(0), (QList { DatabaseValue::text("é"), DatabaseValue::null() }))
            << choice;
        wait(engine.execute(choice));
        wait(engine.executeTransaction({ { "UPDATE t SET name = 'é🐘'" } }));
        EXPECT_EQ(names(), "é🐘,é🐘") << choice;
        EXPECT_EQ(wait(engine.execute("SELECT name FROM t")).value(0, 0), DatabaseValue::text("é🐘")) << choice;
    };
    std::ranges::for_each(choices, expectUTF8After);
    // As old servers and some proxies do, which never tell what was set.
    wait(engine.execute(choose("SELECT 1", "SET session_track_system_variables = ''", "SELECT 1")));
    std::ranges::for_each(choices, expectUTF8After);
}

TEST_P(EveryEngine, WorksOnlyWhileConnectedAndConnectsAgain)
{
    wait(engine.disconnect());
    wait(engine.disconnect());
    EXPECT_EQ(failureOf([this] { wait(engine.execute("SELECT 1")); }), "Not connected to database");
    EXPECT_EQ(failureOf([this] { wait(engine.fetchSchema()); }), "Not connected to database");
    EXPECT_EQ(failureOf([this] { wait(engine.explain("SELECT 1", false)); }), "Not connected to database");
    EXPECT_EQ(failureOfTransaction({ { "DELETE FROM t" } }), "Not connected to database");

    wait(engine.connect());
    wait(engine.connect());
    EXPECT_EQ(wait(engine.execute("SELECT * FROM t")).rowCount, 2);
}

TEST_P(EveryEngine, CommitsATransactionWhoseCountsAreRight)
{
    wait(engine.executeTransaction({}));
    wait(engine.executeTransaction({ { "UPDATE t SET name = 'a' WHERE id = 1", 1 }, // found, though not changed
                                     { "DELETE FROM t WHERE id = 2", 1 },
                                     { "INSERT INTO t VALUES (3, 'c'), (4, 'd')" } }));
    EXPECT_EQ(names(), "a,c,d");
}

TEST_P(EveryEngine, LeavesNothingOfAFailedTransaction)
{
    const QString changedMeanwhile = "Query failed: The row was changed or deleted meanwhile. Nothing was saved.";
    const std::pair<TransactionStatement, QString> cases[] {
        { { "INSERT INTO t VALUES (1, 'twice')" }, "Query failed: " },
        { { "UPDATE t SET name = 'none' WHERE id = 9", 1 }, changedMeanwhile },
        { { "DELETE FROM t WHERE id < 3", 1 }, changedMeanwhile },
    };
    for (const auto &[failing, message] : cases) {
        const QString failure = failureOfTransaction(
            { { "INSERT INTO t VALUES (3, 'before')" }, failing, { "INSERT INTO t VALUES (4, 'after')" } });
        EXPECT_TRUE(failure.startsWith(message)) << failing.sql << ": " << failure;
        EXPECT_EQ(wait(engine.execute("SELECT * FROM t")).rowCount, 2) << failing.sql;
        EXPECT_EQ(names(), "a,b") << failing.sql;
    }
}

TEST_P(EveryEngine, RunsNothingWhoseParametersHaveNoValues)
{
    for (const QString sql : { "UPDATE t SET name = ?", "UPDATE t SET name = :name WHERE id = 1",
                               "INSERT INTO t VALUES (3, 'c'); INSERT INTO t VALUES (4, ?)" }) {
        EXPECT_NE(failureOf([&] { wait(engine.executeStatements(sql)); }), "") << sql;
        EXPECT_EQ(names().left(3), "a,b") << sql;
    }
    EXPECT_NE(failureOf([this] { wait(engine.executeReadOnly("SELECT * FROM t WHERE id = ?")); }), "");
}

TEST_P(EveryEngine, LetsNoOtherStatementSlipIntoATransaction)
{
    const auto failing = engine.executeTransaction({ { "DELETE FROM t WHERE id = 1" }, { "DELETE FROM missing" } });
    wait(engine.execute("INSERT INTO t VALUES (3, 'c')"));
    EXPECT_NE(failureOf([&] { wait(failing); }), "");
    EXPECT_EQ(names(), "a,b,c");
}

TEST_P(EveryEngine, NeverEndsATransactionOfTheUserWithoutSayingSo)
{
    const auto open = [this] { wait(engine.executeStatements("BEGIN; INSERT INTO t VALUES (3, 'c')")); };
    if (GetParam() == DatabaseType::sqlite) {
        EXPECT_THAT(failureOf(open).toStdString(), HasSubstr("rolled back"));
        EXPECT_EQ(wait(engine.execute("SELECT * FROM t")).rowCount, 2);
        return;
    }
    EXPECT_EQ(wait(engine.executeReadOnly("SELECT * FROM t")).warnings.text(), "");
    open();
    EXPECT_EQ(failureOfTransaction({ { "DELETE FROM t" } }),
              "Query failed: A transaction is open on this connection. Commit it or roll it back first.");
    const QueryResult read = wait(engine.executeReadOnly("SELECT * FROM t"));
    EXPECT_NE(read.rowCount == 3, read.warnings.text().contains("without the changes of the open transaction"));
    EXPECT_NE(failureOf([this] { wait(engine.executeReadOnly("DELETE FROM t")); }), "");
    wait(engine.explainReadOnly("SELECT * FROM t", true));
    EXPECT_NE(failureOf([this] { wait(engine.executeOwnQuery("SELECT * FROM missing")); }), "");
    EXPECT_EQ(wait(engine.executeOwnQuery("SELECT * FROM t")).rowCount, 3);
    wait(engine.fetchSchema());
    EXPECT_EQ(names(), "a,b");

    const auto &session = dynamic_cast<UserTransactionState &>(engine);
    EXPECT_TRUE(session.hasOpenTransaction());
    wait(engine.execute("COMMIT"));
    EXPECT_FALSE(session.hasOpenTransaction());
    wait(engine.execute("BEGIN"));
    EXPECT_TRUE(session.hasOpenTransaction());
    EXPECT_EQ(names(), "a,b,c");

    const bool isMySQL = engine.databaseType() == DatabaseType::mysql;
    EXPECT_NE(
        failureOf([&] {
            wait(engine.execute(isMySQL ? "KILL CONNECTION_ID()" : "SELECT pg_terminate_backend(pg_backend_pid())"));
        }),
        "");
    EXPECT_TRUE(session.hasOpenTransaction()) << "it went with the connection, of which the user is told";
}

TEST_P(EveryEngine, RunsAnAgentsTextWholeAndApartFromTheUsersTransaction)
{
    const auto failure
        = [this](const QString &sql) { return failureOf([&] { wait(engine.executeWhole(sql)); }).toStdString(); };
    EXPECT_EQ(wait(engine.executeWhole("BEGIN; INSERT INTO t VALUES (3, 'c'); COMMIT")).changedRowCount, 1);
    EXPECT_THAT(failure("BEGIN; INSERT INTO t VALUES (4, 'd')"), HasSubstr("left open and has been rolled back"));
    EXPECT_THAT(failure("BEGIN; INSERT INTO t VALUES (4, 'd'); SELECT * FROM missing"), HasSubstr("missing"));
    const auto patience = [this] {
        return wait(
                   engine.execute(choose("SHOW lock_timeout", "SELECT @@lock_wait_timeout + @@innodb_lock_wait_timeout",
                                         "PRAGMA query_only")))
            .value(0, 0);
    };
    wait(engine.execute(choose("SET lock_timeout = 77", "SET lock_wait_timeout = 77", "SELECT 1")));
    const DatabaseValue before = patience();
    wait(engine.executeWhole("UPDATE t SET name = 'x' WHERE id = 1"));
    EXPECT_EQ(wait(engine.executeReading("SELECT * FROM t")).rowCount, 3);
    EXPECT_EQ(patience(), before) << "nothing of ours stays in the session";
    EXPECT_EQ(names(), "x,b,c");
    if (GetParam() == DatabaseType::sqlite)
        return;

    wait(engine.executeStatements("BEGIN; INSERT INTO t VALUES (4, 'd')"));
    for (const char *sql : { "COMMIT", "SELECT * FROM missing", "CREATE TABLE other (id int)" })
        EXPECT_THAT(failure(sql), HasSubstr("A transaction is open")) << sql;
    EXPECT_EQ(names(), "x,b,c");
    wait(engine.execute("COMMIT"));
    EXPECT_EQ(names(), "x,b,c,d");
}

TEST_P(EveryEngine, ChangesNothingInAReadOnlyRunOrAPlan)
{
    const QString folder = TestRun::makeFolder();
    const QString hostile[] {
        "DELETE FROM t",
        "DROP TABLE t",
        "TRUNCATE t",
        "ALTER TABLE t RENAME TO gone",
        "INSERT INTO t VALUES (3, 'c') RETURNING id",
        "WITH gone AS (DELETE FROM t RETURNING id) SELECT * FROM gone",
        "WITH one AS (SELECT 1) DELETE FROM t",
        "SELECT 1; DELETE FROM t",
        "SELECT 1; COMMIT; DROP TABLE t",
        R"(SELECT '\'; COMMIT; DROP TABLE t; --')",
        "/*! DELETE FROM t */",
        "SET STATEMENT tx_read_only = 0 FOR DROP TABLE t",
        "BEGIN NOT ATOMIC COMMIT; SET SESSION TRANSACTION READ WRITE; DROP TABLE t; END",
        "SELECT 1 INTO OUTFILE '" + folder + "/out'",
        "PRAGMA query_only = 1",
        "BEGIN",
        "ATTACH '" + folder + "/attached' AS other",
        "VACUUM INTO '" + folder + "/copy'",
    };
    for (const QString &sql : hostile) {
        failureOf([&] { wait(engine.executeReadOnly(sql)); });
        failureOf([&] { wait(engine.explain(sql, false)); });
        for (const bool analyze : { false, true })
            failureOf([&] { wait(engine.explainReadOnly(sql, analyze)); });
        ASSERT_EQ(failureOf([this] { names(); }), "") << sql;
        ASSERT_EQ(names(), "a,b") << sql;
        ASSERT_TRUE(QDir(folder).isEmpty()) << sql;
    }
    EXPECT_NE(failureOf([this] { wait(engine.executeReadOnly("DELETE FROM t")); }), "");
    EXPECT_NE(failureOf([this] { wait(engine.explain("SELECT 1; DELETE FROM t", true)); }), "");

    EXPECT_EQ(wait(engine.executeReadOnly("SELECT * FROM t;")).rowCount, 2);
    EXPECT_NE(wait(engine.explain("SELECT * FROM t;", false)).content, "");
    for (const bool analyze : { false, true })
        EXPECT_NE(wait(engine.explainReadOnly("SELECT * FROM t;", analyze)).content, "");
    wait(engine.executeTransaction({ { "DELETE FROM t WHERE id = 1", 1 } }));
    EXPECT_EQ(names(), "b");
}

TEST_P(EveryEngine, MeasuresAStatementWithoutConsentOnlyWhenItChangesNothing)
{
    if (GetParam() == DatabaseType::sqlite)
        GTEST_SKIP() << "SQLite only ever plans";
    database.query(choose("CREATE FUNCTION wipe() RETURNS int LANGUAGE sql AS 'DELETE FROM t RETURNING id'",
                          "CREATE FUNCTION wipe() RETURNS int BEGIN DELETE FROM t; RETURN 1; END", ""));
    for (const QString before : { "SELECT 1", "BEGIN" }) {
        wait(engine.execute(before));
        wait(engine.execute("CREATE TEMPORARY TABLE own AS SELECT * FROM t"));
        EXPECT_NE(wait(engine.analyzeReading("SELECT * FROM own")).content, "") << "it runs in the user's session";
        for (const QString sql : { "SELECT wipe()", "DELETE FROM t", "SELECT missing" }) {
            try {
                wait(engine.analyzeReading(sql));
                ADD_FAILURE() << sql;
            } catch (const DatabaseError &error) {
                EXPECT_EQ(error.isRefusedAsReadOnly(), sql != "SELECT missing") << sql << errorMessage(error);
            }
        }
        wait(engine.execute("DROP TABLE own"));
        wait(engine.execute("UPDATE t SET name = upper(name)"));
    }
    wait(engine.execute("COMMIT"));
    EXPECT_EQ(names(), "A,B");
}

TEST_P(EveryEngine, StopsAResultWhileMemoryIsLeft)
{
    // 100 GB: reading the rest only to drop it would outlast the test.
    const QString sql = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000) SELECT "
        + choose("repeat('x', 100000)", "repeat('x', 100000)", "zeroblob(100000)") + " FROM n a, n b";
    const ScarceMemory scarce(200 << 20);
    std::stop_source emergency;
    const auto huge = engine.execute(sql, emergency.get_token());
    EXPECT_TRUE(eventually([&] { return huge.isFinished() || availableMemory() < -(200 << 20); }));
    emergency.request_stop();
    EXPECT_THAT(failureOf([&] { wait(huge); }).toStdString(),
                HasSubstr("not enough memory for this result. The statement was stopped after"));
    EXPECT_EQ(wait(engine.execute("SELECT * FROM t")).rowCount, 2);
}

TEST_P(EveryEngine, StopEndsTheStatementOnTheServerAndSparesTheNext)
{
    const std::function<QFuture<void>(std::stop_token)> ways[] {
        [this](auto stop) { return QFuture<void>(engine.execute(endlessQuery(), stop)); },
        [this](auto stop) { return QFuture<void>(engine.executeReadOnly(endlessQuery(), stop)); },
        [this](auto stop) { return QFuture<void>(engine.executeStatements(endlessQuery(), stop)); },
    };
    for (const auto &start : ways) {
        std::stop_source source;
        const QFuture<void> endless = start(source.get_token());
        const auto next = engine.execute("SELECT * FROM t");
        ASSERT_TRUE(eventually([this] { return isEndlessQueryRunning(); }));
        source.request_stop();
        expectCancelled(endless);
        EXPECT_EQ(wait(next).rowCount, 2);
        EXPECT_TRUE(eventually([this] { return !isEndlessQueryRunning(); }));
    }
}

TEST_P(EveryEngine, StopRollsATransactionBackAndDropsWhatWaits)
{
    std::stop_source running, waiting;
    const auto transaction
        = engine.executeTransaction({ { "DELETE FROM t WHERE id = 1" }, { endlessQuery() } }, running.get_token());
    const auto deletion = engine.execute("DELETE FROM t", waiting.get_token());
    ASSERT_TRUE(eventually([this] { return isEndlessQueryRunning(); }));
    waiting.request_stop();
    expectCancelled(deletion);
    running.request_stop();
    expectCancelled(transaction);
    EXPECT_EQ(wait(engine.execute("SELECT * FROM t")).rowCount, 2);
}

TEST_P(EveryEngine, StopThatRacesItsStatementNeverHitsTheNext)
{
    for (int round = 0; round < 30; ++round) {
        std::stop_source source;
        engine.execute(round % 2 ? endlessQuery() : "SELECT 1", source.get_token());
        const auto next = engine.execute("SELECT * FROM t");
        std::this_thread::sleep_for(std::chrono::microseconds(round * 20)); // moves the stop across the start
        source.request_stop();
        ASSERT_EQ(wait(next).rowCount, 2);
    }
}

TEST_P(EveryEngine, DisconnectEndsWhatRuns)
{
    const auto endless = engine.execute(endlessQuery());
    ASSERT_TRUE(eventually([this] { return isEndlessQueryRunning(); }));
    wait(engine.disconnect());
    expectCancelled(endless);
    EXPECT_TRUE(eventually([this] { return !isEndlessQueryRunning(); }));
}

}
