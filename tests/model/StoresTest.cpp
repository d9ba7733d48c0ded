/*
 * Runs the history, snippet and saved query stores on an SQLite file and checks what they find, in
 * which order, and what they refuse. The fixture's tables start out empty, so the expected ids are
 * simply the order of insertion, counted from 1. Raw SQL goes in through execute where a test
 * needs rows with particular contents or in great number. Placeholder expansion needs no database,
 * and the shared stores are tried outside the fixture.
 */
#include "model/store/AppDatabase.h"
#include "model/store/HistoryStore.h"
#include "model/store/SavedQueryStore.h"
#include "model/store/SnippetStore.h"
#include "support/Testing.h"

namespace {

class Stores : public testing::Test {
protected:
    void execute(const QString &script)
    {
        // Waiting makes the rows visible to the next line and lets an SQL error reach the test as
        // an exception.
        wait(database.write([script](SQLiteConnection &db) { db.execute(script); }));
    }

    // Must stay above the stores: members are built in this order, and both stores are constructed
    // from it.
    AppDatabase database { TestRun::makeFolder() + "/history.db" };
    const HistoryStore history { database };
    const SnippetStore snippets { database };
};

// Reduces the records to their ids and keeps their order, so that one comparison checks both the
// hits and the sorting.
QList<qint64> ids(const auto &future)
{
    QList<qint64> found;
    for (const auto &record : wait(future))
        found.append(record.id.value());
    return found;
}

using Ids = QList<qint64>;

}

TEST_F(Stores, HistoryIsSearchedByWholeWordsNewestFirst)
{
    for (const char *sql : { "SELECT * FROM Users", "DELETE FROM users_archive", "TABLE superusers", "TABLE café" })
        wait(history.add({ .sql = sql }));
    // One matching word is enough: "select superusers" finds row 3 by the second word and row 1 by
    // the first. An underscore parts words, so "USERS" finds users_archive but not superusers.
    // Operators and quotes of the full-text syntax have no effect, a query without any word finds
    // nothing, and an empty one or a lone star lists everything.
    const QList<std::pair<QString, Ids>> cases {
        { "USERS", { 2, 1 } },
        { "use", {} },
        { "select superusers", { 3, 1 } },
        { "CAFÉ", { 4 } },
        { "\"archive* NOT (sql: NEAR", { 2 } },
        { QString("word ").repeated(2000) + "delete", { 2 } },
        { "…", {} },
        { "", { 4, 3, 2, 1 } },
        { " * ", { 4, 3, 2, 1 } },
    };
    for (const auto &[query, expected] : cases)
        EXPECT_EQ(ids(history.search(query)), expected) << query.left(40);
    EXPECT_EQ(ids(history.search("from", 1)), Ids { 2 });
    EXPECT_EQ(ids(history.search("*", 1)), Ids { 4 });
    // Two entries after skipping one: of 4, 3, 2, 1 that leaves 3 and 2.
    EXPECT_EQ(ids(history.recent(2, 1)), (Ids { 3, 2 }));
}

TEST_F(Stores, HistoryEntriesReadBackAndGoFromTheIndexWhenDeleted)
{
    HistoryEntry entry { .sql = "SELECT secret",
                         .connectionId = "c",
                         .databaseName = "shop",
                         .executedAt = *parseISO8601("2024-05-01T12:30:00.025Z"),
                         .durationMs = 61'234,
                         .rowsAffected = 3,
                         .status = HistoryEntry::Status::cancelled,
                         .errorMessage = "stopped" };
    wait(history.add(entry));
    // Without an id there is no row to remove, so the answer is false and the entry stays.
    EXPECT_FALSE(wait(history.remove(entry)));
    entry.id = 1;
    EXPECT_EQ(wait(history.recent()), QList { entry });

    EXPECT_TRUE(wait(history.remove(entry)));
    EXPECT_FALSE(wait(history.remove(entry)));
    // The entry still carries id 1, yet the new row gets 2: add ignores the id, and that of a
    // deleted row is not used again.
    wait(history.add(entry));
    EXPECT_EQ(ids(history.search("secret")), Ids { 2 });
    wait(history.clear());
    EXPECT_EQ(wait(history.count()), 0);
    // With rank 1, FTS5 also compares the index with the table it covers and raises an error if
    // they differ, so words left behind by clear would be noticed.
    EXPECT_NO_THROW(execute("INSERT INTO history_fts(history_fts, rank) VALUES ('integrity-check', 1)"));
}

