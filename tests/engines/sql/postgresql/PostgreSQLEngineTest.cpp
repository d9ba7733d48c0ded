/*
 * Runs PostgreSQLEngine against a real server and checks values, errors and above all what becomes
 * of transactions. Each test has a database of its own with one row in t, and an engine connected
 * to it. The engine's session shows what a user would see, while query looks on from outside and
 * sees what is committed, so comparing both tells whether work was kept, undone or is still open.
 * Tests that stop something first wait until the server reports a sleeping session, as a stop sent
 * earlier might meet nothing.
 */
#include "engines/sql/postgresql/PostgreSQLEngine.h"

#include "model/engine/QueryPlanReaders.h"
#include "model/engine/RequestOwner.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

using namespace PostgreSQLServer;
using testing::HasSubstr;
using Value = DatabaseValue;

namespace {

class PostgreSQLEngineTest : public testing::Test {
protected:
    QueryResult execute(const QString &sql) { return wait(engine->execute(sql)); }
    QString cell(const QString &sql) { return execute(sql).value(0, 0).description(); }
    std::string failureOfRunning(const QString &sql)
    {
        return failureOf([&] { execute(sql); }).toStdString();
    }
    // Read from outside the engine's session, so rows of its open transaction do not appear. Rows
    // 1 and 2 give "1,2", and an empty table gives an empty text.
    QString committedIds() { return query(database, "SELECT string_agg(id::text, ',' ORDER BY id) FROM t"); }
    bool isSleeping()
    {
        // The condition on the database keeps out sleeping sessions of other tests on the same
        // server.
        return query(database,
                     "SELECT 1 FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()")
            == "1";
    }

    const TestDatabase database = createDatabase("CREATE TABLE t (id int PRIMARY KEY); INSERT INTO t VALUES (1)");
    // Initialized from database, so it has to stay declared after it.
    const std::shared_ptr<PostgreSQLEngine> engine = connectedEngine(database);
};

}

TEST_F(PostgreSQLEngineTest, ReadsOneRowOfEveryType)
{
    const QString id = "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11";
    // Some expected values carry the server's own formatting: char(2) pads 'a' to "a ", 12:30 at
    // +02 is shown as 10:30 in UTC, and the four bits are filled with zeros up to 42.
    const std::tuple<QString, QString, Value> cases[] {
        { "true", "boolean", Value::boolean(true) },
        { "false", "boolean", Value::boolean(false) },
        { R"('\x005cff'::bytea)", "bytea", Value::data(QByteArray("\0\\\xFF", 3)) },
        { "''::bytea", "bytea", Value::data({}) },
        { "9223372036854775807", "bigint", Value::integer(std::numeric_limits<qint64>::max()) },
        { "-2::int2", "smallint", Value::integer(-2) },
        { "NULL::int", "integer", Value::null() },
        { "'grüß 🐘'", "text", Value::text("grüß 🐘") },
        { "''", "text", Value::text("") },
        { R"('{"b": 1,  "a": 2}'::json)", "json", Value::json(R"({"b": 1,  "a": 2})") },
        { "'[1,2]'::jsonb", "jsonb", Value::json("[1, 2]") },
        { "'<a/>'::xml", "xml", Value::text("<a/>") },
        { "2.5::real", "real", Value::decimal("2.5") },
        { "'-Infinity'::float8", "double precision", Value::text("-Infinity") },
        { "12.50", "numeric", Value::decimal("12.50") },
        { "12345678901234567890.12", "numeric", Value::decimal("12345678901234567890.12") },
        { "'a'::char(2)", "character", Value::text("a ") },
        { "'a'::varchar", "character varying", Value::text("a") },
        { "date '2024-05-01'", "date", Value::text("2024-05-01") },
        { "time '12:30:00.25'", "time", Value::text("12:30:00.25") },
        { "timestamp '2024-05-01 12:30'", "timestamp", Value::text("2024-05-01 12:30:00") },
        { "timestamptz '2024-05-01 12:30+02'", "timestamp with time zone", Value::text("2024-05-01 10:30:00+00") },
        { "uuid '" + id + "'", "uuid", Value::uuid(id) },
        { "ARRAY[1, 2]", "unknown", Value::array("{1,2}") },
        { "interval '1 day'", "interval", Value::text("1 day") },
        { "B'0101'::bit(42)", "unknown", Value::text(QString("0101").leftJustified(42, '0')) },
    };
    // The setting changes how the server writes bytes as text. The same table has to come out of
    // both forms, so the engine cannot rely on one of them.
    for (const QString form : { "hex", "escape" }) {
        execute("SET bytea_output = " + form);
        for (const auto &[expression, type, expected] : cases) {
            // The leading 0 moves the tested expression to column 1, so a mix-up of columns would
            // show. The alias checks that names outside ASCII survive as well.
            const QueryResult result = execute("SELECT 0, " + expression + " AS é");
            EXPECT_EQ(result.columns.at(1), (ColumnInfo { "é", type, 1 })) << expression;
            EXPECT_EQ(result.value(0, 1), expected) << expression;
        }
    }
}

