/*
 * Runs the SQLite engine on database files and checks the rows, the error texts and the state that
 * is left behind. Tests open a path through connected or take a ready database from
 * SQLTestDatabase, and wait for each engine call to end before they go on. Where another program
 * has to lock or write the same file, the sqlite3 shell plays it as a child process, so that the
 * locks are those of a second process. Expected failures are turned into text by failureOf and
 * compared by their wording.
 */
#include "engines/sql/sqlite/SQLiteEngine.h"

#include "platform/files/Files.h"
#include "support/SQLTestDatabase.h"

#include <QProcess>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

using testing::HasSubstr;

namespace {

// A failing connect leaves wait as an exception, so callers can wrap this in failureOf. The result
// may also be used as a temporary: in firstCell(*connected(path), …) the pointer keeps the engine
// alive until the whole expression has ended.
std::shared_ptr<SQLiteEngine> connected(const QString &path, SQLiteEngine::PassphraseProvider key = {},
                                        bool readOnly = false)
{
    const auto engine = std::make_shared<SQLiteEngine>(path, key, readOnly);
    wait(engine->connect());
    return engine;
}

// nullopt stands for a provider that was asked and had no passphrase to give. That differs from an
// empty passphrase, and from having no provider at all.
SQLiteEngine::PassphraseProvider giving(std::optional<QString> passphrase)
{
    return [passphrase] { return passphrase; };
}

// "no rows" keeps an empty result apart from a first cell that is itself empty.
QString firstCell(SQLDatabaseEngine &engine, const QString &sql)
{
    const QueryResult result = wait(engine.execute(sql));
    return result.rows->count() > 0 ? result.value(0, 0).description() : "no rows";
}

TEST(SQLiteEngine, OpensAnEncryptedFileOnlyWithItsKey)
{
    const QString path = TestRun::makeFolder() + "/secret.sqlite";
    // The quote and the non-ASCII letter would bring to light a key that is put into SQL unescaped
    // or changes its encoding on the way.
    const QString key = "it's a pässphrase";
    const auto writer = connected(path, giving(key));
    wait(writer->execute("CREATE TABLE t (word); INSERT INTO t VALUES ('confidential')"));
    wait(writer->disconnect());
    // These bytes serve twice: the inserted word must not be legible in them, and after the
    // refused attempts below the file must still equal them.
    const QByteArray content = *readFile(path);
    EXPECT_FALSE(content.contains("confidential"));

    // Without a provider the engine cannot tell an encrypted file from one that is no database, so
    // that message names both. An empty and a missing passphrase share one text.
    const std::pair<SQLiteEngine::PassphraseProvider, const char *> refused[] {
        { giving("wrong"), "Connection failed: Invalid SQLite encryption key" },
        { giving(""), "Connection failed: Encrypted SQLite requires a passphrase" },
        { giving(std::nullopt), "Connection failed: Encrypted SQLite requires a passphrase" },
        { nullptr, "Connection failed: The file is no SQLite database, or it is encrypted and needs its key." },
    };
    for (const auto &[provider, message] : refused)
        EXPECT_THAT(failureOf([&] { connected(path, provider); }).toStdString(), testing::StartsWith(message));
    EXPECT_TRUE(readFile(path) == content);

    EXPECT_EQ(firstCell(*connected(path, giving(key), true), "SELECT word FROM t"), "confidential");
}

TEST(SQLiteEngine, OpensFilesOfOlderCiphersAndLeavesTheirFormat)
{
    const QString folder = TestRun::makeFolder();
    for (int version = 1; version <= 3; ++version) {
        const QString path = folder + '/' + QString::number(version);
        {
            // The inner scope closes this connection before the engine opens the file. The key is
            // set before the first statement, because even creating the table already writes
            // encrypted pages.
            SQLiteConnection writer(path, SQLiteConnection::Mode::readWriteCreate);
            writer.setKey("old", version);
            writer.execute("CREATE TABLE t AS SELECT 'kept' AS word");
        }
        // The engine is given the key but not the version. That it kept the file's format is shown
        // by the plain connection below, which sets the same version and must find the changed
        // word.
        wait(connected(path, giving("old"))->execute("UPDATE t SET word = word || '!'"));
        SQLiteConnection reader(path, SQLiteConnection::Mode::readOnly);
        reader.setKey("old", version);
        SQLiteStatement word = reader.prepare("SELECT word FROM t");
        ASSERT_TRUE(word.step());
        EXPECT_EQ(word.text(0), "kept!");
        EXPECT_THAT(failureOf([&] { connected(path, giving("new")); }).toStdString(), HasSubstr("Invalid SQLite"));
    }
}

/// Denies this thread, and those that it starts, what only root may write.
class WithoutPrivilege {
public:
    // Clearing the capability from the effective set makes file permissions count even for root.
    // It stays in the permitted set, and that is what allows the destructor to raise it again.
    WithoutPrivilege()
    {
        syscall(SYS_capget, &m_header, m_former);
        __user_cap_data_struct reduced[] { m_former[0], m_former[1] };
        // Version 3 of this interface spreads the capabilities over two 32-bit words, hence the
        // arrays of two. CAP_DAC_OVERRIDE has a number below 32 and so lies in the first.
        reduced[0].effective &= ~(1U << CAP_DAC_OVERRIDE);
        syscall(SYS_capset, &m_header, reduced);
    }
    ~WithoutPrivilege() { syscall(SYS_capset, &m_header, m_former); }

private:
    // A pid of 0 means the calling thread.
    __user_cap_header_struct m_header { _LINUX_CAPABILITY_VERSION_3, 0 };
    __user_cap_data_struct m_former[2];
};

TEST(SQLiteEngine, BlamesTheKeyOnlyWhereItIsTheCause)
{
    const QString folder = TestRun::makeFolder();
    wait(connected(folder + "/plain")->execute("CREATE TABLE t (n)"));
    EXPECT_THAT(failureOf([&] { connected(folder + "/plain", giving("key")); }).toStdString(),
                HasSubstr("is not encrypted"));

    // A database in WAL mode needs its -wal and -shm files beside it. In a folder that cannot be
    // written they cannot be created, so opening fails below although the key is right, and the
    // message must name the folder.
    wait(connected(folder + "/secret", giving("key"))->execute("PRAGMA journal_mode = WAL; CREATE TABLE t (n)"));
    QProcess other;
    // The shell keeps its exclusive lock while its input stays open. Its line of output tells that
    // the lock has been taken; connecting earlier could succeed by chance.
    other.start("sqlite3", { folder + "/plain", "-cmd", "BEGIN EXCLUSIVE; SELECT 'locked'" });
    ASSERT_TRUE(eventually([&] { return other.canReadLine(); }));
    // Capabilities belong to a thread and pass to those it starts later, so this stands ahead of
    // the connections that are to fail, and after the setup, which needs none of it.
    const WithoutPrivilege asAnyUser;
    ASSERT_TRUE(QFile::setPermissions(folder, QFile::ReadOwner | QFile::ExeOwner));
    EXPECT_THAT(failureOf([&] { connected(folder + "/secret", giving("key")); }).toStdString(),
                HasSubstr("the folder " + folder.toStdString() + " cannot be written"));
    EXPECT_THAT(failureOf([&] { connected(folder + "/plain"); }).toStdString(), HasSubstr("database is locked"));
    // Files can only be removed from a folder that may be written.
    QFile::setPermissions(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

TEST(SQLiteEngine, CreatesAMissingFileUnlessReadOnly)
{
    const QString path = TestRun::makeFolder() + "/new.sqlite";
    // A read-only engine must report the missing file and not leave an empty one behind.
    EXPECT_THAT(failureOf([&] { connected(path, {}, true); }).toStdString(), HasSubstr("unable to open"));
    EXPECT_FALSE(QFile::exists(path));
    EXPECT_EQ(wait(connected(path)->fetchSchema()), (SchemaInfo { { { .name = "main" } } }));
    EXPECT_TRUE(QFile::exists(path));
}

TEST(SQLiteEngine, SharesAFileInWALModeWithAnotherProgramAndLeavesItsMode)
{
    const QString path = TestRun::makeFolder() + "/shared.sqlite";
    QProcess other;
    other.start("sqlite3", { "-batch", path });
    // Sends SQL to the shell and returns the next line of its output. Each call has to cause
    // exactly one line, or a later call would read what an earlier one left over; statements that
    // print nothing are therefore joined with a SELECT.
    const auto ask = [&other](const QByteArray &sql) {
        other.write(sql + ";\n");
        EXPECT_TRUE(eventually([&other] { return other.canReadLine(); }));
        return other.readLine().trimmed();
    };
    ASSERT_EQ(ask("PRAGMA journal_mode = WAL"), "wal");
    ASSERT_EQ(ask("CREATE TABLE t (n); INSERT INTO t VALUES (1); SELECT count(*) FROM t"), "1");

    const auto engine = connected(path);
    wait(engine->execute("INSERT INTO t VALUES (2)"));
    EXPECT_EQ(ask("ALTER TABLE t ADD m DEFAULT 5; SELECT count(*) FROM t"), "2");
    // The other program has added a column since this connection last ran something. The first row
    // must come with it, as (1, 5), and not with the columns known before.
    EXPECT_EQ(wait(engine->execute("SELECT * FROM t")).rows->values(0),
              (QList { DatabaseValue::integer(1), DatabaseValue::integer(5) }));
    wait(engine->disconnect());
    // The shell goes on writing after the engine has left, so disconnecting must not take away the
    // log that another process still uses.
    EXPECT_EQ(ask("INSERT INTO t (n) VALUES (3); SELECT count(*) FROM t"), "3");
    other.closeWriteChannel();
    ASSERT_TRUE(other.waitForFinished(60'000));
    EXPECT_EQ(firstCell(*connected(path), "PRAGMA journal_mode"), "wal");
}

TEST(SQLiteEngine, GivesRowsWheneverTheLastStatementHasColumns)
{
    const SQLTestDatabase database(DatabaseType::sqlite, "CREATE TABLE t (n)");
    // The cases share one connection and build on each other: 3 and 4 are inserted before the sum
    // gives 7, and foreign_keys reads 1 until a case turns it off. The first word decides nothing,
    // since WITH may lead an INSERT without columns and an INSERT may return some. A comment after
    // the last statement does not count as one.
    const std::pair<QString, QString> cases[] {
        { "-- a comment\nSELECT 1", "1" },
        { "VALUES (2)", "2" },
        { "PRAGMA foreign_keys", "1" },
        { "WITH one AS (SELECT 3) INSERT INTO t SELECT * FROM one", "no rows" },
        { "INSERT INTO t VALUES (4) RETURNING n", "4" },
        { "SELECT 1; SELECT sum(n) FROM t; -- the end", "7" },
        { "VACUUM;", "no rows" },
        { "PRAGMA foreign_keys = OFF", "no rows" },
        { "PRAGMA foreign_keys", "0" },
        { "/* nothing */", "no rows" },
    };
    for (const auto &[sql, expected] : cases)
        EXPECT_EQ(firstCell(*database.engine, sql), expected) << sql;

    const QueryResult update = wait(database.engine->execute("UPDATE t SET n = 0"));
    EXPECT_EQ(update.rowCount, 2);
}

TEST(SQLiteEngine, RunsAScriptAsOneTransactionOrInTheOneThatItBrings)
{
    const SQLTestDatabase database(DatabaseType::sqlite, "CREATE TABLE t (n)");
    // A script without a BEGIN is undone as a whole when a part fails: the insert before
    // "nonsense" leaves 0 rows. One that ends with its own transaction or savepoint still open
    // fails too. VACUUM cannot run inside a transaction, so it must be told from the text ';
    // VACUUM' in the last case: taken for the statement, it could let the row survive the failure.
    const struct {
        QString script;
        bool succeeds;
        QString rowsLeft;
    } cases[] {
        { "INSERT INTO t VALUES (1); INSERT INTO t VALUES (2)", true, "2" },
        { "INSERT INTO t VALUES (1); INSERT INTO missing VALUES (2)", false, "0" },
        { "INSERT INTO t VALUES (1); nonsense", false, "0" },
        { "INSERT INTO t VALUES (1); COMMIT", true, "1" },
        { "PRAGMA foreign_keys = ON; /* */ BEGIN IMMEDIATE; INSERT INTO t VALUES (1); COMMIT;", true, "1" },
        { "BEGIN; INSERT INTO t VALUES (1); ROLLBACK", true, "0" },
        { "BEGIN; INSERT INTO t VALUES (1); nonsense; COMMIT", false, "0" },
        { "SAVEPOINT a; INSERT INTO t VALUES (1)", false, "0" },
        { "BEGIN EXCLUSIVE", false, "0" },
        { "INSERT INTO t VALUES (1); BEGIN; INSERT INTO t VALUES (2); COMMIT", true, "2" },
        { "INSERT INTO t VALUES (1); VACUUM", true, "1" },
        { "INSERT INTO t VALUES (1); ATTACH ':memory:' AS other; DETACH other", true, "1" },
        { "INSERT INTO t VALUES ('; VACUUM'); PRAGMA table_info(t); PRAGMA user_version; nonsense", false, "0" },
    };
    for (const auto &[script, succeeds, rowsLeft] : cases) {
        EXPECT_EQ(failureOf([&] { wait(database.engine->execute(script)); }).isEmpty(), succeeds) << script;
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), rowsLeft) << script;
        // Every count above starts from an empty table.
        database.query("DELETE FROM t");
    }
}

TEST(SQLiteEngine, ATransactionWaitsForAnotherProgramThatWrites)
{
    const SQLTestDatabase database(DatabaseType::sqlite,
                                   "PRAGMA journal_mode = WAL; CREATE TABLE log (n); CREATE TABLE t AS SELECT 0 AS n");
    QProcess writer;
    writer.start("sqlite3", { "-cmd", ".timeout 60000", *database.connection.filePath });
    // Outside a transaction each INSERT commits by itself, so the write lock changes hands up to
    // 5,000 times while the loop below competes for it. The shell waits up to a minute for its
    // turn.
    writer.write("PRAGMA synchronous = OFF;" + QByteArray("INSERT INTO log VALUES (1);").repeated(5000));
    writer.closeWriteChannel();
    int edits = 0;
    for (; writer.state() != QProcess::NotRunning; ++edits) {
        // A round adds 2 to n, one by each call, so the value shown before the update is 0 in the
        // first round, 2 in the second and 4 in the third.
        const ShownCells cells { "SELECT n FROM t", { { DatabaseValue::integer(2 * edits), {} } } };
        wait(database.engine->executeTransaction({ { "UPDATE t SET n = n + 1", 1, cells } }));
        // The script reads t before it writes. In WAL mode a transaction that began as a reader
        // cannot become a writer once another has committed; SQLite then reports busy without
        // waiting, whatever the timeout.
        wait(database.engine->execute(
            "CREATE TEMP TABLE seen AS SELECT n FROM t; UPDATE t SET n = n + 1 WHERE n IN seen;"
            "DROP TABLE seen"));
    }
    // A lost or repeated edit would break this equation, and a refused insert of the shell the
    // count after it.
    EXPECT_EQ(database.query("SELECT n = " + QString::number(2 * edits) + " FROM t"), "1");
    EXPECT_EQ(database.query("SELECT count(*) FROM log"), "5000");
}

TEST(SQLiteEngine, RebuildsATableWithoutLosingTheRowsThatReferToIt)
{
    // The second spelling has the same effect with other case, a schema name, a comment and
    // parentheses.
    for (const QString off : { "PRAGMA foreign_keys = OFF", "pragma main.foreign_keys /* for now */ (0)" }) {
        const SQLTestDatabase database(DatabaseType::sqlite,
                                       "CREATE TABLE parent (id PRIMARY KEY); INSERT INTO parent VALUES (1);"
                                       "CREATE TABLE child (id REFERENCES parent ON DELETE CASCADE);"
                                       "INSERT INTO child VALUES (1)");
        wait(database.engine->execute("CREATE TABLE rebuilt (id PRIMARY KEY, name);" + off
                                      + "; INSERT INTO rebuilt (id) SELECT id FROM parent; DROP TABLE parent;"
                                        "ALTER TABLE rebuilt RENAME TO parent; PRAGMA foreign_keys = ON"));
        EXPECT_EQ(database.query("SELECT count(*) FROM child JOIN parent USING (id)"), "1") << off;
        EXPECT_EQ(firstCell(*database.engine, "PRAGMA foreign_keys"), "1") << off;
    }
}

TEST(SQLiteEngine, SavesRowsThatATriggerPutsIntoAnOlderSearchIndex)
{
    const SQLTestDatabase database(DatabaseType::sqlite, R"(
        CREATE TABLE notes (id INTEGER PRIMARY KEY, body);
        CREATE VIRTUAL TABLE words USING fts4 (body);
        CREATE TRIGGER indexing AFTER INSERT ON notes BEGIN INSERT INTO words VALUES (new.body); END)");
    wait(database.engine->executeTransaction({ { "INSERT INTO notes VALUES (1, 'one two')" } }));
    // AND and the parentheses are operators only in the enhanced query syntax of FTS4, which
    // SQLite has to be built with.
    EXPECT_EQ(firstCell(*database.engine, "SELECT body FROM words WHERE words MATCH 'one AND (two OR three)'"),
              "one two");
}

TEST(SQLiteEngine, ReadOnlyRunsAndPlansLeaveTheSettingsAlone)
{
    const SQLTestDatabase database(DatabaseType::sqlite,
                                   "CREATE TABLE t (a, b); CREATE INDEX by_a ON t (a);"
                                   "CREATE VIRTUAL TABLE words USING fts5 (word); INSERT INTO words VALUES ('x')");
    SQLDatabaseEngine &engine = *database.engine;
    EXPECT_THROW(wait(engine.executeReadOnly("PRAGMA foreign_keys = OFF")), DatabaseError);
    EXPECT_THROW(wait(engine.explain("PRAGMA foreign_keys = OFF", false)), DatabaseError);
    EXPECT_EQ(firstCell(engine, "PRAGMA foreign_keys"), "1");

    EXPECT_EQ(wait(engine.executeReadOnly("SELECT * FROM pragma_table_info('t')")).rowCount, 2);
    EXPECT_EQ(wait(engine.executeReadOnly("SELECT * FROM words('x')")).rowCount, 1);
    EXPECT_EQ(wait(engine.explain("SELECT * FROM t WHERE a = ? ORDER BY b", false)).content,
              "SEARCH t USING INDEX by_a (a=?)\nUSE TEMP B-TREE FOR ORDER BY");
    // Steps inside a subquery are indented by two blanks below it.
    EXPECT_EQ(wait(engine.explain("SELECT (SELECT max(b) FROM t)", false)).content,
              "SCAN CONSTANT ROW\nSCALAR SUBQUERY 1\n  SEARCH t");
    EXPECT_EQ(wait(engine.explain("DELETE FROM words WHERE word = 'x'", true)).kind, QueryPlanResult::Kind::text);
    EXPECT_EQ(database.query("SELECT count(*) FROM words"), "1");
}

TEST(SQLiteEngine, DescribesTheSchema)
{
    const SQLTestDatabase database(DatabaseType::sqlite, R"(
        CREATE TABLE SQLiteData (a, b, PRIMARY KEY (b, a));
        CREATE TABLE "odd "" name" (
            id INTEGER PRIMARY KEY AUTOINCREMENT, x INTEGER NOT NULL DEFAULT 0 UNIQUE, y,
            FOREIGN KEY (x, y) REFERENCES sqlitedata ON DELETE CASCADE);
        CREATE UNIQUE INDEX mixed ON "odd "" name" (max(x, 1) DESC, y) WHERE y <> 'x,  (y';
        CREATE VIEW sound AS SELECT a FROM SQLiteData;
        CREATE VIEW broken AS SELECT * FROM missing)");
    // An unqualified SQLiteData now means this temporary table. The schema must go on describing
    // the one in main, with its columns a and b.
    wait(database.engine->execute("CREATE TEMP TABLE SQLiteData (shadow)"));
    const SchemaInfo schema = wait(database.engine->fetchSchema());

    ASSERT_EQ(schema.tables().size(), 2);
    // The columns come in the order of the table, although the key is declared as (b, a).
    EXPECT_EQ(schema.tables()[0].primaryKeyColumns(), (QStringList { "a", "b" }));
    // Unless told otherwise, SQLite accepts NULL in a primary key that is not an INTEGER PRIMARY
    // KEY.
    EXPECT_TRUE(schema.tables()[0].columns[0].isNullable);
    const TableInfo odd = schema.tables()[1];
    EXPECT_EQ(odd.id(), "main.odd \" name");
    EXPECT_EQ(
        odd.columns,
        (QList<ColumnDefinition> {
            { .name = "id",
              .dataType = "INTEGER",
              .isNullable = false,
              .isPrimaryKey = true,
              .declaredType = "INTEGER",
              .primaryKeyPosition = 1 },
            { .name = "x",
              .dataType = "INTEGER",
              .isNullable = false,
              .defaultValue = "0",
              .position = 1,
              .declaredType = "INTEGER" },
            { .name = "y", .dataType = "TEXT", .position = 2, .underlyingDataType = "ANY", .declaredType = "" } }));
    // The comma inside max(x, 1) and the one inside the quoted text show that columns and
    // condition cannot be found by splitting at punctuation. DESC is left out of the column, and
    // the UNIQUE of x appears as an index without SQL.
    EXPECT_EQ(
        odd.indexes,
        (QList<IndexInfo> { { "mixed",
                              { "max(x, 1)", "y" },
                              true,
                              "btree",
                              {},
                              "y <> 'x,  (y'",
                              R"(CREATE UNIQUE INDEX mixed ON "odd "" name" (max(x, 1) DESC, y) WHERE y <> 'x,  (y')" },
                            { "sqlite_autoindex_odd \" name_1", { "x" }, true, "btree" } }));
    // The reference names no columns, so it means the key in its declared order: x goes to b and y
    // to a. The table's name comes in the spelling of its own declaration.
    EXPECT_EQ(odd.foreignKeys,
              (QList<ForeignKeyInfo> {
                  { "fk_odd \" name_x_0", "x", {}, "SQLiteData", "b", "CASCADE" },
                  { "fk_odd \" name_y_0", "y", {}, "SQLiteData", "a", "CASCADE", "NO ACTION", 0, false, true } }));

    ASSERT_EQ(schema.views().size(), 2);
    // A view on a missing table is listed without columns instead of making the whole fetch fail.
    EXPECT_EQ(schema.views()[0], (TableInfo { .name = "broken", .schema = "main", .kind = SchemaTableKind::view }));
    EXPECT_EQ(schema.views()[1].columns.size(), 1);
}

}
