#pragma once

#include "model/sqlite/SQLiteConnection.h"
#include "platform/waiting/SerialQueue.h"

/// The program's own database, history.db: query history, snippets and saved queries. Their stores share its one
/// connection and queue. Failures arrive as SQLiteError where a future is awaited.
class AppDatabase {
public:
    /// Returns at once: opening and migrating is the queue's first job. A damaged file, whenever that shows, is moved aside
    /// and begun anew. When the file cannot be opened, a database in memory takes its place.
    explicit AppDatabase(const QString &path);

    /// The one in the application support folder. It closes, after its last job, with the application object.
    static AppDatabase &open();

    enum class State {
        sound,
        /// What was stored before lies in history.db.unreadable.
        begunAnew,
        /// What is stored now is gone when the program ends.
        inMemory,
    };
    /// `brindleHistoryReplaced` tells of each change, which may come long after the start.
    QFuture<State> state();

    /// Runs `job(SQLiteConnection &)` with writing forbidden.
    template <typename Job> auto read(Job job)
    {
        return run([this, job = std::move(job)] { return m_db.value().read([&] { return job(*m_db); }); });
    }
    /// Runs `job(SQLiteConnection &)` as one transaction.
    template <typename Job> auto write(Job job)
    {
        return run([this, job = std::move(job)] { return m_db.value().write([&] { return job(*m_db); }); });
    }

private:
    template <typename Job> auto run(Job job)
    {
        return m_queue.run([this, job = std::move(job)] {
            migrate();
            try {
                return job();
            } catch (const SQLiteError &error) {
                if (!recoverFrom(error))
                    throw;
            }
            return job();
        });
    }
    void openFile();
    /// As far as that is not done: a full disk may have room again.
    void migrate();
    /// Opens the file again, or begins it anew. False where it is not to blame.
    bool recoverFrom(const SQLiteError &error);
    void setState(State state);

    const QString m_path;
    std::optional<SQLiteConnection> m_db;
    bool m_isMigrated = false;
    State m_state = State::sound;
    SerialQueue m_queue { "history.db" };
};