TEST_F(PostgreSQLEngineTest, ShowsPostGISValuesAsText)
{
    execute("CREATE EXTENSION postgis; CREATE EXTENSION citext");
    for (const QString text : { "SRID=4326;POINT(1 2.5)", "LINESTRING(0 0 1, 1 1 2)", "MULTIPOINT((1 2 3 4))",
                                "POLYGON((0 0, 4 0, 4 4, 0 0), (2 1, 3 1, 3 2, 2 1))", "MULTILINESTRING((0 0, 1 1))",
                                "POINT M (1 2 3)", "POLYGON EMPTY", "POINT Z EMPTY",
                                "SRID=3857;GEOMETRYCOLLECTION(POINT(1 2), MULTIPOLYGON(((0 0, 1 0, 1 1, 0 0))))" }) {
        const QueryResult result = execute("SELECT '" + text + "'::geometry");
        EXPECT_EQ(result.value(0, 0), Value::text(text));
        EXPECT_EQ(result.rows->geometry(0, 0).value().ewkt(), text);
        EXPECT_FALSE(result.rows->verbatim(0, 0));
    }
    EXPECT_EQ(cell("SELECT 'POINT(1 2)'::geography"), "SRID=4326;POINT(1 2)");
    // The server's own form of POINT(1 2), as the query that preserves numerics shows below. In a
    // citext column the same characters are ordinary text and must stay: the type decides, not the
    // look of the value.
    const QString hex = "0101000000000000000000F03F0000000000000040";
    EXPECT_EQ(cell("SELECT '" + hex + "'::citext"), hex);
    EXPECT_EQ(wait(engine->queryPreservingNumerics("SELECT 'POINT(1 2)'::geometry")).value(0, 0), Value::text(hex));
    // A fresh session whose first query already returns a geometry. Types of an extension have no
    // fixed number, so the engine cannot count on having met this one before.
    const auto another = connectedEngine(database);
    EXPECT_EQ(wait(another->executeOwnQuery("SELECT 'POINT(1 2)'::geometry")).value(0, 0), Value::text("POINT(1 2)"));
}

TEST_F(PostgreSQLEngineTest, RunsAScriptWholeAndGivesItsLastResult)
{
    const auto results = wait(engine->executeStatements("SELECT 'a', 'b'; SELECT generate_series(1, 3000)"));
    // Two statements go in and one result comes out, the last one's: a single column instead of
    // two, and all 3000 rows.
    ASSERT_EQ(results.size(), 1);
    EXPECT_EQ(results[0].result.columns.size(), 1);
    EXPECT_EQ(results[0].result.rowCount, 3000);
    EXPECT_EQ(results[0].result.value(2999, 0), Value::integer(3000));

    EXPECT_EQ(execute("SELECT id FROM t WHERE false").columns.size(), 1);
    // The last statement returns nothing, so the row that RETURNING gives in the first must not
    // show up as the result of the script.
    const QueryResult change = execute("INSERT INTO t VALUES (2) RETURNING id; INSERT INTO t VALUES (3)");
    EXPECT_TRUE(change.columns.isEmpty());
    EXPECT_EQ(change.rowCount, 0);
}

