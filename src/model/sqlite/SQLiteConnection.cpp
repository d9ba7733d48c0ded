/*
 * Opens a database with SQLite's C interface and runs SQL on it, one statement at a time.
 * `prepareNext` is the core: it cuts compiled statements off the front of a script, and both
 * `execute` and `prepareSingle` are built on it. SQLite's result codes become exceptions through
 * `error`, except in `cleanUp`, which logs them because it runs while a scope is being left. The
 * transaction and `query_only` state lives in the connection itself, so each change has to be
 * undone on the same handle.
 */
#include "model/sqlite/SQLiteConnection.h"

#include "platform/Log.h"

SQLiteConnection::SQLiteConnection(const QString &path, Mode mode)
{
    sqlite3 *opened = nullptr;
    const int code = sqlite3_open_v2(path.toUtf8().constData(), &opened,
                                     int(mode) | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE, nullptr);
    // Taken over before the check: SQLite usually gives a handle even when opening fails, which
    // must be closed and from which `error` reads the message.
    m_handle.reset(opened);
    if (code != SQLITE_OK)
        throw error(code);
}

void SQLiteConnection::setKey(const QString &passphrase, int cipherVersion)
{
    const QByteArray key = passphrase.toUtf8();
    if (const int code = sqlite3_key(handle(), key.constData(), int(key.size())); code != SQLITE_OK)
        throw error(code);
    // Comes after the key, since it sets how SQLCipher will use that key, and before the first
    // read, which already decrypts.
    execute("PRAGMA cipher_compatibility = " + QString::number(cipherVersion));
}

// Counting the schema's entries makes SQLite read the file, so a wrong key or a foreign format
// fails here.
void SQLiteConnection::checkReadable() { execute("SELECT COUNT(*) FROM sqlite_master"); }

void SQLiteConnection::setBusyTimeout(std::chrono::milliseconds limit)
{
    sqlite3_busy_timeout(handle(), int(limit.count()));
}

std::optional<SQLiteStatement> SQLiteConnection::prepareNext(std::string_view &script)
{
    while (!script.empty()) {
        sqlite3_stmt *statement = nullptr;
        const char *rest = nullptr;
        // Given a length, SQLite would copy the rest of the script for each statement.
        if (const int code = sqlite3_prepare_v2(handle(), script.data(), -1, &statement, &rest); code != SQLITE_OK)
            throw error(code, QString::fromUtf8(script.data(), std::ssize(script)));
        // `rest` points just behind what was compiled: of "SELECT 1; SELECT 2" the first call
        // leaves " SELECT 2" for the next.
        script.remove_prefix(rest - script.data());
        // SQLite takes a NUL for the end of the text, and would run a DELETE without the WHERE that follows it.
        if (script.starts_with('\0')) {
            // Nothing owns the statement yet, so it is released by hand before the throw. A null
            // one does no harm here.
            sqlite3_finalize(statement);
            throw SQLiteError(SQLITE_ERROR, "The statement holds a NUL character");
        }
        // Null when the piece was only a comment, white space or a lone semicolon; the loop then
        // goes on behind it.
        if (statement)
            return SQLiteStatement(statement);
    }
    return std::nullopt;
}

bool SQLiteConnection::holdsStatement(std::string_view script)
{
    size_t at = 0;
    while ((at = script.find_first_not_of("; \t\n\f\r", at)) != script.npos) {
        const std::string_view opening = script.substr(at, 2);
        if (opening != "--" && opening != "/*")
            return true;
        const std::string_view closing = opening == "--" ? "\n" : "*/";
        at = script.find(closing, at + opening.size());
        if (at != script.npos)
            at += closing.size();
    }
    return false;
}

SQLiteStatement SQLiteConnection::prepareSingle(const QString &sql)
{
    // The view points into this string, which therefore has to live until `holdsStatement` is
    // done.
    const std::string text = sql.toStdString();
    std::string_view rest = text;
    auto statement = prepareNext(rest);
    if (!statement || holdsStatement(rest))
        throw SQLiteError(SQLITE_MISUSE, "Exactly one statement is expected", sql);
    return std::move(*statement);
}

void SQLiteConnection::execute(const QString &script)
{
    const std::string text = script.toStdString();
    std::string_view rest = text;
    // A statement is compiled only after the one before it has run, so it can use a table just
    // created. When one fails, those before it stay in effect unless a transaction is open.
    while (auto statement = prepareNext(rest))
        statement->run();
}

bool SQLiteConnection::isWritingForbidden()
{
    SQLiteStatement setting = prepare("PRAGMA query_only");
    const bool isForbidden = setting.step() && setting.integer(0);
    setting.run();
    return isForbidden;
}

bool SQLiteConnection::forbidWriting()
{
    // The old setting is read first, so that a `read` inside another one does not allow writing
    // again when it ends.
    const bool wasForbidden = isWritingForbidden();
    execute("PRAGMA query_only = 1");
    return wasForbidden;
}

void SQLiteConnection::rollBackIfOpen() noexcept
{
    // After a COMMIT nothing is open, and SQLite itself rolls back on some errors, such as a full
    // disk; a ROLLBACK would then only fail.
    if (isInTransaction())
        cleanUp("ROLLBACK");
}

void SQLiteConnection::cleanUp(const char *sql) noexcept
{
    const auto run = [&] { return sqlite3_exec(handle(), sql, nullptr, nullptr, nullptr); };
    int code = run();
    if (code == SQLITE_INTERRUPT) // which was meant for the statement before
        code = run();
    if (code != SQLITE_OK)
        logError("SQLite", error(code, sql).message());
}

SQLiteError SQLiteConnection::error(int code, const QString &statement) const
{
    // SQLite keeps just the message of the latest call, so this must come before any other use of
    // the handle.
    return { code, QString::fromUtf8(sqlite3_errmsg(handle())), statement };
}
