#pragma once

#include <libpq-fe.h>
#include <memory>

/// Ends the statement that runs on a connection, from any thread.
class PostgreSQLCanceller {
public:
    explicit PostgreSQLCanceller(PGconn *connection);
    ~PostgreSQLCanceller();
    PostgreSQLCanceller(const PostgreSQLCanceller &) = delete;
    PostgreSQLCanceller &operator=(const PostgreSQLCanceller &) = delete;

    /// Returns once the server has the request. When it cannot be reached, the connection is cut instead: else the
    /// wait for the answer would never end, or the request would arrive late and hit another statement.
    void cancel() const;
    void cut() const;

private:
    std::shared_ptr<PGcancel> m_request;
    /// A duplicate, since libpq closes its own when the connection fails.
    int m_socket;
};
