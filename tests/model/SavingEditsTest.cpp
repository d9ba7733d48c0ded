/*
 * Checks against running databases that the edits held in a PendingChanges reach exactly the rows
 * and values that were meant, or are refused as a whole. A test makes a table, loads it with its
 * schema, records edits by row and column index, and passes the statements to executeTransaction.
 * After a success noteSaved makes the edits the new starting point; after a refusal noteRefused
 * takes in the rows read anew. What was stored in another form than typed is asked for between the
 * transaction and noteSaved. The table is then read with database.query, whose answer is compared
 * as text.
 */
#include "model/editing/PendingChanges.h"
#include "support/MariaDBServer.h"
#include "support/SQLTestDatabase.h"

namespace {

using Value = DatabaseValue;

// A table layout with two keys that nearly coincide. The strings are pieces of SQL that go into
// the statements as they stand, so texts bring their own quotes and an expression such as
// decode(...) works as well.
struct KeyCase {
    QString columns;
    /// Two keys, in the server's own words, that a careless literal would confuse or miss.
    QString meant, neighbour;
    // The column list of the primary key, which may run in another order than the table, as "l, k"
    // does.
    QString key = "k";
};

// The shared cases come first, followed by those for types or spellings of one engine. In each
// pair a detour through the wrong type would join the keys or lose one: 9223372036854775807 and
// 9223372036854775806, for example, are the same number once they have been a double.
QList<KeyCase> keyCases(DatabaseType type)
{
    const QList<KeyCase> everywhere {
        { "k BIGINT", "9223372036854775807", "9223372036854775806" },
        { "k DOUBLE PRECISION", "0.30000000000000004", "0.3" },
        { "k VARCHAR(40)", "'x'' OR ''1''=''1'", "'x'" },
        { "k VARCHAR(40), l INTEGER", "'é\"`', 1", "'é\"`', 2", "l, k" },
    };
    switch (type) {
    case DatabaseType::postgresql:
        // The key \' OR 1=1 -- is dangerous where a backslash escapes: written as '\'' OR 1=1 --
        // ', the text would end after its second quote and the condition would hold for every row.
        // In the last case only the BOOLEAN is sure to tell the keys apart to a reader, since the
        // UUIDs are made by the server.
        return everywhere
            + QList<KeyCase> {
                  { "k NUMERIC(30)", "12345678901234567891", "12345678901234567892" },
                  { "k NUMERIC(30)", "10000000000000000000", "10000000000000000001" },
                  { "k NUMERIC", "'NaN'", "0" },
                  { "k REAL", "0.1", "0.2" },
                  { "k TIMESTAMP", "'2024-05-01 12:30:00.000001'", "'2024-05-01 12:30:00'" },
                  { "k TIMESTAMPTZ", "'2024-05-01 12:30:00.25+02'", "'2024-05-01 12:30:00+02'" },
                  { "k DATE", "'2024-05-01'", "'2024-04-30'" },
                  { "k BYTEA", "decode('00275cff', 'hex')", "decode('00275cfe', 'hex')" },
                  { "k TEXT", R"($$\' OR 1=1 -- $$)", "''" },
                  { "k UUID, l BOOLEAN", "gen_random_uuid(), TRUE", "gen_random_uuid(), FALSE", "k, l" },
              };
    case DatabaseType::mysql:
        // The two DECIMAL(40, 30) keys differ only in their last decimal, far beyond what a double
        // can hold. A FLOAT 0.1 is not equal to the decimal 0.1, so a plain k = 0.1 would find no
        // row. The BIT(64) key with every bit set does not fit into a signed 64-bit integer.
        return everywhere
            + QList<KeyCase> {
                  { "k DECIMAL(30)", "12345678901234567891", "12345678901234567892" },
                  { "k DECIMAL(30)", "10000000000000000000", "10000000000000000001" },
                  { "k DECIMAL(40, 30)", "0.00001", "0.000010000000000000000000000001" },
                  { "k BIGINT UNSIGNED", "18446744073709551615", "18446744073709551614" },
                  { "k DATETIME(6)", "'2024-05-01 12:30:00.000001'", "'2024-05-01 12:30:00'" },
                  { "k DATE", "'2024-05-01'", "'2024-04-30'" },
                  { "k VARBINARY(8)", "x'00275cff'", "x'00275cfe'" },
                  { "k VARCHAR(40)", R"('\\'' OR 1=1 -- ')", "''" },
                  { "k VARCHAR(40)", R"('a\0b')", "'a'" },
                  { "k BIT(1)", "1", "0" },
                  { "k BIT(64)", "18446744073709551615", "0" },
                  { "k BIT(64)", "18446744073709551615", "18446744073709551614" },
                  { "k FLOAT", "0.1", "0.2" },
                  { "k FLOAT(20, 10)", "0.1", "0.2" },
                  { "k VARCHAR(40) CHARSET latin1", R"('é\\')", R"('é\\\\')" },
                  { "k VARCHAR(40) COLLATE utf8mb4_unicode_ci", R"('\\\\')", R"('\\')" },
              };
    default:
        // A column without a type may hold 1 and '1' side by side as two keys, so the literal has
        // to keep the storage class. 9e999 overflows to infinity, for which SQLite has no word of
        // its own, and char(0) puts a zero character into the middle of a text.
        return everywhere
            + QList<KeyCase> {
                  { "k TEXT", "'12345678901234567891'", "'12345678901234567892'" },
                  { "k", "1", "'1'" },
                  { "k REAL", "9e999", "1e308" },
                  { "k DATETIME", "'2024-05-01 12:30:00.25'", "'2024-05-01 12:30:00'" },
                  { "k BLOB", "x'00275cff'", "x'00275cfe'" },
                  { "k TEXT", R"('\'' OR 1=1 -- ')", "''" },
                  { "k TEXT", "'a' || char(0) || 'b'", "'a'" },
              };
    }
}

// A value as a user types it into a column of that type. Unless it is refused, the server has to
// give back the very same text, so typed must already be in the form in which the server writes
// it, such as 1 day for an interval.
struct TypedCase {
    QString type, typed;
    bool isRefused = false;
};

QList<TypedCase> typedCases(DatabaseType type)
{
    switch (type) {
    case DatabaseType::postgresql:
        // json keeps its text, so the double space and the repeated key must survive, whereas the
        // jsonb cases are already in normal form. print_code and json_text are domains over text,
        // which the test has to create first: 007 must not become 7 there, nor the object gain
        // spaces.
        return { { "json", R"({"b": 1,  "a": 2, "a": 3})" },
                 { "jsonb", R"({"a": "\\"})" },
                 { "jsonb[]", R"({1,"{\"a\": 2}"})" },
                 { "integer[]", "{1,NULL}" },
                 { "bit(1)", "1" },
                 { "bit(4)", "0010" },
                 { "bit varying", "0010" },
                 { "interval", "1 day" },
                 { "point", "(1,2)" },
                 { "money", "$1.50" },
                 { "timestamp", "2024-05-01 12:30:00.25" },
                 { "print_code", "007" },
                 { "json_text", R"({"b":1,"a":2})" },
                 { "integer", "many", true },
                 { "varchar(3)", "long", true } };
    case DatabaseType::mysql:
        // MySQL keeps JSON in a form of its own, MariaDB as text.
        return { { "json", MariaDBServer::isMySQL() ? R"({"a": "\\", "b": 1})" : R"({"b": 1,  "a": "\\"})" },
                 { "text", R"(C:\new\0)" },
                 { "integer", "many", true },
                 { "tinyint", "300", true },
                 { "date", "tomorrow", true },
                 { "varchar(3)", "long", true },
                 { "varchar(3) CHARSET latin1", "🐘", true } };
    // SQLite stores many in an integer column as a text, so this list has no refused case.
    default: return { { "json", R"({"b": 1,  "a": 2})" }, { "text", "007" }, { "integer", "many" } };
    }
}

// Gives each test a database and a builder for the engine in GetParam(). load takes a table in,
// save expects success, and refusalOf is for attempts that may fail and need the rows read anew.
class SavingEdits : public testing::TestWithParam<DatabaseType> {
protected:
    // The schema is fetched on each call, because tests drop and recreate tables in loops. ORDER
    // BY 1 sorts by the first column and so fixes the row indices that the tests use. The table
    // must exist, since the result of find is dereferenced at once.
    PendingChanges load(const QString &name)
    {
        const SchemaInfo schema = wait(database.engine->fetchSchema());
        const QString sql = "SELECT * FROM " + builder.quoteIdentifier(name) + " ORDER BY 1";
        return { *schema.find(database.schema(), name), wait(database.engine->executeOwnQuery(sql)), GetParam(), true };
    }

