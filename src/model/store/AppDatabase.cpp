#include "model/store/AppDatabase.h"

#include "model/store/Migrations.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"

static SQLiteConnection openFile(const QString &path)
{
    SQLiteConnection db(path, SQLiteConnection::Mode::readWriteCreate);
    db.setBusyTimeout(std::chrono::seconds(5)); // the program may run twice
    db.checkReadable();
    return db;
}

AppDatabase::AppDatabase(const QString &path)
{
    m_queue.run([this, path] { openAndMigrate(path); });
}

AppDatabase &AppDatabase::open()
{
    // Not a static object, which would be destroyed only after SQLCipher has shut itself down.
    static AppDatabase *const shared = [] {
        qAddPostRoutine([] { delete &open(); });
        return new AppDatabase(applicationSupportFolder() + "/history.db");
    }();
    return *shared;
}

QFuture<bool> AppDatabase::isInMemory()
{
    return m_queue.run([this] { return m_isInMemory; });
}

void AppDatabase::openAndMigrate(const QString &path)
{
    try {
        m_db = openFile(path);
        if (migrate() != SQLITE_CORRUPT)
            return;
        logError("AppDatabase", path + " is damaged. Using in-memory fallback.");
    } catch (const SQLiteError &error) {
        logError("AppDatabase", "Failed to open " + path + ": " + error.message() + ". Using in-memory fallback.");
    }
    m_isInMemory = true;
    m_db = SQLiteConnection::inMemory();
    migrate();
}

int AppDatabase::migrate()
{
    try {
        migrateAppDatabase(*m_db);
        return SQLITE_OK;
    } catch (const SQLiteError &error) {
        logError("AppDatabase", "Migration failed: " + error.message());
        return error.code();
    }
}