TEST_F(PostgreSQLEngineTest, IsReadyForTheNextStatementAfterEveryFailure)
{
    // Where a DELETE comes along, the count afterwards shows that it was undone with the rest of
    // its script. The division fails at 5000 of 9000, when rows have already been produced. The
    // text with a NUL has to be refused whole: cut off there, it would be a DELETE without its
    // condition.
    const std::pair<QString, std::string> cases[] {
        { "DELETE FROM t; SELEC", "Query failed: ERROR:  syntax error" },
        { "DELETE FROM t; SELECT 1 / (5000 - generate_series(1, 9000))", "division by zero" },
        { "DELETE FROM t; COPY t FROM STDIN", "no data to send" },
        { "COPY t TO STDOUT; COPY t FROM STDIN", "cannot be shown" },
        { "COPY t TO STDOUT; DELETE FROM t", "cannot be shown" },
        { "-- nothing", "No SQL statement to execute" },
        { QString("DELETE FROM t") + QChar::Null + " WHERE false", "NUL" },
        { "SET LOCAL statement_timeout = 50; SELECT pg_sleep(60)", "statement timeout" },
    };
    for (const auto &[sql, message] : cases) {
        EXPECT_THAT(failureOfRunning(sql), HasSubstr(message));
        EXPECT_EQ(cell("SELECT count(*) FROM t"), "1") << sql;
    }
    EXPECT_THAT([&] { execute("TABLE missing"); },
                testing::Throws<DatabaseError>(testing::Property(&DatabaseError::sqlState, QString("42P01"))));
}

TEST_F(PostgreSQLEngineTest, StaysInUTF8AfterARollbackThatBringsAnotherEncodingBack)
{
    // The COMMIT makes LATIN1 the session's lasting setting, and the transaction begun after it
    // falls back to that on ROLLBACK. The division leaves this transaction failed.
    failureOfRunning("SET client_encoding = 'LATIN1'; COMMIT; BEGIN; SELECT 1 / 0");
    // é is two bytes in UTF-8. A server that took them for LATIN1 would answer 2.
    EXPECT_EQ(cell("ROLLBACK; SELECT length('é')"), "1");
    execute("SET client_encoding = 'LATIN1'; COMMIT; BEGIN");
    execute("ROLLBACK");
    EXPECT_EQ(cell("SELECT length('é')"), "1");
}

TEST_F(PostgreSQLEngineTest, ExplainsAndWithAnalyzeReallyRuns)
{
    const auto planned = parsePostgreSQLPlan(wait(engine->explain("DELETE FROM t;", false)).content);
    EXPECT_EQ(planned.value().children.at(0).relation, "t");
    // Times are measured only when the statement runs. Their absence and the row still in t show
    // that a plain explain does not execute the DELETE.
    EXPECT_FALSE(planned->actualTotalTime);
    EXPECT_EQ(committedIds(), "1");
    const auto measured = parsePostgreSQLPlan(wait(engine->explain("DELETE FROM t", true)).content);
    EXPECT_EQ(measured.value().children.at(1).children.at(0).actualRows, 1); // behind the planning
    EXPECT_EQ(committedIds(), "");

    const QString failure = failureOf([this] { wait(engine->explain("SELECT nam FROM t", false)); });
    // The server quotes the line where the error is. It must be the user's own text, without the
    // EXPLAIN that the engine puts before it.
    EXPECT_TRUE(failure.contains("LINE 1: SELECT nam FROM t\n")) << failure;
}

TEST_F(PostgreSQLEngineTest, LeavesTheUsersTransactionOpenAndWritable)
{
    execute("BEGIN; INSERT INTO t VALUES (2); CREATE TABLE uncommitted ()");
    // Two rows, so the reading sees the uncommitted one and runs in the user's session.
    EXPECT_EQ(wait(engine->executeReadOnly("(SELECT * FROM t);")).rowCount, 2);
    EXPECT_TRUE(wait(engine->fetchSchema()).find("public", "uncommitted"));
    wait(engine->fetchRoutines({}));
    wait(engine->explain("INSERT INTO t VALUES (3)", true));
    // The same row a second time breaks the primary key, which proves that the first analysis
    // really inserted it. The calls below still work, although in PostgreSQL an error fails the
    // whole transaction unless a savepoint catches it.
    EXPECT_NE(failureOf([&] { wait(engine->explain("INSERT INTO t VALUES (3)", true)); }), "");
    EXPECT_EQ(failureOf([&] { wait(engine->executeTransaction({ { "DELETE FROM t" } })); }),
              "Query failed: A transaction is open on this connection. Commit it or roll it back first.");

    // Both ways of reading have to survive a stop. A cancelled query is an error to the server too
    // and would otherwise fail the open transaction.
    for (const auto read : { &PostgreSQLEngine::executeReadOnly, &PostgreSQLEngine::executeOwnQuery }) {
        std::stop_source stop;
        const auto sleeping = ((*engine).*read)("SELECT pg_sleep(600)", stop.get_token());
        ASSERT_TRUE(eventually([&] { return isSleeping(); }));
        stop.request_stop();
        EXPECT_EQ(failureOf([&] { wait(sleeping); }), "Query was cancelled");
    }

    // One that has failed is still theirs to mend.
    failureOfRunning("SAVEPOINT mine; SELECT 1 / 0");
    // The engine must report the failure and leave the transaction alone. Were it to roll back to
    // get its schema, the savepoint needed on the next line would be gone.
    EXPECT_NE(failureOf([&] { wait(engine->fetchSchema()); }), "");
    execute("ROLLBACK TO mine; INSERT INTO t VALUES (4)");
    EXPECT_EQ(committedIds(), "1");
    execute("COMMIT");
    // Row 2 comes from the start, 3 from the analysis and 4 from after the savepoint, so nothing
    // in between has cost the user any work.
    EXPECT_EQ(committedIds(), "1,2,3,4");
}