    // A failing transaction has to leave this method before noteSaved, or the object would take
    // unsaved edits for stored ones.
    void save(PendingChanges &changes)
    {
        wait(database.engine->executeTransaction(changes.send()));
        changes.noteSaved();
    }

    /// Saves them, or shows what the table holds now.
    QString refusalOf(PendingChanges &changes)
    {
        // Each call sends the changes again, so calling this twice in a row is a retry, judged by
        // what the refusal before it has read. news is replaced only on a refusal and keeps its
        // old lines after a success.
        const QString failure = failureOf([&] { wait(database.engine->executeTransaction(changes.send())); });
        if (failure.isEmpty())
            changes.noteSaved();
        else
            news = changes.noteRefused(wait(database.engine->executeOwnQuery(changes.refusedRowsQuery())));
        return failure;
    }

    SQLTestDatabase database { GetParam() };
    const SQLMutationBuilder builder { GetParam() };
    QStringList news;
};

}

INSTANTIATE_FOR_SQL_ENGINES(SavingEdits);

// The marks 1 and 20 let the sum tell which row was hit. After the edit 3 + 20 gives 23, after the
// deletion 20 is left, and with the row put back it is 21. Had the edit gone to the neighbour, the
// first sum would be 4, and 6 if it had gone to both.
TEST_P(SavingEdits, ChangesExactlyTheRowThatIsMeant)
{
    // Settings under which a backslash and a time without a zone mean something else, digits go missing, and the server
    // writes a zone that it reads as another one.
    if (GetParam() == DatabaseType::postgresql) {
        wait(database.engine->execute("SET standard_conforming_strings = off; SET TIME ZONE 'Asia/Shanghai';"
                                      "SET DateStyle = 'SQL, DMY'; SET extra_float_digits = -5"));
    }
    if (GetParam() == DatabaseType::mysql)
        wait(database.engine->execute("SET sql_mode = 'NO_BACKSLASH_ESCAPES,ANSI_QUOTES'"));

    for (const auto &[columns, meant, neighbour, key] : keyCases(GetParam())) {
        SCOPED_TRACE((columns + " = " + meant).toStdString());
        // original is a copy made by the server, so the last comparison does not depend on how
        // this program reads or writes a value.
        database.query(QString("DROP TABLE IF EXISTS t; DROP TABLE IF EXISTS original;"
                               "CREATE TABLE t (mark INTEGER, %1, PRIMARY KEY (%2));"
                               "INSERT INTO t VALUES (1, %3), (20, %4); CREATE TABLE original AS SELECT * FROM t")
                           .arg(columns, key, meant, neighbour));
        PendingChanges changes = load("t");
        // Taken before the first edit, because the row is put back from these values after its
        // deletion. Row 0 is the one with mark 1, as load sorts by mark.
        const QList<Value> original = changes.loaded().rows->values(0);
        const auto saveAndSum = [&] {
            EXPECT_EQ(failureOf([&] { save(changes); }), "");
            return database.query("SELECT SUM(mark) FROM t");
        };

        // The same object is used for the steps that follow. Each builds on the noteSaved before
        // it: the deletion has to expect mark 3, not the 1 that was loaded.
        changes.setValue(0, 0, Value::integer(3));
        EXPECT_EQ(saveAndSum(), "23");

        changes.deleteRows({ 0 });
        EXPECT_EQ(saveAndSum(), "20");

        const qsizetype added = changes.addRow().value();
        for (int column = 0; column < changes.columns().size(); ++column)
            changes.setValue(added, column, original[column]);
        EXPECT_EQ(saveAndSum(), "21");
        // EXCEPT leaves the rows of t that original lacks. A single digit or character lost on the
        // way out of the database and back would make this 1.
        EXPECT_EQ(database.query("SELECT COUNT(*) FROM (SELECT * FROM t EXCEPT SELECT * FROM original) other"), "0");
    }
}

TEST_P(SavingEdits, WhatIsTypedIsSavedAsTypedOrRefused)
{
    if (GetParam() == DatabaseType::postgresql)
        database.query("CREATE DOMAIN print_code AS text; CREATE DOMAIN json_text AS text");
    // Without a strict mode the server makes a value fit, and only warns.
    if (GetParam() == DatabaseType::mysql)
        wait(database.engine->execute("SET sql_mode = ''"));

    for (const auto &[type, typed, isRefused] : typedCases(GetParam())) {
        SCOPED_TRACE(type + ' ' + typed);
        database.query("DROP TABLE IF EXISTS t; CREATE TABLE t (k INT PRIMARY KEY, v " + type
                       + "); INSERT INTO t (k) VALUES (1)");
        PendingChanges changes = load("t");
        // The text is parsed by the data type of the column, so the case covers the parsing as
        // well as the literal that is sent.
        changes.setValue(0, 1, Value::parse(typed, changes.tableInfo().column("v")->dataType));
        const QString failure = failureOf([&] { save(changes); });
        EXPECT_EQ(!failure.isEmpty(), isRefused) << failure;
        // The INSERT names only k, so after a refusal v is still NULL, which query gives back as
        // an empty text.
        EXPECT_EQ(database.query("SELECT v FROM t"), isRefused ? "" : typed);
    }
}

