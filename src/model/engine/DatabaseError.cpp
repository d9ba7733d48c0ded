#include "model/engine/DatabaseError.h"

static constexpr auto adviceToReconnect = "\nThe connection is lost. Connect again to go on.";

DatabaseError::DatabaseError(Kind kind, const char *prefix, QString detail, QString sqlState)
    : Error(prefix + detail),
      m_kind(kind),
      m_detail(std::move(detail)),
      m_sqlState(std::move(sqlState))
{
}

DatabaseError DatabaseError::connectionFailed(const QString &detail, const QString &sqlState)
{
    return { Kind::connectionFailed, "Connection failed: ", detail, sqlState };
}

DatabaseError DatabaseError::queryFailed(const QString &detail, const QString &sqlState)
{
    return { Kind::queryFailed, "Query failed: ", detail, sqlState };
}

DatabaseError DatabaseError::connectionLost(const QString &detail, const QString &sqlState)
{
    return { Kind::connectionLost, "Query failed: ", detail + adviceToReconnect, sqlState };
}

DatabaseError DatabaseError::schemaFetchFailed(const QString &detail)
{
    return { Kind::schemaFetchFailed, "Schema fetch failed: ", detail };
}

DatabaseError DatabaseError::unsupportedOperation(const QString &detail)
{
    return { Kind::unsupportedOperation, "Unsupported operation: ", detail };
}

DatabaseError DatabaseError::notConnected() { return { Kind::notConnected, "Not connected to database" }; }

DatabaseError DatabaseError::queryCancelled() { return { Kind::queryCancelled, "Query was cancelled" }; }

DatabaseError DatabaseError::gaveWay()
{
    return { Kind::queryCancelled,
             "Query was cancelled: ", "the user needed this connection and comes first. Try again in a moment." };
}

DatabaseError DatabaseError::cancelUnconfirmed(bool isConnectionLost)
{
    return { Kind::cancelUnconfirmed, "The server did not confirm the cancel, and may still carry out the query.",
             isConnectionLost ? adviceToReconnect : "" };
}

DatabaseError DatabaseError::timeout() { return { Kind::timeout, "Operation timed out" }; }
