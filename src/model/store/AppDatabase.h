#pragma once

#include "model/sqlite/SQLiteConnection.h"
#include "platform/waiting/SerialQueue.h"

/// The program's own database, history.db: query history, snippets and saved queries. Their stores share its one
/// connection and queue. Failures arrive as SQLiteError where a future is awaited.
class AppDatabase {
public:
    /// Returns at once: opening and migrating is the queue's first job. When the file cannot be opened, a database in
    /// memory takes its place.
    explicit AppDatabase(const QString &path);

    /// The one in the application support folder. It closes, after its last job, with the application object.
    static AppDatabase &open();

    /// True when the file could not be opened, so that what is stored now is gone when the program ends.
    QFuture<bool> isInMemory();

    /// Runs `job(SQLiteConnection &)` with writing forbidden.
    template <typename Job> auto read(Job job)
    {
        return m_queue.run([this, job = std::move(job)] { return m_db.value().read([&] { return job(*m_db); }); });
    }
    /// Runs `job(SQLiteConnection &)` as one transaction.
    template <typename Job> auto write(Job job)
    {
        return m_queue.run([this, job = std::move(job)] { return m_db.value().write([&] { return job(*m_db); }); });
    }

private:
    void openAndMigrate(const QString &path);
    /// The result code of SQLite.
    int migrate();

    std::optional<SQLiteConnection> m_db;
    bool m_isInMemory = false;
    SerialQueue m_queue { "history.db" };
};
