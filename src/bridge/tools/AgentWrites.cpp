#include "bridge/tools/AgentWrites.h"

#include "model/connection/ConnectionDestination.h"

static QString nameOf(const Connection &connection)
{
    return "“" + connection.name + "” (" + addressOf(connection) + ')';
}

bool AgentWrites::knowsWindow(const Connection &connection)
{
    if (!m_window)
        m_window = connection;
    return leadToSameDatabase(*m_window, connection);
}

void AgentWrites::checkInWindow(const ToolCall &call, const Connection &connection, const AgentText &text)
{
    if (text.part != TransactionPart::none || text.trace != SessionTrace::none) {
        throw ToolError::failed("In the window's session an agent can neither begin nor end a transaction, nor change "
                                "what holds for the user's next statements. Name a connection_id to work in a session "
                                "apart from the user's.");
    }
    if (!knowsWindow(connection)) {
        warnOnce(call, connection.id,
                 "Not run: the user has turned from " + nameOf(*m_window) + " to " + nameOf(connection)
                     + ". Send the same call again to run it on " + nameOf(connection) + '.');
    }
    tellWindow(connection);
}

void AgentWrites::checkInSession(const ToolCall &call, const QUuid &connection, const AgentText &text)
{
    const QString advice = "Each call stands alone: send BEGIN, the statements and COMMIT in one.";
    if (text.trace == SessionTrace::tableLocks)
        throw ToolError::failed("Not run: the locks would outlast this call, and others wait for them. " + advice);
    switch (text.part) {
    case TransactionPart::beginning: m_begunTransactions.insert(connection); return;
    case TransactionPart::end:
        m_begunTransactions.erase(connection);
        throw ToolError::failed("No transaction is open. " + advice);
    case TransactionPart::whole: break;
    case TransactionPart::none:
        if (m_begunTransactions.contains(connection)) {
            warnOnce(call, connection,
                     "Not run: this is not part of the transaction that you began. " + advice
                         + " The same call again runs this by itself.");
        }
    }
    m_begunTransactions.erase(connection);
}

void AgentWrites::warnOnce(const ToolCall &call, const QUuid &connection, const QString &warning)
{
    const std::pair key(connection, jsonBytes(static_cast<const MCPToolRequest &>(call)));
    if (m_warnedCalls.erase(key) > 0)
        return;
    m_warnedCalls.insert(key);
    throw ToolError::failed(warning);
}
