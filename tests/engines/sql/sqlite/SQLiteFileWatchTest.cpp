/*
 * Checks that an open engine notices when its database file is replaced, and that writes,
 * checkpoints and vacuums by another program do not pass for a replacement. The shell changes or
 * swaps app.db under a live connection; then the engine runs SQL, checks its connection or
 * connects again. Because app.db and new.db differ in one word, the word that is read tells which
 * file answered. Several tests also look at the file from outside with sqlite3, to see that no old
 * pages got into it.
 */
#include "engines/sql/sqlite/SQLiteEngine.h"

#include "support/Testing.h"

#include <QProcess>

using testing::HasSubstr;

namespace {

std::shared_ptr<SQLiteEngine> connected(const QString &path)
{
    const auto engine = std::make_shared<SQLiteEngine>(path);
    wait(engine->connect());
    return engine;
}

QString firstCell(SQLiteEngine &engine, const QString &sql)
{
    return wait(engine.execute(sql)).value(0, 0).description();
}

/// A folder with app.db, which holds "old", and its successor new.db, which differs in nothing but the row "new".
class WatchedSQLiteFile : public testing::Test {
protected:
    WatchedSQLiteFile()
    {
        // SQLite takes a double-quoted name that fits no column for a text, which leaves the
        // single quotes to the shell.
        run("sqlite3 app.db 'PRAGMA journal_mode = WAL; CREATE TABLE t AS SELECT \"old\" AS word;'");
        // The copy is complete without a log, since sqlite3 writes the log back into app.db when
        // it closes as the last user.
        run("cp app.db new.db; sqlite3 new.db 'UPDATE t SET word = \"new\"'");
    }

