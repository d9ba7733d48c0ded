#pragma once

#include "model/connection/Connection.h"
#include "platform/Error.h"

/// Why a database cannot be told, as half a sentence: "DATABASE_URL is not set".
class CannotTell final : public Error {
public:
    using Error::Error;
};

/// Where a database is, as far as somebody said it. What was not said is empty.
struct Address {
    DatabaseType type = DatabaseType::postgresql;
    /// Or the path of a socket.
    QString host;
    std::optional<qint64> port;
    QString user;
    QString password;
    /// For SQLite the path.
    QString database;
    std::optional<SSLMode> sslMode;
    /// As it was written, if it was.
    QString url;

    /// Throws CannotTell.
    static Address fromURL(const QString &url);
    static Address ofSQLiteFile(const QString &path);
};

/// "postgres://…", "file:…"
bool looksLikeURL(const QString &text);

/// Nothing for an empty text. Throws CannotTell.
std::optional<qint64> portNumber(const QString &text);

/// By the words of ORMs and of URLs: "pg", "mysql2". Throws CannotTell.
DatabaseType engineCalled(const QString &word);
