#pragma once

#include "engines/sql/postgresql/PostgreSQLConnection.h"

/// Work of the program's own that is undone unless it is committed. Inside a transaction that the user has opened it
/// is a savepoint, so that theirs stays open and sound whatever becomes of this one.
class PostgreSQLTransaction {
public:
    enum class Access { readOnly, readWrite };

    /// `settings` are further statements, sent in one piece with the one that begins it.
    PostgreSQLTransaction(PostgreSQLConnection &connection, Access access, const std::stop_token &stop,
                          const QString &settings = {});
    ~PostgreSQLTransaction();
    PostgreSQLTransaction(const PostgreSQLTransaction &) = delete;
    PostgreSQLTransaction &operator=(const PostgreSQLTransaction &) = delete;

    void commit(const std::stop_token &stop);

private:
    void rollBack() noexcept;

    PostgreSQLConnection &m_connection;
    const bool m_isSavepoint;
    bool m_isCommitted = false;
};