    // With -e a failing command ends the chain and its exit code fails the test. Names in commands
    // are relative to the test's folder.
    QString run(const QString &command) const
    {
        QProcess shell;
        shell.setWorkingDirectory(folder);
        shell.start("sh", { "-ec", command });
        EXPECT_TRUE(shell.waitForFinished(60'000));
        EXPECT_EQ(shell.exitCode(), 0) << command << QString(shell.readAllStandardError());
        return shell.readAllStandardOutput().trimmed();
    }

    const QString folder = TestRun::makeFolder();
    const QString path = folder + "/app.db";
};

TEST_F(WatchedSQLiteFile, NeitherReadsNorWritesAFileThatAnotherHasTakenThePlaceOf)
{
    // With this setting the log stays behind on closing: new.db itself still says "new", and
    // "newer" stands only in new.db-wal.
    const QString leaveLog = "sqlite3 new.db '.dbconfig no_ckpt_on_close on' 'UPDATE t SET word = \"newer\"'; ";
    // mv puts a different file at the path, while cp overwrites the very file that is open. The
    // other cases vary what remains of the log; the loop with until copies again until app.db is
    // younger than its log.
    const std::pair<QString, QString> cases[] {
        { "mv new.db app.db", "new" },
        { "cp new.db app.db", "new" },
        { "rm app.db-wal app.db-shm; cp new.db app.db", "new" },
        { "sqlite3 app.db 'DELETE FROM t; PRAGMA wal_checkpoint'; cp new.db app.db", "new" },
        { "sqlite3 app.db 'DELETE FROM t; PRAGMA wal_checkpoint(TRUNCATE)';"
          "until [ app.db -nt app.db-wal ]; do cp new.db app.db; done",
          "new" },
        { leaveLog + "cp new.db app.db; cp new.db-wal app.db-wal", "newer" },
        { leaveLog + "rm app.db*; cp new.db app.db; cp new.db-wal app.db-wal", "newer" },
    };
    // Each case uses up both files, so they are restored from this copy.
    run("mkdir start; cp *.db start");
    for (const auto &[replace, expected] : cases) {
        run("rm -f *.db*; cp start/*.db .");
        const auto engine = connected(path);
        // This puts a change into the log of the old file, which must not reach the new one.
        wait(engine->execute("UPDATE t SET word = 'ours'"));
        run(replace);
        const auto next = connected(path);
        for (const char *sql : { "SELECT word FROM t", "UPDATE t SET word = 'lost'" })
            EXPECT_THAT(failureOf([&] { wait(engine->execute(sql)); }).toStdString(),
                        HasSubstr("moved, replaced or deleted"))
                << replace;
        // The old engine closes before the file is examined, because closing may write a log back,
        // and that would damage the successor.
        wait(engine->disconnect());
        EXPECT_EQ(firstCell(*next, "SELECT word FROM t"), expected) << replace;
        wait(next->disconnect());
        EXPECT_EQ(run("sqlite3 app.db 'SELECT word FROM t; PRAGMA integrity_check'"), expected + "\nok") << replace;
    }

    run("rm *.db*; cp start/*.db .");
    // An engine that has run no statement yet must notice the swap too.
    const auto unused = connected(path);
    run("cp new.db app.db");
    EXPECT_THROW(wait(unused->execute("SELECT word FROM t")), DatabaseError);
}

TEST_F(WatchedSQLiteFile, GoesOnWhileAnotherProgramWritesCopiesItsLogAndTidiesUp)
{
    const auto engine = connected(path);
    // These grow, copy, restart or empty the log, or rewrite the file, yet it stays the same
    // database.
    for (const QString sql : { "INSERT INTO t VALUES (1)", "PRAGMA wal_checkpoint", "PRAGMA wal_checkpoint(RESTART)",
                               "INSERT INTO t VALUES (2)", "PRAGMA wal_checkpoint(TRUNCATE)", "VACUUM",
                               "DELETE FROM t; PRAGMA wal_checkpoint(TRUNCATE); INSERT INTO t VALUES (3)" }) {
        // A checkpoint prints a row of its own, so only the last line, the count, is kept.
        const QString rows = run("sqlite3 app.db '" + sql + "' '.mode list' 'SELECT count(*) FROM t' | tail -n 1");
        EXPECT_EQ(firstCell(*engine, "SELECT count(*) FROM t"), rows) << sql;
        wait(engine->checkConnection());
    }
    // The engine's own steps remove the log, rewrite the file and create a log again; it must not
    // mistake them for a swap.
    wait(engine->execute("PRAGMA journal_mode = DELETE; VACUUM; PRAGMA journal_mode = WAL"));
    wait(engine->execute("DELETE FROM t"));

    QProcess writer;
    writer.start("sqlite3", { "-cmd", ".timeout 60000", path });
    // With rows of 3,000 bytes and a checkpoint due from 3 pages on, the log is copied into the
    // file again and again while the engine writes.
    writer.write("PRAGMA synchronous = OFF; PRAGMA wal_autocheckpoint = 3;"
                 + QByteArray("INSERT INTO t VALUES (randomblob(3000));").repeated(2000));
    writer.closeWriteChannel();
    int own = 0;
    for (; writer.state() != QProcess::NotRunning; ++own) {
        wait(engine->execute("INSERT INTO t VALUES ('own')"));
        wait(engine->checkConnection());
    }
    EXPECT_EQ(firstCell(*engine, "SELECT count(*) FROM t"), QString::number(2000 + own));
}

TEST_F(WatchedSQLiteFile, KeepsAnotherProgramsLogOutOfTheNextFile)
{
    const QString write = "sqlite3 app.db 'UPDATE t SET word = \"theirs\"'";
    auto engine = connected(path);
    // The engine still has the file open, so the shell is not the last user and its change stays
    // in the log.
    run(write);
    // The program has paused by the second look.
    wait(engine->checkConnection());
    wait(engine->checkConnection());
    run("cp new.db app.db");
    EXPECT_THROW(wait(engine->checkConnection()), DatabaseError);
    wait(engine->connect());
    EXPECT_EQ(firstCell(*engine, "SELECT word FROM t"), "new");

    // Here the engine gets no look between the other program's change and the copy. It then
    // refuses to connect rather than drop or apply that log, until someone moves it away.
    run(write + "; cp new.db app.db");
    EXPECT_THROW(wait(engine->checkConnection()), DatabaseError);
    EXPECT_THAT(failureOf([&] { wait(engine->connect()); }).toStdString(), HasSubstr("app.db-wal still held changes"));
    run("mv app.db-wal aside");
    wait(engine->connect());
    EXPECT_EQ(firstCell(*engine, "SELECT word FROM t"), "new");
}

TEST_F(WatchedSQLiteFile, IsNotMixedWithAnOldOneOfAnotherSizeThatIsStillOpenElsewhere)
{
    run("cp app.db small.db; sqlite3 new.db 'INSERT INTO t VALUES (zeroblob(900000))'; cp new.db large.db");
    // The file once grows and once shrinks beneath the connections.
    for (const auto &[before, after] : { std::pair("small", "large"), std::pair("large", "small") }) {
        run(QString("rm app.db*; cp %1.db app.db").arg(before));
        const auto engine = connected(path), another = connected(path);
        // The condition spares the large blob.
        wait(engine->execute("UPDATE t SET word = 'ours' WHERE length(word) < 9"));
        run(QString("cp %1.db app.db").arg(after));
        EXPECT_THROW(wait(engine->checkConnection()), DatabaseError);
        // The other connection of this program makes way by itself.
        wait(engine->connect());
        wait(engine->execute("UPDATE t SET word = 'ours' WHERE length(word) < 9"));
        // The checkpoint prints a line first, so only the end of the output tells of the
        // integrity.
        EXPECT_EQ(run("sqlite3 app.db 'PRAGMA wal_checkpoint; PRAGMA integrity_check'").right(3), "\nok");

        QProcess program;
        program.start("sqlite3", { path, "-cmd", "SELECT 'open' FROM t LIMIT 1" });
        // The printed row proves that the program has the file open before it is replaced.
        ASSERT_TRUE(eventually([&] { return program.canReadLine(); }));
        run(QString("cp %1.db app.db").arg(before));
        EXPECT_THROW(wait(engine->checkConnection()), DatabaseError);
        // Unlike the second engine above, another process cannot be made to let go, so connecting
        // fails until it has ended.
        EXPECT_THAT(failureOf([&] { wait(engine->connect()); }).toStdString(),
                    HasSubstr("another program had it open"));
        program.closeWriteChannel();
        ASSERT_TRUE(program.waitForFinished(60'000));
        wait(engine->connect());
        EXPECT_EQ(run("sqlite3 app.db 'SELECT count(*) FROM t'"), firstCell(*engine, "SELECT count(*) FROM t"));
    }
}

TEST_F(WatchedSQLiteFile, ReadsAFileWithoutALogAnewThatDiffersOnlyInItsRows)
{
    run("for file in app.db new.db; do sqlite3 $file 'PRAGMA journal_mode = DELETE'; done");
    run("sqlite3 new.db 'UPDATE t SET word = \"newer\"'");
    const auto engine = connected(path);
    // Both files have now been written to as often, by which SQLite tells whether its cache holds.
    wait(engine->execute("UPDATE t SET word = 'ours'"));
    // Copies until the time of app.db is later than after the engine's write, since two writes
    // within one step of the clock would bear the same time.
    run("touch -r app.db before; until [ app.db -nt before ]; do cp new.db app.db; done");
    EXPECT_EQ(firstCell(*engine, "SELECT word FROM t"), "newer");
}

TEST_F(WatchedSQLiteFile, ReadsTheTablesOfAFileThatWasMadeAnew)
{
    // In the old file t was created first, in this one others was. An engine that kept the old
    // schema would look for t where others now lies and find 7 or 8 instead of "made anew".
    const QString remake = "rm -f new.db*; sqlite3 new.db 'PRAGMA journal_mode = %1;"
                           "CREATE TABLE others AS SELECT 7 AS word; CREATE TABLE t AS SELECT \"made anew\" AS word'; "
                           "sqlite3 new.db '.dbconfig no_ckpt_on_close on' 'UPDATE others SET word = 8'; "
                           "touch -r app.db before; until [ app.db -nt before ]; do cp new.db app.db; done; ";
    // SQLite reads the schema again only when the count of its changes differs.
    run("sqlite3 app.db 'CREATE TABLE more (n)'");
    for (const QString &replace :
         { remake.arg("DELETE"), remake.arg("WAL") + "cp new.db-shm app.db-shm; cp new.db-wal app.db-wal" }) {
        // Both files get the same journal mode, so that this does not give the swap away.
        run("sqlite3 app.db 'PRAGMA journal_mode = " + QString(replace.contains("WAL") ? "WAL'" : "DELETE'"));
        const auto engine = connected(path);
        // This read makes the engine load the old schema; without it nothing could be out of date.
        EXPECT_NE(firstCell(*engine, "SELECT word FROM t"), "");
        run(replace);
        EXPECT_EQ(firstCell(*engine, "SELECT word FROM t"), "made anew") << replace;
        wait(engine->disconnect());
        run("rm app.db*; sqlite3 app.db 'CREATE TABLE t AS SELECT \"old\" AS word; CREATE TABLE more (n)'");
    }
}

}