TEST_F(PostgreSQLEngineTest, AStopAtAnyMomentOfReadingSparesTheUsersTransaction)
{
    execute("BEGIN; INSERT INTO t VALUES (2)");
    for (int round = 0; round < 200; ++round) {
        std::stop_source stop;
        const auto reading = engine->executeOwnQuery("SELECT count(*) FROM t", stop.get_token());
        // The delay grows from 0 to 199 * 20 = 3980 microseconds, so that stops fall before,
        // during and after the query.
        std::this_thread::sleep_for(std::chrono::microseconds(round * 20));
        stop.request_stop();
        // The reading may finish or be cancelled, depending on the moment. Either is right, so the
        // outcome is dropped.
        failureOf([&] { wait(reading); });
        // Counts the committed row and the uncommitted one. It would be 1 after a rollback, and an
        // error in a failed transaction.
        ASSERT_EQ(cell("SELECT count(*) FROM t"), "2") << round;
    }
    execute("COMMIT");
    EXPECT_EQ(committedIds(), "1,2");
}

TEST_F(PostgreSQLEngineTest, APageDoesNotWaitForItsCountWhichGivesWayToWhatComesNext)
{
    const auto isCounting = [this] { return isSleeping(); };
    // Runs once without a transaction and once inside the user's own, which the cancelled count
    // and the failing page must leave intact.
    for (const QString before : { "SELECT 1", "BEGIN; INSERT INTO t VALUES (2)" }) {
        execute(before);
        std::stop_source stop;
        // The count sleeps for ten minutes, so a page that waited for it would not arrive within
        // the test.
        const PageQuery query { "SELECT * FROM t", "SELECT count(*) FROM t, pg_sleep(600)" };
        const PageAnswers slow = engine->executePage(query, stop.get_token());
        EXPECT_GT(wait(slow.page).rowCount, 0);
        EXPECT_TRUE(eventually(isCounting));
        const auto next = requestFor(RequestOwner::user, [this] { return engine->execute("SELECT 5"); });
        stop.request_stop();
        EXPECT_EQ(wait(next).value(0, 0), Value::integer(5));
        EXPECT_EQ(failureOf([&] { wait(slow.count); }), "Query was cancelled");
        EXPECT_TRUE(eventually([&] { return !isCounting(); }));

        // Each gets its own, and stored order does not hold up the count.
        const PageAnswers first = engine->executePage({ "SELECT 1", "SELECT 10 + count(*) FROM t" });
        const PageAnswers second
            = engine->executePage({ "SELECT current_setting('enable_indexscan')",
                                    "SELECT current_setting('enable_indexscan')", SchemaTableKind::table });
        // 10 is added to tell this count from the other one. Outside a transaction t has one row
        // and gives 11; inside, the uncommitted row makes it 12.
        EXPECT_EQ(wait(first.count).value(0, 0), Value::integer(before == "SELECT 1" ? 11 : 12));
        // Naming the kind of table makes the page run with index scans switched off, to get rows
        // in stored order. The count that belongs to it must still have them on.
        EXPECT_EQ(wait(second.page).value(0, 0), Value::text("off"));
        EXPECT_EQ(wait(second.count).value(0, 0), Value::text("on"));
        EXPECT_NE(failureOf([&] { wait(engine->executePage({ "SELECT 1 / 0", "SELECT 1" }).page); }), "");
    }
    execute("COMMIT");
    EXPECT_EQ(committedIds(), "1,2");
}

