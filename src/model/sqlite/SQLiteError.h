#pragma once

#include "platform/Error.h"

/// "SQLite error 1: no such table: t - while executing `SELECT * FROM t`". The message quotes the statement, so it is
/// for the user and not for the log when the statement is the user's.
class SQLiteError final : public Error {
public:
    SQLiteError(int extendedCode, const QString &detail, const QString &statement = {});

    int extendedCode() const { return m_extendedCode; }
    /// The primary result code, such as SQLITE_CONSTRAINT or SQLITE_INTERRUPT.
    int code() const { return m_extendedCode & 0xff; }

private:
    int m_extendedCode;
};
