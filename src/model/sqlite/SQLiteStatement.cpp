/*
 * Steps through a prepared statement and hands out the cells of its current row as Qt or standard
 * types. Texts pass through `utf8`, which pairs SQLite's pointer with its length; `text` makes a
 * copy that outlives the row. Unexpected result codes end in `check`, which throws with the
 * connection's message and the statement's SQL.
 */
#include "model/sqlite/SQLiteStatement.h"

bool SQLiteStatement::step()
{
    // After the end has been reached, another step would run the statement again from its start.
    const int code = sqlite3_step(handle());
    if (code != SQLITE_ROW && code != SQLITE_DONE)
        check(code);
    return code == SQLITE_ROW;
}

void SQLiteStatement::run()
{
    while (step()) { }
}

QString SQLiteStatement::sql() const { return QString::fromUtf8(sqlite3_sql(handle())); }

QString SQLiteStatement::columnName(int column) const
{
    return QString::fromUtf8(sqlite3_column_name(handle(), column));
}

QString SQLiteStatement::text(int column) const
{
    const std::string_view bytes = utf8(column);
    return QString::fromUtf8(bytes.data(), qsizetype(bytes.size()));
}

std::optional<QString> SQLiteStatement::optionalText(int column) const
{
    // Keeps NULL apart from an empty text, which `text` alone does not.
    return isNull(column) ? std::nullopt : std::optional(text(column));
}

std::string_view SQLiteStatement::utf8(int column) const
{
    // The text is asked for before its length, for this call may convert the cell to UTF-8 and so
    // change the count. NULL gives a null pointer and length 0.
    const auto *start = reinterpret_cast<const char *>(sqlite3_column_text(handle(), column));
    return { start, size_t(sqlite3_column_bytes(handle(), column)) };
}

std::string_view SQLiteStatement::blob(int column) const
{
    const auto *start = static_cast<const char *>(sqlite3_column_blob(handle(), column));
    return { start, size_t(sqlite3_column_bytes(handle(), column)) };
}

int SQLiteStatement::bindAt(int index, std::nullopt_t) { return sqlite3_bind_null(handle(), index); }

int SQLiteStatement::bindAt(int index, const QString &text)
{
    const QByteArray bytes = text.toUtf8();
    // `bytes` is gone when this returns, so SQLITE_TRANSIENT has SQLite make its own copy.
    return sqlite3_bind_text64(handle(), index, bytes.constData(), bytes.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

void SQLiteStatement::check(int code) const
{
    if (code != SQLITE_OK)
        throw SQLiteError(code, QString::fromUtf8(sqlite3_errmsg(sqlite3_db_handle(handle()))), sql());
}
