/*
 * Checks how the app's SQLite file is opened, migrated, replaced when damaged and used after that.
 * The tests work through stores built on an AppDatabase, wait for their results and ask state()
 * what became of the file: sound, begun anew, or given up for a database in memory. Several put a
 * prepared file in place first. Where a block encloses a database, its end closes it, and only
 * then is the file read, altered or opened again.
 */
#include "model/store/AppDatabase.h"

#include "model/NotificationNames.h"
#include "model/store/HistoryStore.h"
#include "model/store/SavedQueryStore.h"
#include "model/store/SnippetStore.h"
#include "platform/files/Files.h"
#include "support/Testing.h"

namespace {

using State = AppDatabase::State;

QString newPath() { return TestRun::makeFolder() + "/history.db"; }

void writeDirectly(const QString &path, const QString &script)
{
    // The connection lasts only for this statement, so the file is closed before an AppDatabase
    // opens it.
    SQLiteConnection(path, SQLiteConnection::Mode::readWriteCreate).execute(script);
}

}

TEST(AppDatabase, KeepsWhatWasStoredAndASecondStartChangesNothing)
{
    const QString path = newPath();
    {
        AppDatabase database(path);
        HistoryStore(database).add({ .sql = "SELECT 1" }); // not awaited, as when the user quits at once
    }
    // The first database is gone by now, so its destructor must have seen the pending entry into
    // the file. From here on not a byte may change.
    const auto before = readFile(path);
    AppDatabase database(path);
    EXPECT_EQ(wait(database.state()), State::sound);
    EXPECT_EQ(wait(HistoryStore(database).count()), 1);
    EXPECT_TRUE(readFile(path) == before);
}

TEST(AppDatabase, AnOlderFileMigratesAndKeepsItsRows)
{
    const QString path = newPath();
    // Only the history table is on record as migrated. saved_queries exists without a record and
    // lacks the last field of SavedQuery, and there is no table for snippets, so the migrations
    // meet all three situations.
    writeDirectly(path, R"(
        CREATE TABLE migrations (identifier TEXT NOT NULL PRIMARY KEY);
        INSERT INTO migrations VALUES ('v1_create_history');
        CREATE TABLE history (id INTEGER PRIMARY KEY AUTOINCREMENT, sql, connectionId, databaseName, executedAt,
            durationMs, rowsAffected, status, errorMessage);
        INSERT INTO history VALUES (7, 'SELECT * FROM orders', 'c', 'shop', '2020-01-02 03:04:05.678', 5, 6, 'error', 'no');
        CREATE TABLE saved_queries (id INTEGER PRIMARY KEY, name, sql, folderPath, connectionId, createdAt, updatedAt);
        INSERT INTO saved_queries VALUES (3, 'old', 'SELECT 2', NULL, 'c', '2020-01-02 03:04:05', '2020-01-02 03:04:05');
    )");
    // The saved query has whole seconds and the history entry has .678 more, which must survive
    // the reading.
    const Timestamp time = *parseISO8601("2020-01-02T03:04:05Z");
    const HistoryEntry entry { 7, "SELECT * FROM orders",      "c", "shop", time + std::chrono::milliseconds(678), 5,
                               6, HistoryEntry::Status::error, "no" };
    const SavedQuery query { 3, "old", "SELECT 2", std::nullopt, "c", time, time, std::nullopt };

    // The second time the file has every change but no record of them.
    for (int start = 0; start < 2; ++start) {
        AppDatabase database(path);
        EXPECT_EQ(wait(HistoryStore(database).search("orders")), QList { entry });
        EXPECT_EQ(wait(SavedQueryStore(database).fetchForConnection("c")), QList { query });
        EXPECT_THAT(wait(SnippetStore(database).fetchAll()), testing::IsEmpty());
        const auto forgetMigrations = [](SQLiteConnection &db) {
            db.execute("DELETE FROM migrations");
            return db.changes();
        };
        // Five records are deleted after each start, so the second start has gone through the
        // migrations again on tables that already had their changes.
        EXPECT_EQ(wait(database.write(forgetMigrations)), 5);
    }
}