TEST_F(PostgreSQLEngineTest, ACommitMayBeLargerThanWhatTheLineHoldsInBothDirections)
{
    execute("CREATE TABLE texts (id serial, body text)");
    QList<TransactionStatement> statements;
    for (int row = 0; row < 60; ++row) {
        // Sixty rows of a million bytes go out, and RETURNING * sends them back. If the client
        // wrote everything before it read anything, the buffers in both directions would fill up
        // and each side would wait for the other.
        const QString sql = "INSERT INTO texts (body) VALUES ('" + QString(1'000'000, 'x') + "')";
        statements.append({ .sql = sql, .storedRow = std::make_shared<StoredRow>("RETURNING *") });
    }
    wait(engine->executeTransaction(statements));
    // The serial column numbers the rows, so 60 shows that the last statement got its own stored
    // row and not that of another.
    EXPECT_EQ(statements.last().storedRow->answer.load()->value(0, 0), Value::integer(60));
    EXPECT_EQ(cell("SELECT sum(length(body)) FROM texts"), "60000000");
}

TEST_F(PostgreSQLEngineTest, ARowThatIsLeftAsItWasIsToBlameWhateverFollowsInItsCommit)
{
    // The trigger returns NULL, which makes PostgreSQL skip the update without an error. The
    // cascade lets the deletion of the parent take the child along.
    execute("CREATE TABLE child (id int PRIMARY KEY, parent int REFERENCES t ON DELETE CASCADE); "
            "INSERT INTO child VALUES (7, 1); "
            "CREATE FUNCTION keep() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END'; "
            "CREATE TRIGGER keep BEFORE UPDATE ON child FOR EACH ROW EXECUTE FUNCTION keep()");
    const ShownCells shown { "SELECT id FROM child WHERE id = 7 FOR UPDATE",
                             { { Value::integer(7), Value::integer(7) } } };
    // The second statement deletes row 7 by the cascade. A check made after both would find the
    // row missing, so the blame has to be settled from what the first statement did.
    const QList<TransactionStatement> statements {
        { .sql = "UPDATE child SET id = 7 WHERE id = 7",
          .expectedRowCount = 1,
          .shownCells = shown,
          .rowName = "Row id = 7",
          .storedRow = std::make_shared<StoredRow>("RETURNING *") },
        { .sql = "DELETE FROM t WHERE id = 1", .expectedRowCount = 1, .rowName = "Row id = 1" },
    };
    EXPECT_THAT(failureOf([&] { wait(engine->executeTransaction(statements)); }).toStdString(),
                HasSubstr("Row id = 7: The database has left this row as it was"));
    EXPECT_EQ(committedIds(), "1");
}

TEST_F(PostgreSQLEngineTest, KeepsNothingOfATransactionThatFailsAtItsCommit)
{
    // The deferred constraint is checked at COMMIT, so both inserts succeed and the failure comes
    // from the commit itself.
    execute("CREATE TABLE child (id int REFERENCES t DEFERRABLE INITIALLY DEFERRED)");
    const QList<TransactionStatement> statements { { "INSERT INTO t VALUES (2)", 1 },
                                                   { "INSERT INTO child VALUES (9)" } };
    EXPECT_THAT(failureOf([&] { wait(engine->executeTransaction(statements)); }).toStdString(),
                HasSubstr("foreign key"));
    // A transaction left open by the failure would be refused here. Row 2 is missing from the
    // result below, as it went with the failed commit.
    wait(engine->executeTransaction({ { "INSERT INTO t VALUES (3), (4)", 2 } }));
    EXPECT_EQ(committedIds(), "1,3,4");
}