TEST_P(SavingEdits, AKeyThatArrivesRoundedFindsNoOtherRow)
{
    // MySQL sends six digits of a FLOAT, which makes the first two keys look alike.
    database.query("CREATE TABLE t (mark INT, k FLOAT PRIMARY KEY);"
                   "INSERT INTO t VALUES (1, 1234567), (20, 1234570), (300, 7654321)");
    PendingChanges changes = load("t");
    // Row 2 is the one with mark 300. No other key looks like its own, so this deletion has to
    // succeed.
    changes.deleteRows({ 2 });
    save(changes);
    changes.deleteRows({ 0 });
    // Either outcome is accepted: the right row goes, which leaves 20, or the deletion is refused
    // and 1 + 20 stays. A sum of 1 would mean that the row with the similar key was deleted.
    const bool isRefused = !failureOf([&] { save(changes); }).isEmpty();
    EXPECT_EQ(database.query("SELECT SUM(mark) FROM t"), isRefused ? "21" : "20");
}

TEST(SavingEditsInMySQL, AnHourThatIsShownTwiceHidesNoRowBehindAnother)
{
    // A zone in which the hour from two to three came twice on 2024-10-27.
    const SQLTestDatabase database(
        DatabaseType::mysql,
        "REPLACE INTO mysql.time_zone VALUES (9001, 'N'); REPLACE INTO mysql.time_zone_name VALUES ('Test/Back', 9001);"
        "REPLACE INTO mysql.time_zone_transition_type VALUES (9001, 0, 7200, 1, 'S'), (9001, 1, 3600, 0, 'W');"
        "REPLACE INTO mysql.time_zone_transition VALUES (9001, 1711846800, 0), (9001, 1729990800, 1);"
        "CREATE TABLE t (mark INT, k TIMESTAMP(3) PRIMARY KEY);"
        "INSERT INTO t VALUES (1, '2024-10-27 00:30:00'), (20, '2024-10-27 01:30:00'), (300, '2024-10-27 02:30:00'),"
        "(4000, '1970-01-01 00:00:01'), (50000, '2038-01-19 03:14:07')");
    wait(database.engine->execute("SET time_zone = 'Test/Back'"));
    const TableInfo table = *wait(database.engine->fetchSchema()).find(database.schema(), "t");
    const QueryResult loaded = wait(database.engine->executeOwnQuery("SELECT * FROM t ORDER BY mark"));
    // Taken as UTC, the first two times lie on either side of 01:00, when the offset falls from
    // 7200 to 3600 seconds. So 00:30 and 01:30 both read 02:30 in this zone. Without that equality
    // the loop below would prove nothing.
    ASSERT_EQ(loaded.value(0, 1), loaded.value(1, 1));
    // Each pass starts from the same loaded result with a fresh object, so no refusal carries
    // over. Rows 0 and 1 cannot be told apart and must be refused; the others go, although the
    // last two lie at the very ends of what a TIMESTAMP can hold. That leaves 1 + 20.
    for (int row = 0; row < 5; ++row) {
        PendingChanges changes(table, loaded, DatabaseType::mysql, true);
        changes.deleteRows({ row });
        const QString failure
            = failureOf([&] { wait(database.engine->executeTransaction(changes.buildStatements())); });
        EXPECT_EQ(failure.isEmpty(), row > 1) << row << failure;
    }
    EXPECT_EQ(database.query("SELECT SUM(mark) FROM t"), "21");
}

TEST(SavingEditsInSQLite, ATextThatIsNotUTF8IsBytesAndFindsItsOwnRow)
{
    // The second key is what the first would become as a text.
    const SQLTestDatabase database(DatabaseType::sqlite,
                                   "CREATE TABLE t (mark INT, k TEXT PRIMARY KEY);"
                                   "INSERT INTO t VALUES (1, CAST(x'e9' AS TEXT)), (20, char(65533))");
    const QueryResult loaded = wait(database.engine->execute("SELECT * FROM t ORDER BY mark"));
    // The byte E9 alone is not a complete UTF-8 sequence, so it has to arrive as data and not as a
    // text with a replacement character.
    EXPECT_EQ(loaded.value(0, 1), Value::data("\xE9"));
    PendingChanges changes(*wait(database.engine->fetchSchema()).find("main", "t"), loaded, DatabaseType::sqlite, true);
    // Searched for as a text, the key would match the other row and the sum would be 1 + 3. The
    // expected 23 is 3 + 20.
    changes.setValue(0, 0, Value::integer(3));
    wait(database.engine->executeTransaction(changes.buildStatements()));
    EXPECT_EQ(database.query("SELECT SUM(mark) FROM t"), "23");
}

TEST(SavingEditsInSQLite, NoOtherRowGivesWayToAnEdit)
{
    // A trigger may still replace rows of its own.
    const SQLTestDatabase database(DatabaseType::sqlite, R"(
        CREATE TABLE log (k INTEGER PRIMARY KEY, word TEXT);
        CREATE TABLE "a ""t" (k INTEGER PRIMARY KEY, word TEXT UNIQUE ON CONFLICT REPLACE);
        CREATE TABLE b (k INTEGER PRIMARY KEY, word TEXT UNIQUE ON CONFLICT IGNORE);
        CREATE TABLE c (k INTEGER PRIMARY KEY, word TEXT UNIQUE);
        CREATE TRIGGER t AFTER UPDATE ON c BEGIN INSERT OR REPLACE INTO log VALUES (1, new.word); END;
        INSERT INTO log VALUES (1, 'old');
        INSERT INTO "a ""t" VALUES (1, 'x'), (2, 'y');
        INSERT INTO b VALUES (1, 'x'), (2, 'y');
        INSERT INTO c VALUES (1, 'x'), (2, 'y'))");
    const SchemaInfo schema = wait(database.engine->fetchSchema());
    for (const QString name : { "a \"t", "b", "c" }) {
        const QString table = SQLMutationBuilder(DatabaseType::sqlite).quoteIdentifier(name);
        const auto pending = [&] {
            return PendingChanges(*schema.find("main", name), wait(database.engine->execute("SELECT * FROM " + table)),
                                  DatabaseType::sqlite, true);
        };
        // Each object starts from the rows 1x and 2y. The edit and the addition both claim the
        // word y, which row 2 holds. Left to the clauses of the tables, REPLACE would delete row 2
        // and IGNORE would drop the change without an error, so the statements have to bring a
        // conflict rule of their own.
        PendingChanges edit = pending(), addition = pending(), harmless = pending();
        edit.setValue(0, 1, Value::text("y"));
        addition.setValue(*addition.addRow(), 1, Value::text("y"));
        harmless.setValue(0, 1, Value::text("z"));
        for (const PendingChanges &refused : { edit, addition }) {
            const QString message
                = failureOf([&] { wait(database.engine->executeTransaction(refused.buildStatements())); });
            EXPECT_TRUE(message.contains("UNIQUE constraint failed")) << message;
        }
        wait(database.engine->executeTransaction(harmless.buildStatements()));
        // Shows two things at once: the refused attempts have left nothing behind, and an edit
        // without a conflict still works.
        EXPECT_EQ(database.query("SELECT group_concat(k || word) FROM " + table), "1z,2y");
    }
    // SQLite applies the conflict clause of an outer statement to the statements of its triggers
    // too. With UPDATE OR ABORT on c, the trigger's INSERT OR REPLACE would fail on the row that
    // log already holds; z shows that it could replace it.
    EXPECT_EQ(database.query("SELECT word FROM log"), "z");
}

