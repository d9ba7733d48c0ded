#pragma once

#include "model/sqlite/SQLiteStatement.h"

#include <QScopeGuard>
#include <chrono>

/// One connection to an SQLite database. It is synchronous and takes no locks: its owner uses it from one queue,
/// `interrupt` excepted. Failures are thrown as SQLiteError.
class SQLiteConnection {
public:
    enum class Mode {
        readOnly = SQLITE_OPEN_READONLY,
        readWrite = SQLITE_OPEN_READWRITE,
        readWriteCreate = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE,
    };

    /// Reads nothing yet: whether the file is a database shows with `checkReadable` or the first statement.
    SQLiteConnection(const QString &path, Mode mode);
    static SQLiteConnection inMemory() { return { ":memory:", Mode::readWriteCreate }; }

    /// The passphrase of an encrypted file; before any other use. A wrong one shows only when the file is read. Files keep
    /// the format of the SQLCipher version, from 1 to 4, that made them.
    void setKey(const QString &passphrase, int cipherVersion = 4);
    void checkReadable();
    /// How long a statement waits for the lock of another process. Without this it fails at once.
    void setBusyTimeout(std::chrono::milliseconds limit);

    /// Takes the first statement off the front of a script in UTF-8, which is the end of a std::string or a
    /// QByteArray and so followed by a NUL. Nothing when only comments are left.
    std::optional<SQLiteStatement> prepareNext(std::string_view &script);
    /// True when more than white space, comments and semicolons is left of a script. Prepares nothing, for even that
    /// makes some PRAGMAs take effect.
    static bool holdsStatement(std::string_view script);

    /// Exactly one statement, with the values of its parameters.
    template <typename... Values> SQLiteStatement prepare(const QString &sql, const Values &...values)
    {
        SQLiteStatement statement = prepareSingle(sql);
        statement.bind(values...);
        return statement;
    }
    /// Every statement of the script, in order.
    void execute(const QString &script);

    /// By the setting that the next function uses.
    bool isWritingForbidden();
    /// Calls the function with writing forbidden.
    template <typename Function> auto read(Function function)
    {
        const bool wasForbidden = forbidWriting();
        const auto restore = qScopeGuard([this, wasForbidden] {
            if (!wasForbidden)
                cleanUp("PRAGMA query_only = 0");
        });
        return function();
    }

    /// Calls the function in a transaction, which is committed when it returns and rolled back when it throws. It waits
    /// for other writers at its beginning: once it had read something, SQLite would refuse to wait.
    template <typename Function> auto write(Function function)
    {
        execute("BEGIN IMMEDIATE");
        const auto rollBack = qScopeGuard([this] { rollBackIfOpen(); });
        if constexpr (std::is_void_v<std::invoke_result_t<Function>>) {
            function();
            execute("COMMIT");
        } else {
            auto result = function();
            execute("COMMIT");
            return result;
        }
    }

    bool isInTransaction() const { return !sqlite3_get_autocommit(handle()); }
    void rollBackIfOpen() noexcept;

    /// The rows that the latest INSERT, UPDATE or DELETE changed itself, without those of triggers.
    qint64 changes() const { return sqlite3_changes64(handle()); }

    /// From any thread: the running statement fails with SQLITE_INTERRUPT. Does nothing between two statements.
    void interrupt() const { sqlite3_interrupt(handle()); }

    sqlite3 *handle() const { return m_handle.get(); }

private:
    struct Close {
        void operator()(sqlite3 *handle) const { sqlite3_close_v2(handle); }
    };

    SQLiteStatement prepareSingle(const QString &sql);
    /// Whether it was forbidden before.
    bool forbidWriting();
    void cleanUp(const char *sql) noexcept;
    SQLiteError error(int code, const QString &statement = {}) const;

    std::unique_ptr<sqlite3, Close> m_handle;
};