TEST_F(Stores, AFullHistoryDropsItsOldestEntry)
{
    // Row i is dated i seconds before 2020, so the clock runs against the ids: row 1 has the
    // latest time and row 10,000 the earliest.
    execute(R"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
        INSERT INTO history (sql, connectionId, executedAt)
        SELECT 'SELECT word' || i, '', datetime('2020-01-01', -i || ' seconds') FROM n)");
    wait(history.add({ .sql = "SELECT newest" }));
    EXPECT_EQ(wait(history.count()), 10'000);
    // The entry added last has id 10,001 and pushes out row 1, the lowest id, so "word1" finds
    // nothing. Going by the time, row 10,000 would have gone instead.
    EXPECT_EQ(ids(history.search("word1 word2 newest")), (Ids { 10'001, 2 })) << "whatever the clock said";
    EXPECT_EQ(wait(history.search("select")).size(), 500);
}

TEST_F(Stores, SnippetsAreSavedInPlaceAndKeepTheirKeywordsApart)
{
    // Both times go in empty, so updatedAt can only come back later than createdAt if saving sets
    // it.
    Snippet first = wait(snippets.save({ .name = "first", .keyword = "k", .createdAt = {}, .updatedAt = {} }));
    EXPECT_EQ(first.id, 1);
    EXPECT_GT(first.updatedAt, first.createdAt);
    first.sql = "SELECT 1";
    first = wait(snippets.save(first));
    EXPECT_EQ(first.sql, "SELECT 1");
    Snippet second = wait(snippets.save({ .name = "second" }));
    // Taken before the two refused saves, to show that these leave the table as it was.
    const QList stored { first, second };

    second.keyword = "k";
    EXPECT_EQ(failureOf([&] { wait(snippets.save(second)); }), "Another snippet already uses this keyword.");
    EXPECT_EQ(failureOf([&] { wait(snippets.save({})); }), "Only one snippet can be without a keyword.");
    EXPECT_EQ(wait(snippets.fetchAll()), stored);

    EXPECT_TRUE(wait(snippets.remove(first)));
    EXPECT_FALSE(wait(snippets.remove(first)));
    // Saving a snippet whose row is gone inserts it again under its old id.
    EXPECT_EQ(wait(snippets.save(first)).id, 1);
}

TEST_F(Stores, SnippetsAreSearchedInAllTextsButTheFolder)
{
    // Nobody waits for these saves, so the expected ids rest on the database doing the writes in
    // the order of the calls and before the searches.
    snippets.save({ .name = "d orders", .keyword = "1" });
    snippets.save({ .name = "c", .keyword = "order", .folder = "z" });
    snippets.save({ .name = "b", .keyword = "3", .sql = "Order by" });
    snippets.save({ .name = "a", .keyword = "4", .folder = "z", .description = "reorder" });
    snippets.save({ .name = "e", .keyword = "5", .folder = "order" });
    EXPECT_EQ(ids(snippets.search("ORDER")), (Ids { 4, 3, 2, 1 }));
    // Without a search text the snippets are grouped by folder, those without one first, and
    // sorted by name within it: b, d orders, then e in "order", then a and c in "z".
    EXPECT_EQ(ids(snippets.search("")), (Ids { 3, 1, 5, 4, 2 }));
}

TEST(Snippet, FillsInItsPlaceholdersAndTellsWhereTheCaretGoes)
{
    const auto expand = [](const char *sql) { return Snippet { .sql = sql }.expand("orders", "public", "shop"); };
    const auto [text, caret] = expand("${schema}.${table} ${cursor}${database}${cursor} ${TABLE} ${column}");
    EXPECT_EQ(text, "public.orders shop ${TABLE} ${column}");
    // "public.orders " is 14 characters long, and the first ${cursor} stood right after it. The
    // second is removed without moving the caret; without any, the caret goes to the end of the
    // text.
    EXPECT_EQ(caret, 14);
    EXPECT_EQ(expand("${table}").caret, 6);
    EXPECT_THAT(expand("${date}").text.toStdString(), testing::MatchesRegex("20..-..-..T..:..:..Z"));
}

TEST_F(Stores, SavedQueriesAreThoseOfTheConnectionThatRunOnItsEngine)
{
    execute(R"(INSERT INTO saved_queries (name, sql, folderPath, connectionId, databaseType) VALUES
        ('b', '', 'f', 'c', 'postgresql'), ('z', '', NULL, 'c', NULL), ('a', '', 'f', 'c', 'mysql'),
        ('a', '', NULL, 'other', 'unknown'))");
    const SavedQueryStore queries(database);
    // Query 2 has no folder and comes first, then folder f by name: a is 3, b is 1.
    EXPECT_EQ(ids(queries.fetchForConnection("c")), (Ids { 2, 3, 1 }));
    EXPECT_EQ(ids(queries.fetchForConnection("c", DatabaseType::postgresql)), (Ids { 2, 1 }));
    // Query 2 names no engine. That makes it fit PostgreSQL above, but not MongoDB.
    EXPECT_EQ(ids(queries.fetchForConnection("c", DatabaseType::mongodb)), Ids {});
    // An engine name that can't be read is an error for the whole fetch; the row isn't silently
    // left out.
    EXPECT_THROW(wait(queries.fetchForConnection("other")), SQLiteError);
}

TEST(SharedStores, KeepTheirDataInAFile)
{
    HistoryStore::shared().add({ .sql = "SELECT 1" });
    // The shared history is not the fixture's and may hold other entries, so only a lower bound
    // can be checked.
    EXPECT_GT(wait(HistoryStore::shared().count()), 0);
    EXPECT_EQ(wait(AppDatabase::open().state()), AppDatabase::State::sound);
}
