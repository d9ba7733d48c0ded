#pragma once

#include "model/DatabaseType.h"
#include "platform/Error.h"

#include <optional>

class ReadOnlySQLQueryError final : public Error {
public:
    enum class Kind { notReadOnly, multipleStatements, unsupportedLimit, malformedSQL };

    explicit ReadOnlySQLQueryError(Kind kind)
        : Error("Only one read-only SELECT can run in the chat."),
          m_kind(kind) { }

    Kind kind() const { return m_kind; }

private:
    Kind m_kind;
};

namespace ReadOnlySQLQuery {

/// The text that may run if `sql` is exactly one read-only query: without its semicolon, and giving at most `limit`
/// rows. Throws ReadOnlySQLQueryError. Text does not tell what a function does, so run it with `executeReadOnly`.
QString prepare(const QString &sql, qint64 limit, DatabaseType dialect);

/// Whether it is a single statement that says itself how many rows it may give.
bool hasRowLimit(const QString &sql, DatabaseType dialect);

/// `sql` with this LIMIT if it is a single SELECT that can take one and has none. Nothing for every other text, which
/// is to run as it is.
std::optional<QString> withRowLimit(const QString &sql, qint64 limit, DatabaseType dialect);

}
