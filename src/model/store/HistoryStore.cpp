/*
 * Records query runs in the `history` table and reads them back, with each operation queued as one
 * job on the AppDatabase. Adding also prunes, in the same transaction. Searching goes through the
 * full-text table `history_fts`, which is not written here: triggers on `history` keep it in step.
 * Jobs capture copies of their arguments, since they run after the call has returned.
 */
#include "model/store/HistoryStore.h"

#include "model/store/AppDatabase.h"
#include "model/store/StoredRecords.h"

#include <QRegularExpression>

namespace {

// `readEntry` takes cells by their position here and `add` binds in this order, so all three
// change together.
constexpr QLatin1String
    columns("id, sql, connectionId, databaseName, executedAt, durationMs, rowsAffected, status, errorMessage");

HistoryEntry readEntry(const SQLiteStatement &row)
{
    return { .id = row.integer(0),
             .sql = row.text(1),
             .connectionId = row.text(2),
             .databaseName = row.text(3),
             .executedAt = readDate(row, 4),
             .durationMs = row.integer(5),
             .rowsAffected = row.integer(6),
             .status = readEnum<HistoryEntry::Status>(row, 7),
             .errorMessage = row.optionalText(8) };
}

qint64 countEntries(SQLiteConnection &db)
{
    SQLiteStatement count = db.prepare("SELECT COUNT(*) FROM history");
    count.step();
    return count.integer(0);
}

void prune(SQLiteConnection &db)
{
    // With 10,001 entries the excess is 1, and the entry with the lowest id goes. Ids only grow,
    // so the lowest was added first.
    const qint64 excess = countEntries(db) - HistoryStore::maxEntries;
    if (excess > 0)
        // Not by time: a clock may have been set back.
        db.prepare("DELETE FROM history WHERE id IN (SELECT id FROM history ORDER BY id LIMIT ?)", excess).run();
}

/// A full-text query for any of the words. They are quoted and hold no quote, so none is taken for an operator.
QString anyWordPattern(const QString &query)
{
    // Splits at everything but ASCII letters, digits and characters beyond ASCII. `user_id = 42`
    // becomes `"user" OR "id" OR "42"`, while `* = ?` has no word and gives an empty pattern.
    static const QRegularExpression separators(R"([^A-Za-z0-9\x{80}-\x{10FFFF}]+)");
    const QStringList words = query.split(separators, Qt::SkipEmptyParts);
    return words.isEmpty() ? QString() : '"' + words.join("\" OR \"") + '"';
}

}

HistoryStore HistoryStore::shared() { return HistoryStore(AppDatabase::open()); }

QFuture<void> HistoryStore::add(const HistoryEntry &entry) const
{
    return m_database->write([entry](SQLiteConnection &db) {
        // The NULL makes SQLite assign the id; one that the entry already has is ignored.
        db.prepare("INSERT INTO history (" + columns + ") VALUES (NULL, ?, ?, ?, ?, ?, ?, ?, ?)", entry.sql,
                   entry.connectionId, entry.databaseName, storedDate(entry.executedAt), entry.durationMs,
                   entry.rowsAffected, rawValue(entry.status), entry.errorMessage)
            .run();
        prune(db);
    });
}

QFuture<QList<HistoryEntry>> HistoryStore::recent(int limit, int offset) const
{
    return m_database->read([limit, offset](SQLiteConnection &db) {
        // The id settles the order of entries from the same millisecond, so that pages taken by
        // offset do not mix them.
        const QString sql = "SELECT " + columns + " FROM history ORDER BY executedAt DESC, id DESC LIMIT ? OFFSET ?";
        return readAll(db.prepare(sql, limit, offset), readEntry);
    });
}

QFuture<QList<HistoryEntry>> HistoryStore::search(const QString &query, int limit) const
{
    const QString pattern = anyWordPattern(query);
    // An empty pattern would be a syntax error to MATCH.
    if (pattern.isEmpty())
        return recent(limit);
    // The unary plus in `+id` bars SQLite from looking rows up by id, which leaves it the index on
    // `executedAt`. Without it the matches would be fetched first and then sorted.
    return m_database->read([pattern, limit](SQLiteConnection &db) {
        // Walking the index of times reads only the rows that are given; sorting the matches would read them all.
        const QString sql = "SELECT " + columns
            + " FROM history WHERE +id IN (SELECT rowid FROM history_fts WHERE history_fts MATCH ?)"
              " ORDER BY executedAt DESC, id DESC LIMIT ?";
        return readAll(db.prepare(sql, pattern, limit), readEntry);
    });
}

QFuture<qint64> HistoryStore::count() const { return m_database->read(&countEntries); }

QFuture<bool> HistoryStore::remove(const HistoryEntry &entry) const
{
    return m_database->write([id = entry.id](SQLiteConnection &db) {
        // An entry that was not stored has no id and binds NULL, which equals nothing, so no row
        // goes and the result is false.
        db.prepare("DELETE FROM history WHERE id = ?", id).run();
        // Must directly follow the DELETE, as another change would replace the count.
        return db.changes() > 0;
    });
}

QFuture<void> HistoryStore::clear() const
{
    // The delete trigger empties the full-text index along with the table. Numbering goes on from
    // the highest id so far.
    return m_database->write([](SQLiteConnection &db) { db.execute("DELETE FROM history"); });
}
