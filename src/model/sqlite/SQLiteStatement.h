#pragma once

#include "model/sqlite/SQLiteError.h"

#include <memory>
#include <optional>
#include <sqlcipher/sqlite3.h>
#include <string_view>

/// A prepared statement, made by SQLiteConnection, which must outlive it. Failures are thrown as SQLiteError.
class SQLiteStatement {
public:
    enum class StorageClass { integer = SQLITE_INTEGER, real, text, blob, null };

    explicit SQLiteStatement(sqlite3_stmt *handle) : m_handle(handle) { }

    /// Starts the statement over with these values for its parameters, in order. The values are copied.
    template <typename... Values> void bind(const Values &...values)
    {
        sqlite3_reset(handle());
        [[maybe_unused]] int index = 0;
        (check(bindAt(++index, values)), ...);
    }

    /// True when a row is there to be read, false at the end.
    bool step();
    /// Steps to the end, whatever rows come.
    void run();

    QString sql() const;
    /// By SQLite's own judgement, for which BEGIN, ATTACH and many a PRAGMA are read-only too.
    bool isReadOnly() const { return sqlite3_stmt_readonly(handle()); }
    int columnCount() const { return sqlite3_column_count(handle()); }
    QString columnName(int column) const;

    // The cells of the current row; columns count from 0. SQLite converts a cell that is of another class.
    StorageClass storageClass(int column) const { return StorageClass(sqlite3_column_type(handle(), column)); }
    bool isNull(int column) const { return storageClass(column) == StorageClass::null; }
    qint64 integer(int column) const { return sqlite3_column_int64(handle(), column); }
    double real(int column) const { return sqlite3_column_double(handle(), column); }
    /// Empty for NULL.
    QString text(int column) const;
    std::optional<QString> optionalText(int column) const;
    // Views into SQLite's memory, good until the next step.
    std::string_view utf8(int column) const;
    std::string_view blob(int column) const;

    sqlite3_stmt *handle() const { return m_handle.get(); }

private:
    struct Finalize {
        void operator()(sqlite3_stmt *handle) const { sqlite3_finalize(handle); }
    };

    int bindAt(int index, std::nullopt_t);
    int bindAt(int index, std::integral auto number) { return sqlite3_bind_int64(handle(), index, number); }
    int bindAt(int index, const QString &text);
    int bindAt(int index, const char *text) { return bindAt(index, QString(text)); }
    template <typename T> int bindAt(int index, const std::optional<T> &value)
    {
        return value ? bindAt(index, *value) : bindAt(index, std::nullopt);
    }
    void check(int code) const;

    std::unique_ptr<sqlite3_stmt, Finalize> m_handle;
};