TEST_P(SavingEdits, AwkwardNamesWorkAndAnEmptyRowTakesTheDefaults)
{
    const QString name = R"(a "b" `c`.d')";
    const QString quoted = builder.quoteIdentifier(name);
    // The same awkward name serves for the table and its column, so quoting is tested in both
    // places.
    database.query(
        QString("CREATE TABLE %1 (%1 INT DEFAULT 7 PRIMARY KEY); INSERT INTO %1 VALUES (1), (2)").arg(quoted));
    PendingChanges changes = load(name);
    changes.deleteRows({ 0 });
    changes.setValue(1, 0, Value::integer(50));
    // No cell of this row is set, so the INSERT has no value to name and the key takes its
    // default. The sum is 50 from the edited row plus 7.
    changes.addRow();
    save(changes);
    EXPECT_EQ(database.query(QString("SELECT SUM(%1) FROM %1").arg(quoted)), "57");
}

TEST_P(SavingEdits, AnEditIsRefusedOnlyForItsOwnCellWhichIsThenReadAnew)
{
    database.query("CREATE TABLE t (k INT PRIMARY KEY, phone TEXT, visits INT DEFAULT 0);"
                   "INSERT INTO t (k, phone) VALUES (1, NULL), (2, 'shown')");
    PendingChanges changes = load("t");
    for (const int row : { 0, 1 })
        changes.setValue(row, 1, Value::text("mine"));
    changes.setValue(0, 2, Value::integer(100));
    // The other program changes visits in the row where only phone is edited, and phone in the row
    // where phone is edited too. Only the second change is a conflict.
    database.query("UPDATE t SET visits = 1 WHERE k = 2; UPDATE t SET phone = 'theirs' WHERE k = 1");
    EXPECT_THAT(refusalOf(changes).toStdString(), testing::HasSubstr(R"(Row k = 1: The value in "phone" was changed)"));
    EXPECT_THAT(news, testing::ElementsAre(R"(Row k = 1: "phone" holds theirs now)"));
    EXPECT_EQ(database.query("SELECT phone FROM t WHERE k = 2"), "shown");
    // The refusal replaces what counts as loaded, including visits of the other row, which is
    // taken over without a word in news. The user's own text stays as the pending value.
    EXPECT_EQ(changes.loaded().value(0, 1), Value::text("theirs"));
    EXPECT_EQ(changes.loaded().value(1, 2), Value::integer(1));
    EXPECT_EQ(changes.value(0, 1), Value::text("mine"));

    // The user has seen that this cell does not stand still. Of the others they have not.
    database.query("UPDATE t SET phone = 'theirs again' WHERE k = 1; UPDATE t SET phone = 'theirs' WHERE k = 2");
    EXPECT_THAT(refusalOf(changes).toStdString(), testing::HasSubstr(R"(Row k = 2: The value in "phone" was changed)"));
    EXPECT_EQ(refusalOf(changes), "");
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t WHERE phone = 'mine'"), "2");
    // 100 is the edit in row 1, and 1 is the other program's change in row 2. Writing back whole
    // rows instead of edited cells would have lost that 1.
    EXPECT_EQ(database.query("SELECT SUM(visits) FROM t"), "101");

    // The save ends the leniency that the earlier refusal brought, so a new edit of the same cell
    // is refused again when the cell has changed.
    changes.setValue(0, 1, Value::text("later"));
    database.query("UPDATE t SET phone = 'theirs'");
    EXPECT_NE(refusalOf(changes), "");

    // An edit that begins anew comes from the value that was seen.
    for (const char *typed : { "theirs", "latest" })
        changes.setValue(0, 1, Value::text(typed));
    // Typing theirs, the value just read, takes the edit back, so latest begins a new one that
    // expects theirs. The refusal before it must not excuse the change to unseen.
    database.query("UPDATE t SET phone = 'unseen'");
    EXPECT_NE(refusalOf(changes), "");
}

TEST_P(SavingEdits, ATableThatLosesAColumnMeanwhileKeepsItsCellsUnderTheirNames)
{
    database.query("CREATE TABLE t (old INT, id INT PRIMARY KEY, boss INT, team INT, word VARCHAR(20));"
                   "INSERT INTO t VALUES (7, 1, 2, 3, 'a'), (7, 2, 3, 3, 'b')");
    PendingChanges changes = load("t");
    changes.setValue(0, 4, Value::text("new"));
    // From now on the columns behind old stand one place further left on the server than in
    // changes.
    database.query("ALTER TABLE t DROP COLUMN old");
    wait(database.engine->executeTransaction(changes.send()));
    // Matched by position, the values read back would be compared with the wrong columns and
    // reported as stored otherwise.
    EXPECT_EQ(changes.storedOtherwise(), QStringList());
    EXPECT_EQ(changes.outcome(wait(database.engine->executeOwnQuery("SELECT * FROM t"))).saved.size(), 1);

    changes.noteSaved();
    // Index 2 still means boss, as at loading, although the third column of the table is team by
    // now.
    changes.setValue(0, 2, Value::integer(9));
    save(changes);
    EXPECT_EQ(database.query("SELECT id FROM t WHERE boss = 9"), "1");
}

