#pragma once

#include "engines/sql/Leaving.h"

#include <libpq-fe.h>
#include <memory>

/// Ends the statement that runs on a connection, from any thread.
class PostgreSQLCanceller {
public:
    explicit PostgreSQLCanceller(PGconn *connection);
    ~PostgreSQLCanceller();
    PostgreSQLCanceller(const PostgreSQLCanceller &) = delete;
    PostgreSQLCanceller &operator=(const PostgreSQLCanceller &) = delete;

    /// Returns once the server has the request. Throws DatabaseError when it cannot be reached, and the connection is cut
    /// if that may be.
    void endStatement(const MayCut &mayCut) const;
    void cut() const;

private:
    std::shared_ptr<PGcancel> m_request;
    /// A duplicate, since libpq closes its own when the connection fails.
    int m_socket;
};