TEST_F(PostgreSQLEngineTest, AStopOrAFailureAfterACommitOfTheStatementItselfSaysSo)
{
    const QString block = "DO $$ BEGIN INSERT INTO t VALUES (2); %1 PERFORM pg_sleep(600); END $$";
    for (const auto &[commit, message] :
         { std::pair("", "Query was cancelled"),
           std::pair("COMMIT;", "Query was cancelled. It may already have saved changes, and these stay.") }) {
        std::stop_source stop;
        const auto running = engine->executeStatements(block.arg(commit), stop.get_token());
        ASSERT_TRUE(eventually([&] { return isSleeping(); }));
        stop.request_stop();
        EXPECT_EQ(failureOf([&] { wait(running); }), message);
    }
    // Row 2 was kept once, by the block with the COMMIT. Had the first block kept it too, the
    // second would have failed on the primary key before its sleep.
    EXPECT_EQ(committedIds(), "1,2");
    EXPECT_THAT(failureOfRunning("DO $$ BEGIN COMMIT; PERFORM missing(); END $$"),
                HasSubstr("It may already have saved changes, and these stay.\nERROR"));
    // The procedure does not exist, so nothing of it can have run and the warning would be wrong.
    EXPECT_THAT(failureOfRunning("CALL missing()"), Not(HasSubstr("saved")));
    for (const auto &[commit, mayHaveSaved] : { std::pair { "", false }, { "COMMIT;", true } }) {
        // The same name gets a new body in the second round, while the CALL stays the same text.
        // The warning therefore has to follow the body as it is now, and the quoted name with its
        // schema has to be understood.
        execute(QString("CREATE OR REPLACE PROCEDURE \"Tidy\"() LANGUAGE plpgsql AS "
                        "'BEGIN INSERT INTO t VALUES (7); %1 PERFORM 1 / 0; END'")
                    .arg(commit));
        EXPECT_EQ(QString::fromStdString(failureOfRunning("CALL public.\"Tidy\"()")).contains("may already have saved"),
                  mayHaveSaved)
            << commit;
    }
}

TEST_F(PostgreSQLEngineTest, TheServersWarningComesBeforeOurOwn)
{
    // The script has one result that is not shown, the SELECT's, which adds the engine's own
    // warning behind the server's.
    EXPECT_EQ(wait(engine->execute("SELECT 1; DO $$ BEGIN RAISE WARNING 'careful'; END $$")).warnings.text(),
              "2 warnings: careful; 1 result not shown");
}

TEST_F(PostgreSQLEngineTest, DisconnectingEndsWhatRunsOnTheServer)
{
    const auto sleeping = engine->execute("SELECT pg_sleep(600)");
    ASSERT_TRUE(eventually([&] { return isSleeping(); }));
    wait(engine->disconnect());
    EXPECT_EQ(failureOf([&] { wait(sleeping); }), "Query was cancelled");
    // Asked once and without polling: when disconnect is done, the statement has to be gone from
    // the server already.
    EXPECT_FALSE(isSleeping());
    EXPECT_EQ(failureOfRunning("SELECT 1"), "Not connected to database");
    // With no connection there is nothing to roll back, and the call has to end without an error.
    wait(engine->rollback());
}

TEST_F(PostgreSQLEngineTest, ReportsALostConnectionUntilItIsOpenedAgain)
{
    EXPECT_THAT(failureOfRunning("SELECT pg_terminate_backend(pg_backend_pid())"), HasSubstr("terminating connection"));
    // The engine does not reconnect by itself, since settings and an open transaction went with
    // the session. The user has to ask for a new one.
    EXPECT_THAT(failureOfRunning("SELECT 1"), HasSubstr("The connection is lost. Connect again to go on."));
    wait(engine->connect());
    EXPECT_EQ(cell("SELECT 1"), "1");
}

