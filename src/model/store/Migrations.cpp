/*
 * Brings the schema of history.db up to date by running the steps of a fixed list that the file
 * has no record of. The `migrations` table holds the identifiers of the steps already applied, and
 * each step commits together with its record. Steps are written to be repeatable, because the
 * tables may exist without a record.
 */
#include "model/store/Migrations.h"

#include "model/sqlite/SQLiteConnection.h"

namespace {

// AUTOINCREMENT keeps the ids of deleted rows from being used again, which pruning by id relies
// on. The index on `executedAt` serves the newest-first listing and the search.
void createHistory(SQLiteConnection &db)
{
    db.execute(R"(
        CREATE TABLE IF NOT EXISTS "history" (
            "id" INTEGER PRIMARY KEY AUTOINCREMENT,
            "sql" TEXT NOT NULL,
            "connectionId" TEXT NOT NULL,
            "databaseName" TEXT NOT NULL DEFAULT '',
            "executedAt" DATETIME NOT NULL,
            "durationMs" INTEGER NOT NULL DEFAULT 0,
            "rowsAffected" INTEGER NOT NULL DEFAULT 0,
            "status" TEXT NOT NULL DEFAULT 'success',
            "errorMessage" TEXT);
        CREATE INDEX IF NOT EXISTS "idx_history_executed_at" ON "history"("executedAt");
        CREATE INDEX IF NOT EXISTS "idx_history_connection" ON "history"("connectionId");
    )");
}

// With `content='history'` the full-text table stores no copy of the SQL and depends on the
// triggers to follow each change. To remove a row FTS5 must be given the old text, hence the
// 'delete' inserts; an update removes the old and adds the new. The final 'rebuild' indexes
// entries that were there before the triggers.
void createHistoryIndex(SQLiteConnection &db)
{
    db.execute(R"(
        CREATE VIRTUAL TABLE IF NOT EXISTS "history_fts" USING fts5(sql, content='history', content_rowid='id');
        CREATE TRIGGER IF NOT EXISTS "__history_fts_ai" AFTER INSERT ON "history" BEGIN
            INSERT INTO "history_fts"("rowid", "sql") VALUES (new."id", new."sql");
        END;
        CREATE TRIGGER IF NOT EXISTS "__history_fts_ad" AFTER DELETE ON "history" BEGIN
            INSERT INTO "history_fts"("history_fts", "rowid", "sql") VALUES ('delete', old."id", old."sql");
        END;
        CREATE TRIGGER IF NOT EXISTS "__history_fts_au" AFTER UPDATE ON "history" BEGIN
            INSERT INTO "history_fts"("history_fts", "rowid", "sql") VALUES ('delete', old."id", old."sql");
            INSERT INTO "history_fts"("rowid", "sql") VALUES (new."id", new."sql");
        END;
        INSERT INTO "history_fts"("history_fts") VALUES('rebuild');
    )");
}

// The unique index makes SQLite refuse a second snippet with the same keyword. Both dates lack a
// default, so an insert has to supply them.
void createSnippets(SQLiteConnection &db)
{
    db.execute(R"(
        CREATE TABLE IF NOT EXISTS "snippets" (
            "id" INTEGER PRIMARY KEY AUTOINCREMENT,
            "name" TEXT NOT NULL,
            "keyword" TEXT NOT NULL DEFAULT '',
            "sql" TEXT NOT NULL,
            "folder" TEXT NOT NULL DEFAULT '',
            "description" TEXT NOT NULL DEFAULT '',
            "createdAt" DATETIME NOT NULL,
            "updatedAt" DATETIME NOT NULL);
        CREATE UNIQUE INDEX IF NOT EXISTS "idx_snippets_keyword" ON "snippets"("keyword");
    )");
}

// Creates the table as it was before `databaseType`, which a later step adds. A column added here
// would not reach files that have this step on record.
void createSavedQueries(SQLiteConnection &db)
{
    db.execute(R"(
        CREATE TABLE IF NOT EXISTS "saved_queries" (
            "id" INTEGER PRIMARY KEY AUTOINCREMENT,
            "name" TEXT NOT NULL,
            "sql" TEXT NOT NULL,
            "folderPath" TEXT,
            "connectionId" TEXT NOT NULL,
            "createdAt" DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP,
            "updatedAt" DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP);
        CREATE INDEX IF NOT EXISTS "idx_saved_queries_connection" ON "saved_queries"("connectionId");
    )");
}

void addSavedQueryDatabaseType(SQLiteConnection &db)
{
    // ADD COLUMN knows no IF NOT EXISTS and fails on a second run, so the column is looked up
    // first. The temporary statement is finalized before ALTER TABLE starts. Rows already there
    // get NULL, which is read as no type.
    if (!db.prepare("SELECT 1 FROM pragma_table_info('saved_queries') WHERE name = 'databaseType'").step())
        db.execute(R"(ALTER TABLE "saved_queries" ADD COLUMN "databaseType" TEXT)");
}

struct Migration {
    const char *identifier;
    /// Does no harm to a file that has the change but no record of it.
    void (*apply)(SQLiteConnection &);
};

// The order matters: the full-text step needs `history`, and the last one needs `saved_queries`.
// Identifiers are stored in users' files, so a renamed one would be applied again. New steps go at
// the end.
constexpr Migration migrations[] = {
    { "v1_create_history", createHistory },
    { "v1_fts5_history", createHistoryIndex },
    { "v1_create_snippets", createSnippets },
    { "v2_create_saved_queries", createSavedQueries },
    { "v3_saved_queries_database_type", addSavedQueryDatabaseType },
};

}

void migrateAppDatabase(SQLiteConnection &db)
{
    db.execute("CREATE TABLE IF NOT EXISTS migrations (identifier TEXT NOT NULL PRIMARY KEY)");
    for (const Migration &migration : migrations) {
        // A row means that the step is on record.
        if (db.prepare("SELECT 1 FROM migrations WHERE identifier = ?", migration.identifier).step())
            continue;
        // If the step throws, its record is rolled back with it, and the next attempt begins at
        // this step.
        db.write([&] {
            // Another process may have applied the step between the check above and the start of
            // this transaction. OR IGNORE then passes over its record, and the step runs again
            // without harm.
            db.prepare("INSERT OR IGNORE INTO migrations VALUES (?)", migration.identifier).run();
            migration.apply(db);
        });
    }
}
