#pragma once

#include "engines/sql/postgresql/PostgreSQLPipeline.h"

/// Work of the program's own that is undone unless it is committed. Inside a transaction that the user has opened it
/// is a savepoint, so that theirs stays open and sound whatever becomes of this one.
///
/// Its statements go to the server together, with what begins it: only `receive` waits.
class PostgreSQLTransaction {
public:
    enum class Access { readOnly, readWrite };

    /// `settings` are statements that hold until it ends.
    PostgreSQLTransaction(PostgreSQLConnection &connection, Access access, const std::stop_token &stop,
                          const QStringList &settings = {});
    ~PostgreSQLTransaction();
    PostgreSQLTransaction(const PostgreSQLTransaction &) = delete;
    PostgreSQLTransaction &operator=(const PostgreSQLTransaction &) = delete;

    void send(const QString &sql, const QStringList &parameters = {}) { m_pipeline->send(sql, m_stop, parameters); }
    /// The server only says whether it can read it.
    void sendToParse(const QString &sql) { m_pipeline->sendToParse(sql, m_stop); }
    /// For a statement that only has to succeed: `receive` passes over its answer.
    void sendAside(const QString &sql) { m_pipeline->sendAside(sql, m_stop); }
    /// The answers to what was sent so far do not wait for what is sent later.
    void flush() { m_pipeline->flush(); }
    /// Where nothing is to be committed and nothing follows: the end goes along, and takes no time of its own.
    void sendEnd();

    /// The answer to the next statement. A failed one is the last.
    PostgreSQLConnection::Reply receive(const std::stop_token &stop,
                                        PostgreSQLConnection::Decoding decoding
                                        = PostgreSQLConnection::Decoding::forDisplay);
    /// Once there is an answer to all.
    void commit();

private:
    PostgreSQLConnection &m_connection;
    const bool m_isSavepoint;
    /// While no savepoint stands, a cancel would fail the user's transaction.
    std::stop_token m_stop;
    std::optional<PostgreSQLPipeline> m_pipeline;
    bool m_hasBegun = false;
    bool m_hasSentEnd = false;
    bool m_isCommitted = false;
};