TEST_F(PostgreSQLEngineTest, CopiesFromOneSnapshotInAFormThatNoSettingChanges)
{
    using namespace std::chrono_literals;
    // Each of these settings changes how one of the values below is written. The expected texts
    // are in a fixed form, so they fail if any setting gets through.
    execute("SET DateStyle = German; SET TimeZone = 'Asia/Tokyo'; SET IntervalStyle = iso_8601; SET extra_float_digits "
            "= -5");
    const QString sql = "SELECT 1.50, timestamptz '2024-05-01 12:00Z', interval '1 day', pi(), count(*) FROM t";
    const QList expected { Value::text("1.50"), Value::text("2024-05-01 12:00:00+00"), Value::text("1 day"),
                           Value::decimal("3.141592653589793"), Value::integer(1) };
    EXPECT_EQ(wait(engine->executeReadOnlyPreservingNumerics(sql)).rows->values(0), expected);

    wait(engine->beginReadOnlySnapshot(60s, -5ms));
    // The negative limit for locks arrives as 1 ms. In PostgreSQL 0 would switch the limit off,
    // the opposite of a time that has run out.
    EXPECT_EQ(cell("SELECT current_setting('statement_timeout') || current_setting('lock_timeout')"), "1min1ms");
    query(database, "INSERT INTO t VALUES (2)");
    // The row added from outside in between is not counted: the last value is still 1, as all
    // reading sees one snapshot.
    EXPECT_EQ(wait(engine->queryPreservingNumerics(sql)).rows->values(0), expected);
    EXPECT_THAT(failureOf([&] { wait(engine->executeCommand("DELETE FROM t")); }).toStdString(),
                HasSubstr("read-only"));
    wait(engine->rollback());

    // 100,000 hours are 360,000,000,000 ms, beyond the 2,147,483,647 that the setting can hold, so
    // the snapshot must fail.
    EXPECT_NE(failureOf([&] { wait(engine->beginReadOnlySnapshot(1s, 100'000h)); }), "");
    // The date comes in the German form again, so neither the finished snapshot nor the failed one
    // has touched the user's settings.
    EXPECT_EQ(cell("SELECT date '2024-05-01'"), "01.05.2024");
}

TEST_F(PostgreSQLEngineTest, SaysThatAFailureEndsTheTransactionWheneverThatBegan)
{
    const auto other = connectedEngine(database);
    query(database, "INSERT INTO t VALUES (2)");
    // The session whose timeout runs out first looks for the deadlock and is the one to fail. 100
    // ms here against an hour in the other session makes sure that it is this engine.
    execute("SET deadlock_timeout = '100ms'");
    wait(other->execute("SET deadlock_timeout = '1h'"));
    wait(other->execute("BEGIN; DELETE FROM t WHERE id = 2"));
    execute("BEGIN; DELETE FROM t WHERE id = 1");
    const auto waiting = other->execute("DELETE FROM t WHERE id = 1");
    // The other session has to be waiting for row 1 before this one asks for row 2. Only then does
    // the second request close the circle.
    EXPECT_TRUE(
        eventually([this] { return query(database, "SELECT count(*) FROM pg_locks WHERE NOT granted") != "0"; }));
    EXPECT_THAT(
        failureOfRunning("DELETE FROM t WHERE id = 2"),
        testing::AllOf(HasSubstr("deadlock"), HasSubstr("rolls back the whole transaction: end it with ROLLBACK")));
    // The failure has released the lock on row 1, so the other DELETE goes through.
    wait(waiting);
    EXPECT_THAT(failureOfRunning("SELECT 1"), testing::Not(HasSubstr("whole transaction"))) << "the server says it";
    execute("ROLLBACK");
    EXPECT_THAT(failureOfRunning("SELECT 1 / 0"), testing::Not(HasSubstr("transaction")));
}

TEST_F(PostgreSQLEngineTest, NeverCallsAFailedTransactionCommitted)
{
    wait(engine->begin());
    wait(engine->executeCommand("INSERT INTO t VALUES (2)"));
    wait(engine->commit());

    wait(engine->begin());
    wait(engine->executeCommand("INSERT INTO t VALUES (3)"));
    failureOfRunning("SELECT 1 / 0");
    // PostgreSQL answers the COMMIT of a failed transaction with a rollback and reports no error.
    // The engine has to turn that into a failure, or row 3 would seem saved.
    EXPECT_NE(failureOf([&] { wait(engine->commit()); }), "");
    EXPECT_EQ(committedIds(), "1,2");

    // The ending has to be recognized behind a comment, in lower case, as END, before a further
    // statement and as PREPARE TRANSACTION. In the third script, the DELETE after the COMMIT must
    // leave the rows untouched as well.
    for (const QString ending :
         { "COMMIT", "/* done */ end work;", "COMMIT; DELETE FROM t", "PREPARE TRANSACTION 'x'" }) {
        failureOfRunning("BEGIN; INSERT INTO t VALUES (3); SELECT 1 / 0");
        EXPECT_THAT(failureOfRunning(ending), HasSubstr("Nothing was saved")) << ending;
        EXPECT_FALSE(engine->hasOpenTransaction()) << ending;
        EXPECT_EQ(committedIds(), "1,2") << ending;
    }
    failureOfRunning("BEGIN; SELECT 1 / 0");
    // The ROLLBACK ends the failed transaction openly, and the COMMIT belongs to a new one that is
    // fine, so there is nothing to report.
    EXPECT_EQ(failureOfRunning("ROLLBACK; BEGIN; COMMIT"), "");
}
