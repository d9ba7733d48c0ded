#pragma once

#include "model/DatabaseType.h"
#include "platform/Timestamp.h"

#include <QFuture>

class AppDatabase;

/// A named query that belongs to one saved connection.
struct SavedQuery {
    std::optional<qint64> id;
    QString name;
    QString sql;
    std::optional<QString> folderPath;
    /// The `uuidText` of the saved connection.
    QString connectionId;
    Timestamp createdAt;
    Timestamp updatedAt;
    /// Absent for SQL that was written for no engine in particular.
    std::optional<DatabaseType> databaseType;

    bool operator==(const SavedQuery &) const = default;
};

/// Reads the saved queries. A store is a handle to its database: cheap to copy, and free to go while its work runs.
class SavedQueryStore {
public:
    explicit SavedQueryStore(AppDatabase &database) : m_database(&database) { }
    static SavedQueryStore shared();

    /// By folder, those without one first, then by name. With a `databaseType`, only those that can run there.
    QFuture<QList<SavedQuery>> fetchForConnection(const QString &connectionId,
                                                  std::optional<DatabaseType> databaseType = {}) const;

private:
    AppDatabase *m_database;
};