TEST(AppDatabase, WorksInMemoryWhereItCannotOpenTheFile)
{
    // The path is that of a folder, which SQLite cannot open as a database.
    AppDatabase database(TestRun::makeFolder());
    EXPECT_EQ(wait(database.state()), State::inMemory);
    wait(SnippetStore(database).save({ .name = "kept for now" }));
    EXPECT_EQ(wait(SnippetStore(database).fetchAll()).size(), 1);
}

TEST(AppDatabase, KeepsADamagedFileAsideAndBeginsAnew)
{
    const QString damaged = newPath(), halfDamaged = newPath();
    const QByteArray content(4096, 'x');
    writeFileAtomically(damaged, content);
    wait(AppDatabase(halfDamaged).state());
    const QByteArray whole = *readFile(halfDamaged);
    // Keeps the first 4096 bytes, with SQLite's header, and spoils the rest. Such a file still
    // looks like a database at its start, unlike the one made of x alone.
    writeFileAtomically(halfDamaged, whole.first(4096) + QByteArray(whole.size() - 4096, 'x'));
    for (const QString &path : { damaged, halfDamaged }) {
        {
            AppDatabase database(path);
            wait(SnippetStore(database).save({ .name = "kept" }));
            EXPECT_EQ(wait(database.state()), State::begunAnew);
        }
        // The second opening finds the new file sound and with its snippet, so the replacement
        // happens once and not at each start.
        AppDatabase database(path);
        EXPECT_EQ(wait(SnippetStore(database).fetchAll()).size(), 1);
        EXPECT_EQ(wait(database.state()), State::sound);
    }
    EXPECT_EQ(readFile(damaged + ".unreadable"), content);
}

TEST(AppDatabase, TellsOfDamageThatShowsOnlyLater)
{
    const QString path = newPath();
    {
        AppDatabase database(path);
        wait(HistoryStore(database).add({ .sql = "SELECT 1" }));
    }
    {
        SQLiteConnection direct(path, SQLiteConnection::Mode::readOnly);
        // The root page is where the table begins. SQLite counts pages from 1, so with pages of
        // 4096 bytes page 2 starts at byte 4096, hence the subtraction below.
        SQLiteStatement page = direct.prepare("SELECT rootpage FROM sqlite_master WHERE name = 'history'");
        ASSERT_TRUE(page.step());
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite) && file.seek((page.integer(0) - 1) * 4096));
        file.write(QByteArray(4096, 'x'));
    }
    AppDatabase database(path);
    // The damage lies in the history table alone and goes unnoticed on opening. It shows only when
    // the table is read.
    ASSERT_EQ(wait(database.state()), State::sound);
    const QObject owner;
    bool isTold = false;
    // Observed before the read that uncovers the damage, or the notification could be missed.
    notifications().observe(brindleHistoryReplaced, &owner, [&isTold] { isTold = true; });

    // The read that meets the damage gives an empty list and does not throw.
    EXPECT_THAT(wait(HistoryStore(database).recent()), testing::IsEmpty());
    EXPECT_TRUE(eventually([&isTold] { return isTold; }));
    EXPECT_EQ(wait(database.state()), State::begunAnew);
}

/// SQLite writes no more into a file that was replaced, nor into one whose disk was read-only when it was opened.
TEST(AppDatabase, WritesAgainAfterItsFileWasRestoredFromABackup)
{
    const QString path = newPath();
    AppDatabase database(path);
    wait(HistoryStore(database).add({ .sql = "SELECT 1" }));
    // The content is the same, but a new file takes the place of the one that the database has
    // open.
    writeFileAtomically(path, *readFile(path));
    wait(HistoryStore(database).add({ .sql = "SELECT 2" }));
    EXPECT_EQ(wait(HistoryStore(database).count()), 2);
    // A second database reads from the path itself, so both entries must be in the file that lies
    // there now.
    AppDatabase later(path);
    EXPECT_EQ(wait(HistoryStore(later).count()), 2);
}

TEST(AppDatabase, AfterAFailedMigrationWhatIsThereStillWorks)
{
    const QString path = newPath();
    // The view takes the name that the table of snippets needs, so that migration fails. The
    // history works all the same, and only the use of snippets throws.
    writeDirectly(path, "CREATE VIEW snippets AS SELECT 1");
    AppDatabase database(path);
    EXPECT_EQ(wait(HistoryStore(database).count()), 0);
    EXPECT_THROW(wait(SnippetStore(database).fetchAll()), SQLiteError);
}
