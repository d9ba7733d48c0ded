#include "model/store/SnippetStore.h"

#include "model/store/AppDatabase.h"
#include "model/store/StoredRecords.h"

namespace {

constexpr QLatin1String columns("id, name, keyword, sql, folder, description, createdAt, updatedAt");

Snippet readSnippet(const SQLiteStatement &row)
{
    return { .id = row.integer(0),
             .name = row.text(1),
             .keyword = row.text(2),
             .sql = row.text(3),
             .folder = row.text(4),
             .description = row.text(5),
             .createdAt = readDate(row, 6),
             .updatedAt = readDate(row, 7) };
}

}

SnippetStore SnippetStore::shared() { return SnippetStore(AppDatabase::open()); }

QFuture<QList<Snippet>> SnippetStore::fetchAll() const
{
    return m_database->read([](SQLiteConnection &db) {
        return readAll(db.prepare("SELECT " + columns + " FROM snippets ORDER BY folder, name"), readSnippet);
    });
}

QFuture<QList<Snippet>> SnippetStore::search(const QString &query) const
{
    if (query.isEmpty())
        return fetchAll();
    return m_database->read([pattern = QString('%' + query + '%')](SQLiteConnection &db) {
        const QString sql = "SELECT " + columns
            + " FROM snippets WHERE name LIKE ?1 OR keyword LIKE ?1 OR sql LIKE ?1 OR description LIKE ?1"
              " ORDER BY name";
        return readAll(db.prepare(sql, pattern), readSnippet);
    });
}

QFuture<Snippet> SnippetStore::save(Snippet snippet) const
{
    snippet.updatedAt = currentTimestamp();
    return m_database->write([snippet](SQLiteConnection &db) {
        const QString sql = "INSERT INTO snippets (" + columns + ") VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)"
            + " ON CONFLICT (id) DO UPDATE SET (" + columns + ") = (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8) RETURNING "
            + columns;
        try {
            return readAll(db.prepare(sql, snippet.id, snippet.name, snippet.keyword, snippet.sql, snippet.folder,
                                      snippet.description, storedDate(snippet.createdAt),
                                      storedDate(snippet.updatedAt)),
                           readSnippet)
                .constFirst();
        } catch (const SQLiteError &error) {
            if (error.extendedCode() == SQLITE_CONSTRAINT_UNIQUE)
                throw SnippetKeywordTaken(snippet.keyword);
            throw;
        }
    });
}

QFuture<bool> SnippetStore::remove(const Snippet &snippet) const
{
    return m_database->write([id = snippet.id](SQLiteConnection &db) {
        db.prepare("DELETE FROM snippets WHERE id = ?", id).run();
        return db.changes() > 0;
    });
}
