/*
 * Every factory here settles the kind, the prefix and, where there is one, the server's code of an
 * error, then passes them to the one private constructor. That composes the full message for the
 * base class and also keeps the parts. From these parts `after` can compose the message again,
 * once a caller knows what the script had done before the failure.
 */
#include "model/engine/DatabaseError.h"

/// The servers' own code.
static constexpr auto inReadOnlyTransaction = "25006";
static constexpr auto adviceToReconnect = "\nThe connection is lost. Connect again to go on.";

/// It comes first: of a long error, many a place shows only the beginning.
static QString withCarriedOut(DatabaseError::Kind kind, const QString &prefix, const QString &carriedOut,
                              QString detail)
{
    // With nothing carried out there is no sentence to fit in: "Query failed: " and "no such
    // table" simply join.
    if (carriedOut.isEmpty())
        return prefix + detail;
    QString message = prefix;
    // A prefix such as "Query failed: " already ends in a space. "Query was cancelled" does not,
    // so it gets ". " and stays a sentence of its own.
    if (!message.endsWith(' '))
        message += message.endsWith('.') ? " " : ". ";
    message += carriedOut;
    // These go on after their prefix, and begin anew here. What a server says stays as it is.
    using enum DatabaseError::Kind;
    // The test for emptiness comes first because `front` needs at least one character.
    if (!detail.isEmpty() && (kind == outcomeUnknown || kind == queryCancelled || kind == cancelUnconfirmed))
        detail.front() = detail.front().toUpper();
    // After a lost connection without a detail, the detail begins with the line break of the
    // advice, and a second one would leave an empty line.
    return message + (detail.isEmpty() || detail.startsWith('\n') ? "" : "\n") + detail;
}

// The base is initialised before the members, so it must get copies of `detail` and `carriedOut`.
// Only afterwards are they moved into the members.
DatabaseError::DatabaseError(Kind kind, const char *prefix, QString detail, QString sqlState, QString carriedOut)
    : Error(withCarriedOut(kind, prefix, carriedOut, detail)),
      m_kind(kind),
      m_prefix(prefix),
      m_detail(std::move(detail)),
      m_sqlState(std::move(sqlState)),
      m_carriedOut(std::move(carriedOut))
{
}

DatabaseError DatabaseError::after(const QString &carriedOut) const
{
    // It starts from the bare detail and not from the message, so a second call replaces the
    // earlier text instead of adding to it.
    return { m_kind, m_prefix, m_detail, m_sqlState, carriedOut };
}

DatabaseError DatabaseError::connectionFailed(const QString &detail, const QString &sqlState)
{
    return { Kind::connectionFailed, "Connection failed: ", detail, sqlState };
}

DatabaseError DatabaseError::queryFailed(const QString &detail, const QString &sqlState)
{
    return { Kind::queryFailed, "Query failed: ", detail, sqlState };
}

DatabaseError DatabaseError::refusedAsReadOnly(const QString &detail)
{
    // The code alone marks the refusal. So `isRefusedAsReadOnly` treats this error and a server's
    // own refusal alike.
    return queryFailed(detail, inReadOnlyTransaction);
}

DatabaseError DatabaseError::connectionLost(const QString &detail, const QString &sqlState)
{
    // It shares its prefix with `queryFailed`; callers tell the two apart by the kind. The advice
    // becomes part of `detail` too.
    return { Kind::connectionLost, "Query failed: ", detail + adviceToReconnect, sqlState };
}

DatabaseError DatabaseError::outcomeUnknown()
{
    return { Kind::outcomeUnknown, "It is not known whether the changes were saved: ",
             "the connection was lost before the server had answered.\n"
             "Connect again, and look at the data before you repeat them." };
}

DatabaseError DatabaseError::partlySaved(const DatabaseError &refusal)
{
    // Taking the refusal's detail instead of its message keeps a second "Query failed: " out of
    // the text. Its code is passed on.
    return { Kind::outcomeUnknown, "Some of the changes may be saved: ",
             "a table without transactions has kept those made before.\n" + refusal.detail(), refusal.sqlState() };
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

DatabaseError DatabaseError::gaveWay(const QString &carriedOut)
{
    // Trying again at once is advised only when nothing is known to have been carried out, since a
    // repetition could make changes twice.
    const QString advice = carriedOut.isEmpty() ? "Try again in a moment." : "Look at the data before you repeat this.";
    return { Kind::queryCancelled,
             "Query was cancelled: ",
             "the user needed this connection and comes first. " + advice,
             {},
             carriedOut };
}

DatabaseError DatabaseError::cancelUnconfirmed(bool isConnectionLost)
{
    return { Kind::cancelUnconfirmed, "It is not known whether it was carried out: ",
             QString("the server did not confirm the stop, and may still carry out the query.")
                 + (isConnectionLost ? adviceToReconnect : "") };
}

bool DatabaseError::isRefusedAsReadOnly() const { return m_sqlState == inReadOnlyTransaction; }

DatabaseError DatabaseError::timeout() { return { Kind::timeout, "Operation timed out" }; }
