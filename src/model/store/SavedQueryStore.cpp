/*
 * Reads the saved queries of one connection from the shared database, as a job on its queue. The
 * rows are selected by connection in SQL, then narrowed in C++ to those that fit a database type,
 * if one is given.
 */
#include "model/store/SavedQueryStore.h"

#include "model/store/AppDatabase.h"
#include "model/store/StoredRecords.h"

namespace {

// The positions are those of the SELECT in `fetchForConnection`. Folder and database type may be
// NULL and then stay absent.
SavedQuery readQuery(const SQLiteStatement &row)
{
    return { .id = row.integer(0),
             .name = row.text(1),
             .sql = row.text(2),
             .folderPath = row.optionalText(3),
             .connectionId = row.text(4),
             .createdAt = readDate(row, 5),
             .updatedAt = readDate(row, 6),
             .databaseType = row.isNull(7) ? std::nullopt : std::optional(readEnum<DatabaseType>(row, 7)) };
}

bool runsOn(const SavedQuery &query, DatabaseType type)
{
    // A query without a type is taken to be SQL: it fits sqlite but not mongodb. One with a type
    // fits that type alone.
    return query.databaseType ? query.databaseType == type : type != DatabaseType::mongodb;
}

}

SavedQueryStore SavedQueryStore::shared() { return SavedQueryStore(AppDatabase::open()); }

QFuture<QList<SavedQuery>> SavedQueryStore::fetchForConnection(const QString &connectionId,
                                                               std::optional<DatabaseType> databaseType) const
{
    return m_database->read([connectionId, databaseType](SQLiteConnection &db) {
        // SQLite sorts NULL first, so queries without a folder lead the list.
        const QString sql = "SELECT id, name, sql, folderPath, connectionId, createdAt, updatedAt, databaseType"
                            " FROM saved_queries WHERE connectionId = ? ORDER BY folderPath, name";
        QList<SavedQuery> queries = readAll(db.prepare(sql, connectionId), readQuery);
        if (databaseType)
            queries.removeIf([&](const SavedQuery &query) { return !runsOn(query, *databaseType); });
        return queries;
    });
}