TEST_P(SavingEdits, ARefusalNamesTheRowAtFaultByItsKey)
{
    database.query("CREATE TABLE t (k INT, l VARCHAR(9), v SMALLINT CHECK (v < 100), PRIMARY KEY (k, l));"
                   "INSERT INTO t VALUES (7, 'a', 1), (8, 'b', 2), (9, 'c', 3)");
    // Makes a valid change to row k = 7 before the faulty one of the caller, so the message has to
    // find the right one among several statements. MySQL's own "at row 1" counts rows within a
    // statement and would mislead, so it must not appear.
    const auto refusal = [this](const std::function<void(PendingChanges &)> &change) {
        PendingChanges changes = load("t");
        changes.setValue(0, 2, Value::integer(50));
        change(changes);
        const QString message = failureOf([&] { save(changes); });
        EXPECT_FALSE(message.contains("at row")) << message;
        return message;
    };
    // 99999 is too large for a SMALLINT and also breaks the CHECK, which is what stops it in
    // SQLite, where the type sets no range.
    EXPECT_THAT(refusal([](PendingChanges &changes) { changes.setValue(1, 2, Value::integer(99'999)); }).toStdString(),
                testing::HasSubstr("Row k = 8, l = b: "));
    // The key 9, c is already taken, so the insertion fails. A new row has no loaded key and is
    // named by the values typed for it.
    EXPECT_THAT(refusal([](PendingChanges &changes) {
                    const qsizetype row = changes.addRow().value();
                    changes.setValue(row, 0, Value::integer(9));
                    changes.setValue(row, 1, Value::text("c"));
                }).toStdString(),
                testing::HasSubstr("New row k = 9, l = c: "));
    // 1 + 2 + 3: the valid edit to 50 was rolled back both times.
    EXPECT_EQ(database.query("SELECT SUM(v) FROM t"), "6");
}

TEST_P(SavingEdits, NothingIsSavedWhenARowIsGoneMeanwhile)
{
    database.query("CREATE TABLE t (k INT PRIMARY KEY); INSERT INTO t VALUES (1), (2)");
    PendingChanges changes = load("t");
    changes.deleteRows({ 0 });
    changes.setValue(1, 0, Value::integer(50));
    database.query("DELETE FROM t WHERE k = 2");
    EXPECT_TRUE(refusalOf(changes).endsWith("changed or deleted meanwhile. Nothing was saved."));
    EXPECT_THAT(news, testing::ElementsAre("Row k = 2 is gone, so its edits can only be undone"));
    // The deletion of row 1 was valid by itself, so the 1 that is left shows that it was undone
    // with the rest.
    EXPECT_EQ(database.query("SELECT SUM(k) FROM t"), "1");
}

TEST_P(SavingEdits, ADeletionNeedsTheRowToBeAsItWasShown)
{
    const QString types
        = GetParam() == DatabaseType::postgresql ? "n REAL, doc JSON, raw BYTEA" : "n FLOAT, doc JSON, raw BLOB";
    // Five characters repeated 4000 times make a text of 20,000, with a backslash, a quote and a
    // line break in every piece.
    const QString longText = QString("lä\\'\n").repeated(4000);
    // The pattern ends in a comma and a space so that rows can be strung together; chopped(2)
    // takes the last pair off again.
    const QString row
        = QString("(%1, 'a', NULL, 0.1, '{\"b\": 1}', 'ab', ") + builder.literal(Value::text(longText)) + "), ";
    database.query("CREATE TABLE t (k INT PRIMARY KEY, a TEXT, b TEXT, " + types + ", long_text TEXT);"
                   + "INSERT INTO t VALUES " + (row.arg(1) + row.arg(2) + row.arg(3)).chopped(2));
    // This deletion must succeed although a plain = fails on several of the cells: NULL equals
    // nothing, a FLOAT 0.1 is not the decimal 0.1, and PostgreSQL has no = for json.
    PendingChanges changes = load("t");
    changes.deleteRows({ 0 });
    save(changes);
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t"), "2");

    // The first change turns a NULL into a value, the second shortens the long text. Both have to
    // be noticed in a row that is otherwise as it was loaded.
    for (const auto &[column, value] : { std::pair("b", "'theirs'"), std::pair("long_text", "'short'") }) {
        changes = load("t");
        changes.deleteRows({ 0 });
        database.query(QString("UPDATE t SET %1 = %2 WHERE k = 2").arg(column, value));
        EXPECT_THAT(refusalOf(changes).toStdString(),
                    testing::HasSubstr(QString("The value in \"%1\" was changed meanwhile").arg(column).toStdString()));
    }
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t"), "2");
}

TEST_P(SavingEdits, AColumnThatAnotherProgramChangesAllTheTimeRefusesADeletionOnce)
{
    database.query(
        "CREATE TABLE t (k INT PRIMARY KEY, seen INT, visits INT, state VARCHAR(9));"
        "INSERT INTO t VALUES (1, 0, 0, 'a'), (2, 0, 0, 'a'), (3, 0, 0, 'a'), (4, 0, 0, 'a'), (5, 0, 0, 'a'),"
        "(6, 0, 0, 'a')");
    // Moves two counters in every row, as a busy program would. A deletion compares the whole row,
    // so either column is enough to refuse it.
    const auto touch = [this] { database.query("UPDATE t SET seen = seen + 1, visits = visits + 1"); };
    PendingChanges changes = load("t");
    changes.deleteRows({ 0, 1 });
    touch();
    EXPECT_NE(refusalOf(changes), "");
    EXPECT_THAT(news, testing::ElementsAre(R"(Row k = 2: "seen" holds 1 now)", R"(Row k = 2: "visits" holds 1 now)"));
    // Refused deletions are withdrawn, unlike refused edits, so the rows have to be marked again
    // before the next attempt.
    EXPECT_EQ(changes.changeCount(), 0);
    // seen and visits have each caused a refusal already, so their next change does not stand in
    // the way, even though the counters move once more before the attempt.
    changes.deleteRows({ 0, 1 });
    touch();
    EXPECT_EQ(refusalOf(changes), "");

    // A new object knows nothing of the earlier refusal. Rows 0 and 1 are now k = 3 and k = 4,
    // because the first two are gone.
    PendingChanges next = load("t");
    next.deleteRows({ 0, 1 });
    database.query("UPDATE t SET state = 'paid' WHERE k = 4; DELETE FROM t WHERE k = 3");
    EXPECT_NE(refusalOf(next), "");
    EXPECT_THAT(news, testing::ElementsAre(R"(Row k = 4: "state" holds paid now)"));
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t"), "3");
    // The other one is gone already.
    next.deleteRows({ 1 });
    EXPECT_EQ(refusalOf(next), "");
    // Of the four rows loaded, k = 3 to 6, one was deleted elsewhere and one here, so the object
    // and the table both end with two.
    EXPECT_EQ(next.rowCount(), 2);
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t"), "2");
}

TEST(SavingEditsInSQLite, WhereARowMayHaveGotTheNumberOfAnotherOneItIsComparedAsAWhole)
{
    for (const QString key : { "INTEGER PRIMARY KEY", "INTEGER PRIMARY KEY AUTOINCREMENT", "TEXT PRIMARY KEY" }) {
        const SQLTestDatabase database(DatabaseType::sqlite,
                                       "CREATE TABLE t (k " + key
                                           + ", name TEXT, state TEXT);"
                                             "INSERT INTO t VALUES (1, 'shown', 'open')");
        PendingChanges changes(*wait(database.engine->fetchSchema()).find("main", "t"),
                               wait(database.engine->execute("SELECT * FROM t")), DatabaseType::sqlite, true);
        changes.setValue(0, 2, Value::text("closed"));
        database.query("DELETE FROM t; INSERT INTO t VALUES (1, 'another', 'open')");
        const QString failure = failureOf([&] { wait(database.engine->executeTransaction(changes.send())); });
        // state is edited, and it reads open in both rows, so comparing that cell alone would
        // close the row of somebody else. A plain INTEGER PRIMARY KEY may hand out the number of a
        // deleted row again, which is why name is compared there too. AUTOINCREMENT does not reuse
        // numbers and a text key is not numbered, so for these name must not cause a refusal.
        EXPECT_EQ(failure.contains("\"name\" was changed"), key == "INTEGER PRIMARY KEY") << key << failure;
    }
}

TEST_P(SavingEdits, WhereAForeignKeyNeedsItTheOrderIsThatOfTheUser)
{
    for (const QString onDelete : { "RESTRICT", "CASCADE" }) {
        SCOPED_TRACE(onDelete.toStdString());
        database.query("DROP TABLE IF EXISTS staff; CREATE TABLE staff (id INT PRIMARY KEY, boss INT, "
                       "FOREIGN KEY (boss) REFERENCES staff (id) ON DELETE "
                       + onDelete
                       + ");"
                         "INSERT INTO staff VALUES (1, NULL), (2, NULL), (3, 1)");
        PendingChanges changes = load("staff");
        // Row 3 has to leave boss 1 before that row is deleted. In the other order RESTRICT would
        // refuse the deletion, and CASCADE would take row 3 with it. What stays is (2, NULL) and
        // (3, 2), which gives 2 * 10 + 2.
        changes.setValue(2, 1, Value::integer(2));
        changes.deleteRows({ 0 });
        save(changes);
        EXPECT_EQ(database.query("SELECT MIN(id) * 10 + MIN(boss) FROM staff"), "22");

        changes = load("staff");
        // Here the insertion has to come first, since row 3 cannot point to boss 9 before there is
        // one.
        const qsizetype added = changes.addRow().value();
        changes.setValue(added, 0, Value::integer(9));
        changes.setValue(1, 1, Value::integer(9));
        save(changes);
        EXPECT_EQ(database.query("SELECT boss FROM staff WHERE id = 3"), "9");

        // Row 3 goes before the others because it still refers to row 9, which RESTRICT would
        // otherwise protect. Bosses are likewise inserted before their staff.
        database.query(
            "DELETE FROM staff WHERE id = 3; DELETE FROM staff; INSERT INTO staff VALUES (2, NULL), (5, NULL);"
            "INSERT INTO staff VALUES (1, 2), (6, 5)");
        changes = load("staff");
        // Index 2 is id 5, the boss of id 6, which is edited next. With CASCADE the deletion takes
        // row 6 along and the edit finds nothing.
        changes.deleteRows({ 2 });
        changes.setValue(3, 0, Value::integer(7));
        // An empty substring matches whatever the message says, so for RESTRICT it is the count of
        // 4 below that shows that nothing was saved.
        EXPECT_THAT(
            failureOf([&] { save(changes); }).toStdString(),
            testing::HasSubstr(onDelete == "CASCADE" ? "Another change of this commit deletes this row too" : ""));
        EXPECT_EQ(database.query("SELECT COUNT(*) FROM staff"), "4");

        changes = load("staff");
        // Row 1 has row 2 as its boss and has to go first. Otherwise RESTRICT would refuse, or
        // CASCADE would remove row 1 before its own deletion could find it.
        changes.deleteRows({ 0, 1 });
        save(changes);
        EXPECT_EQ(database.query("SELECT COUNT(*) FROM staff"), "2");
    }
}

TEST_P(SavingEdits, KeysCanBeRenumberedFromTheLastOneUpwards)
{
    database.query(
        "CREATE TABLE t (k INT PRIMARY KEY, word VARCHAR(9)); INSERT INTO t VALUES (1, 'a'), (2, 'b'), (3, 'c')");
    PendingChanges changes = load("t");
    // The order of these calls matters: 3 becomes 4, which frees 3 for 2, and then 2 for 1.
    // Starting with 1 would run into the 2 that is still there.
    for (const int row : { 2, 1, 0 })
        changes.setValue(row, 0, Value::integer(row + 2));
    save(changes);
    EXPECT_EQ(database.query("SELECT k FROM t WHERE word = 'c'"), "4");
    EXPECT_EQ(database.query("SELECT MIN(k) FROM t WHERE word = 'a'"), "2");
}

TEST_P(SavingEdits, InANewRowNullIsNullAndACellLeftAloneTheDefault)
{
    database.query("CREATE TABLE t (k INT PRIMARY KEY, a INT DEFAULT 7, b INT DEFAULT 7)");
    PendingChanges changes = load("t");
    const qsizetype added = changes.addRow().value();
    changes.setValue(added, 0, Value::integer(1));
    // a and b share the default 7, so only the difference between a cell set to null and one never
    // set can make them differ.
    changes.setValue(added, 1, Value::null());
    save(changes);
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t WHERE a IS NULL AND b = 7"), "1");
}

TEST_P(SavingEdits, TheServerTellsTheKeysOfNewRowsAndWhatItHasStoredOtherwise)
{
    const QMap<DatabaseType, QString> numbered { { DatabaseType::postgresql, "SERIAL" },
                                                 { DatabaseType::mysql, "INTEGER AUTO_INCREMENT" },
                                                 { DatabaseType::sqlite, "INTEGER" } };
    // Each trigger stores the word in capitals. Those of PostgreSQL and SQLite also drop a row
    // with the word none, without an error. In SQLite the capitals come from an UPDATE after the
    // insertion, so the row must be read back after its triggers have run.
    const QMap<DatabaseType, QString> triggers {
        { DatabaseType::postgresql,
          "CREATE FUNCTION shout() RETURNS trigger LANGUAGE plpgsql AS "
          "'BEGIN IF NEW.word = ''none'' THEN RETURN NULL; END IF; NEW.word = upper(NEW.word); RETURN NEW; END';"
          "CREATE TRIGGER shout BEFORE INSERT OR UPDATE ON t FOR EACH ROW EXECUTE FUNCTION shout()" },
        { DatabaseType::mysql, "CREATE TRIGGER shout BEFORE INSERT ON t FOR EACH ROW SET NEW.word = upper(NEW.word)" },
        { DatabaseType::sqlite,
          "CREATE TRIGGER ignore BEFORE INSERT ON t WHEN NEW.word = 'none' BEGIN SELECT RAISE(IGNORE); END;"
          "CREATE TRIGGER shout AFTER INSERT ON t BEGIN UPDATE t SET word = upper(word) WHERE id = NEW.id; END" },
    };
    database.query("CREATE TABLE t (id " + numbered[GetParam()]
                   + " PRIMARY KEY, word VARCHAR(20), price DECIMAL(9, 2), day DATE);"
                     "INSERT INTO t (word) VALUES ('A'), ('B'); "
                   + triggers[GetParam()]);
    PendingChanges changes = load("t");
    const bool canSuppress = GetParam() != DatabaseType::mysql;
    for (const QString word : { "new", "none" }) {
        const qsizetype added = changes.addRow().value();
        changes.setValue(added, 1, Value::text(word));
        // A column with two decimals may write this as 12.50. It is the same number, so price must
        // not be named below.
        changes.setValue(added, 2, Value::decimal("12.5"));
        changes.setValue(added, 3, Value::text("2024-02-01"));
    }
    wait(database.engine->executeTransaction(changes.send()));
    EXPECT_THAT(changes.storedOtherwise().join('\n').toStdString(),
                testing::AllOf(
                    testing::HasSubstr("New row 1: \"word\" holds NEW in place of new"),
                    testing::HasSubstr(canSuppress ? "New row 2 is not in the table" : "holds NONE in place of none"),
                    testing::Not(testing::HasSubstr("price")), testing::Not(testing::HasSubstr("day"))));
    changes.noteSaved();
    // Two rows were loaded. The first addition joins them everywhere, the second only in MySQL,
    // where the trigger stores it as NONE.
    EXPECT_EQ(changes.rowCount(), canSuppress ? 3 : 4);
    // No id was ever set for this row; the 3 was learned from the server and becomes the key for
    // the edit below.
    EXPECT_EQ(changes.value(2, 0), Value::integer(3));
    EXPECT_EQ(changes.changeCount(), 0);

    // The key is known, so the row can be edited at once.
    changes.setValue(2, 2, Value::integer(8));
    save(changes);
    EXPECT_EQ(database.query("SELECT id FROM t WHERE price = 8"), "3");
}

TEST(SavingEditsInPostgreSQL, ANewRowThatTheUserMayNotReadIsToldFromOneThatWasKeptOut)
{
    const SQLTestDatabase database(
        DatabaseType::postgresql,
        "CREATE TABLE t (id SERIAL PRIMARY KEY, owner TEXT); INSERT INTO t (owner) VALUES ('clerk');"
        "CREATE FUNCTION drop_row() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END';"
        "CREATE TRIGGER drop_row BEFORE INSERT ON t FOR EACH ROW WHEN (NEW.owner = 'none') EXECUTE FUNCTION drop_row();"
        "CREATE ROLE clerk; GRANT ALL ON t, t_id_seq TO clerk; ALTER TABLE t ENABLE ROW LEVEL SECURITY;"
        "CREATE POLICY see ON t FOR SELECT USING (owner = 'clerk'); CREATE POLICY add ON t FOR INSERT WITH CHECK "
        "(true)");
    // From here on the engine works as clerk, to whom the policies show only rows of the owner
    // clerk, although they let a row of any owner in.
    wait(database.engine->execute("SET ROLE clerk"));
    PendingChanges changes(*wait(database.engine->fetchSchema()).find("public", "t"),
                           wait(database.engine->executeOwnQuery("SELECT * FROM t")), DatabaseType::postgresql, true);
    // One row for each outcome: other is stored but hidden, none is dropped by the trigger, and
    // clerk is stored and visible. To the user the first two look alike, as neither can be read
    // back.
    for (const QString owner : { "other", "none", "clerk" })
        changes.setValue(changes.addRow().value(), 1, Value::text(owner));
    wait(database.engine->executeTransaction(changes.send()));
    EXPECT_THAT(changes.storedOtherwise(),
                testing::ElementsAre("New row 1 was saved, but your rights do not show it.",
                                     "New row 2 is not in the table: a trigger has kept it out."));
    changes.noteSaved();
    // The row that was loaded and the new one of clerk. The row of other is in the table but
    // cannot be shown.
    ASSERT_EQ(changes.rowCount(), 2);
    // The number is looked up rather than written here, because the row that the trigger drops
    // uses up a number of the sequence too.
    EXPECT_EQ(changes.value(1, 0).value().description(),
              database.query("SELECT id FROM t WHERE id > 1 AND owner = 'clerk'"));
    // The count includes the hidden row, so it has to be read with other rights than those of
    // clerk.
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM t"), "3");

    // There is no policy for DELETE, so row level security lets the statement run and touch no
    // row. Without a check of the number of rows this would pass for a success.
    changes.deleteRows({ 0 });
    EXPECT_THAT(failureOf([&] { wait(database.engine->executeTransaction(changes.send())); }).toStdString(),
                testing::HasSubstr("as a trigger or missing rights can make it do"));
    // A role belongs to the whole server and would outlast this database. Its grants have to go
    // first, as DROP ROLE refuses while they exist, and clerk itself may do neither, hence the
    // RESET.
    wait(database.engine->execute("RESET ROLE; DROP OWNED BY clerk; DROP ROLE clerk"));
}

TEST(SavingEditsInPostgreSQL, ARowWhoseKeyReadsOtherwiseByNowIsNotTakenForDeleted)
{
    const SQLTestDatabase database(DatabaseType::postgresql,
                                   "CREATE TABLE t (at timestamptz PRIMARY KEY); INSERT INTO t VALUES (now())");
    const auto read = [&] { return wait(database.engine->executeOwnQuery("SELECT * FROM t")); };
    PendingChanges changes(*wait(database.engine->fetchSchema()).find("public", "t"), read(), DatabaseType::postgresql,
                           true);
    // The stored moment stays the same, but the server now writes it with another offset, so its
    // text no longer matches the key that was loaded.
    wait(database.engine->execute("SET TIME ZONE 'Asia/Tokyo'"));
    changes.deleteRows({ 0 });
    EXPECT_NE(failureOf([&] { wait(database.engine->executeTransaction(changes.send())); }), "");
    changes.noteRefused(read());
    // The rows read anew hold no key that looks like the loaded one. Taking that for a deletion
    // elsewhere would drop the pending change; statements to build show that it is still there.
    EXPECT_FALSE(changes.buildStatements().isEmpty());
}

TEST(SavingEditsInMySQL, ANewRowWhoseNumberComesFromATriggerIsNotTakenForAnother)
{
    const SQLTestDatabase database(DatabaseType::mysql, R"(
        CREATE TABLE earlier (id INT AUTO_INCREMENT PRIMARY KEY);
        CREATE TABLE t (id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(9)); INSERT INTO t VALUES (1, 'first');
        CREATE TRIGGER number BEFORE INSERT ON t FOR EACH ROW SET NEW.id = 1000)");
    // Leaves 1 as the last number generated in this session. The trigger then numbers the new row
    // 1000 by itself, so a search by the last generated number would end at row 1, first.
    wait(database.engine->execute("INSERT INTO earlier VALUES ()"));
    PendingChanges changes(*wait(database.engine->fetchSchema()).find(database.schema(), "t"),
                           wait(database.engine->executeOwnQuery("SELECT * FROM t")), DatabaseType::mysql, true);
    changes.setValue(changes.addRow().value(), 1, Value::text("mine"));
    wait(database.engine->executeTransaction(changes.send()));
    // The new row counts as lost because its key cannot be known. Had it been taken for row 1,
    // storedOtherwise would report first in place of mine.
    EXPECT_EQ(changes.lostRows().size(), 1);
    EXPECT_THAT(changes.storedOtherwise(), testing::IsEmpty());
}

TEST(SavingEditsInSQLite, ANewRowThatATriggerKeepsOutIsNamedAlsoWhereRowsHaveNoNumbers)
{
    const SQLTestDatabase database(DatabaseType::sqlite, R"(
        CREATE TABLE t (k TEXT PRIMARY KEY) WITHOUT ROWID;
        CREATE TRIGGER ignore BEFORE INSERT ON t WHEN NEW.k = 'none' BEGIN SELECT RAISE(IGNORE); END)");
    PendingChanges changes(*wait(database.engine->fetchSchema()).find("main", "t"),
                           wait(database.engine->executeOwnQuery("SELECT * FROM t")), DatabaseType::sqlite, true);
    for (const char *key : { "new", "none" })
        changes.setValue(changes.addRow().value(), 0, Value::text(key));
    wait(database.engine->executeTransaction(changes.send()));
    // Without a rowid there is no last row number to ask for, so the row has to be looked up by
    // the key that was typed, which also names it here. The row new is stored as typed and goes
    // unmentioned.
    EXPECT_THAT(changes.storedOtherwise(),
                testing::ElementsAre("New row k = none is not in the table: a trigger has kept it out."));
}

TEST(SavingEditsInMySQL, AYearThatTheServerCompletesIsNamed)
{
    const SQLTestDatabase database(DatabaseType::mysql,
                                   "CREATE TABLE t (k INT PRIMARY KEY, y YEAR, z YEAR);"
                                   "INSERT INTO t VALUES (1, 2024, 2024)");
    PendingChanges changes(*wait(database.engine->fetchSchema()).find(database.schema(), "t"),
                           wait(database.engine->executeOwnQuery("SELECT * FROM t")), DatabaseType::mysql, true);
    changes.setValue(0, 1, Value::text("99"));
    changes.setValue(0, 2, Value::text("1999"));
    wait(database.engine->executeTransaction(changes.send()));
    // Both cells end as 1999, but only in y did the server add something to what was typed, so z
    // is not named.
    EXPECT_THAT(changes.storedOtherwise(), testing::ElementsAre("Row k = 1: \"y\" holds 1999 in place of 99"));
}

namespace {

// A column type with one value typed into it. In named stands the text the server holds instead,
// in the form in which the message shows it.
struct TypedCell {
    QString type;
    QString typed;
    /// Empty where the server keeps what was typed, however it writes that.
    QString named {};
};

// Gives each cell a column of its own in a single row, so one transaction covers the whole list.
// The columns are called c0, c1 and so on, but index 0 belongs to k, so the first cell is at index
// 1 and the message subtracts 1 again. The joined messages are compared as a whole, which catches
// one too many as well as one missing.
void expectNamed(DatabaseType type, const QList<TypedCell> &cells)
{
    QStringList columns;
    for (const TypedCell &cell : cells)
        columns.append(QString("c%1 %2").arg(columns.size()).arg(cell.type));
    const SQLTestDatabase database(
        type, "CREATE TABLE t (k INT PRIMARY KEY, " + columns.join(", ") + "); INSERT INTO t (k) VALUES (1)");
    PendingChanges changes(*wait(database.engine->fetchSchema()).find(database.schema(), "t"),
                           wait(database.engine->executeOwnQuery("SELECT * FROM t")), type, true);
    QStringList expected;
    for (int column = 1; const TypedCell &cell : cells) {
        // Parsed by the type that the schema reports for the column, not by the text in cell.type.
        changes.setValue(0, column, Value::parse(cell.typed, changes.columns()[column].dataType));
        if (!cell.named.isEmpty())
            expected.append(
                QString("Row k = 1: \"c%1\" holds %2 in place of %3").arg(column - 1).arg(cell.named, cell.typed));
        ++column;
    }
    // A value that the server refuses would fail the whole row, so the lists may hold only values
    // that it accepts, whether changed or not.
    wait(database.engine->executeTransaction(changes.send()));
    EXPECT_EQ(changes.storedOtherwise().join('\n').toStdString(), expected.join('\n').toStdString());
}

}

// A cell is named when something is lost or added, not when it is merely written differently.
// 10:00:00+05:30 loses its offset in a timestamp and is named, while in a timestamptz it is the
// same moment. Likewise jsonb may reorder keys unmentioned, but a repeated key that it drops is
// named.
TEST(SavingEditsInPostgreSQL, NamesEveryCellWhoseTypeHasNoRoomForWhatWasTyped)
{
    // Rounding counts as a loss: 7.777 becomes $7.78, whereas 1234.5 only gains a sign and a
    // digit. An array is named as a whole if one element changes, as {1.239,2} shows. For 5/13/99
    // the server has to choose the century, so it is named although the day is the one typed.
    expectNamed(DatabaseType::postgresql,
                {
                    { "timestamp", "2024-07-01 10:00:00+05:30", "2024-07-01 10:00:00" },
                    { "timestamp", "2024-07-01T08:00:00Z", "2024-07-01 08:00:00" },
                    { "timestamp", "2024-07-01 10:00 CET", "2024-07-01 10:00:00" },
                    { "timestamp", "2024-07-01 10:00 Europe/Berlin", "2024-07-01 10:00:00" },
                    { "timestamp", "2024-07-01T08:00" },
                    { "timestamp", "20260513 093000" },
                    { "timestamp", "2026/05/13 9:30 pm" },
                    { "timestamp", "May 13, 2026 12:15 AM" },
                    { "timestamp", "Wed 13 May 21:30:00 2026" },
                    { "timestamp(0)", "2024-07-01 08:00:00.7", "2024-07-01 08:00:01" },
                    { "timestamptz", "2024-07-01 10:00:00+05:30" },
                    { "timestamptz", "2024-07-01T10:00Z" },
                    { "timestamptz", "2024-07-01 10:00 Europe/Berlin" },
                    { "timestamptz", "2024-07-01" },
                    { "timetz", "10:00+02" },
                    { "time", "10:00+02", "10:00:00" },
                    { "time", "9:30 pm" },
                    { "date", "13 May 2026" },
                    { "date", "20260513" },
                    { "date", "5/13/99", "1999-05-13" },
                    { "date", "2024-07-01 10:00", "2024-07-01" },
                    { "date", "today" },
                    { "money", "7.777", "$7.78" },
                    { "money", "1234.5" },
                    { "interval", "90 minutes" },
                    { "interval(0)", "1.7 seconds", "00:00:02" },
                    { "interval year", "18 months", "1 year" },
                    { "numeric(9,2)[]", "{1.239,2}", "{1.24,2.00}" },
                    { "numeric(9,2)[]", "{ 1.5, 2 }" },
                    { "timestamp[]", "{2024-07-01 10:00:00+02}", "{\"2024-07-01 10:00:00\"}" },
                    { "text[]", R"({a, "b c"})" },
                    { "jsonb", R"({"b":[1,2.50],"a":null})" },
                    { "jsonb", R"({"a":1,"a":2})", R"({"a": 2})" },
                    { "int4range", "[1, 6)" },
                    { "point", "1,2" },
                    { "uuid", "{550E8400-E29B-41D4-A716-446655440000}" },
                    { "char(5)", "ab" },
                    { "bytea", "plain" },
                    { "boolean", "yes" },
                    { "bit varying(8)", "0101" },
                });
}

TEST(SavingEditsInMySQL, NamesEveryCellWhoseTypeHasNoRoomForWhatWasTyped)
{
    // binary(4) fills ab up to four bytes, which is a change, and the message gives the size
    // instead of the content; varbinary(4) keeps the two bytes. A plain datetime has no room for
    // .4 seconds. The members of a set come back in the order of the definition, so b,a is the
    // same value as a,b.
    expectNamed(DatabaseType::mysql,
                {
                    { "datetime", "2024-07-01 10:00:00.4", "2024-07-01 10:00:00" },
                    { "datetime", "2024-07-01T10:00" },
                    { "time", "1:30" },
                    { "decimal(9,2)", "1.239", "1.24" },
                    { "json", R"({"b":[1,2.5],"a":null})" },
                    { "set('a','b')", "b,a" },
                    { "binary(4)", "ab", "4 bytes" },
                    { "varbinary(4)", "ab" },
                    { "bit(8)", "5" },
                });
}
