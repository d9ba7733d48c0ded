#pragma once

#include "platform/Error.h"

/// What every engine throws.
class DatabaseError final : public Error {
public:
    enum class Kind {
        connectionFailed,
        queryFailed,
        connectionLost,
        outcomeUnknown,
        schemaFetchFailed,
        unsupportedOperation,
        notConnected,
        queryCancelled,
        cancelUnconfirmed,
        timeout,
    };

    static DatabaseError connectionFailed(const QString &detail, const QString &sqlState = {});
    static DatabaseError queryFailed(const QString &detail, const QString &sqlState = {});
    /// Of a statement that would change something where it may not. Servers refuse it themselves, or it was never sent.
    static DatabaseError refusedAsReadOnly(const QString &detail);
    /// While the server was working on a statement. The message adds what helps.
    static DatabaseError connectionLost(const QString &detail, const QString &sqlState = {});
    /// The same where the statement may have saved changes for good, so that repeating it may make them twice.
    static DatabaseError outcomeUnknown();
    /// A refusal that came too late to undo all of a transaction, which then must not simply be repeated either.
    static DatabaseError partlySaved(const DatabaseError &refusal);
    static DatabaseError schemaFetchFailed(const QString &detail);
    static DatabaseError unsupportedOperation(const QString &detail);
    static DatabaseError notConnected();
    static DatabaseError queryCancelled();
    /// Cancelled too, because the user needed the connection.
    static DatabaseError gaveWay(const QString &carriedOut = {});
    /// Not what the user wanted, so no cancellation: the server may carry the statement out.
    static DatabaseError cancelUnconfirmed(bool isConnectionLost);
    static DatabaseError timeout();

    /// The same error, which also says what its script had done before.
    DatabaseError after(const QString &carriedOut) const;

    Kind kind() const { return m_kind; }
    /// The message without the words that name the kind.
    const QString &detail() const { return m_detail; }
    /// The server's code; empty when it gave none.
    const QString &sqlState() const { return m_sqlState; }
    const QString &carriedOut() const { return m_carriedOut; }
    bool isRefusedAsReadOnly() const;

    bool isCancellation() const override { return m_kind == Kind::queryCancelled; }

private:
    DatabaseError(Kind kind, const char *prefix, QString detail = {}, QString sqlState = {}, QString carriedOut = {});

    Kind m_kind;
    const char *m_prefix;
    QString m_detail;
    QString m_sqlState;
    QString m_carriedOut;
};
