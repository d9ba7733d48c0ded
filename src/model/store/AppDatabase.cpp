/*
 * Keeps one SQLite connection usable for the stores, whatever happens to its file. All work, the
 * opening included, runs as jobs on one serial queue, which is why the connection, the state and
 * the migration flag need no lock. A job that fails with an SQLiteError goes to `recoverFrom`, and
 * is repeated once if that replaced the connection. The last resort is a database in memory.
 */
#include "model/store/AppDatabase.h"

#include "model/NotificationNames.h"
#include "model/store/Migrations.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"

#include <QCoreApplication>

static bool isDamage(const SQLiteError &error)
{
    // `code` drops the extended part, so SQLITE_CORRUPT_VTAB, which is 267, counts as 11,
    // SQLITE_CORRUPT.
    return error.code() == SQLITE_CORRUPT || error.code() == SQLITE_NOTADB;
}

AppDatabase::AppDatabase(const QString &path) : m_path(path)
{
    m_queue.run([this] {
        try {
            openFile();
        } catch (const SQLiteError &error) {
            if (recoverFrom(error))
                return;
            logError("AppDatabase",
                     "Failed to open " + m_path + ": " + error.message() + ". Using in-memory fallback.");
            m_db = SQLiteConnection::inMemory();
            migrate();
            setState(State::inMemory);
        }
    });
}

AppDatabase &AppDatabase::open()
{
    // Not a static object, which would be destroyed only after SQLCipher has shut itself down.
    static AppDatabase *const shared = [] {
        // By the time this runs `shared` is set, so `open` returns the same object rather than
        // making another.
        qAddPostRoutine([] { delete &open(); });
        return new AppDatabase(applicationSupportFolder() + "/history.db");
    }();
    return *shared;
}

QFuture<AppDatabase::State> AppDatabase::state()
{
    // Asked on the queue, so the answer comes after the opening and after jobs queued earlier.
    return m_queue.run([this] { return m_state; });
}

void AppDatabase::openFile()
{
    m_db.emplace(m_path, SQLiteConnection::Mode::readWriteCreate);
    m_db->setBusyTimeout(std::chrono::seconds(5)); // the program may run twice
    // Lets damage show before the migrations write anything.
    m_db->checkReadable();
    migrate();
}

void AppDatabase::migrate()
{
    if (m_isMigrated)
        return;
    try {
        migrateAppDatabase(*m_db);
        m_isMigrated = true;
    } catch (const SQLiteError &error) {
        logError("AppDatabase", "Migration failed: " + error.message());
        // Damage leaves the flag unset and goes to the caller; when opening, that leads to
        // `recoverFrom`.
        if (isDamage(error))
            throw;
        // What is there still works. Only a lack of room can pass.
        m_isMigrated = error.code() != SQLITE_FULL && error.code() != SQLITE_IOERR;
    }
}

bool AppDatabase::recoverFrom(const SQLiteError &error)
try {
    // There is no file to go back to, so the error belongs to the job.
    if (m_state == State::inMemory)
        return false;
    if (error.code() == SQLITE_READONLY) { // until it is opened anew, also once the disk takes writes again
        m_isMigrated = false;
        openFile();
        return true;
    }
    if (!isDamage(error))
        return false;
    logError("AppDatabase", m_path + " is damaged, and begun anew: " + error.message());
    // Closed first, so that SQLite no longer holds the file while it is moved.
    m_db.reset();
    keepUnreadableFileAside(m_path);
    // These belong to the old file; SQLite could take a leftover log for the new one's.
    for (const char *companion : { "-wal", "-shm" })
        QFile::remove(m_path + companion);
    // The new file has no tables yet, and with the flag set `migrate` would skip them.
    m_isMigrated = false;
    openFile();
    setState(State::begunAnew);
    return true;
} catch (const std::exception &failure) {
    logError("AppDatabase", errorMessage(failure));
    m_db = SQLiteConnection::inMemory();
    m_isMigrated = false;
    migrate();
    setState(State::inMemory);
    return true;
}

void AppDatabase::setState(State state)
{
    m_state = state;
    // Called on the queue's thread; the queued call moves the notification to the application
    // object's thread.
    QMetaObject::invokeMethod(qApp, [] { notifications().post(brindleHistoryReplaced); }, Qt::QueuedConnection);
}
