#pragma once

#include "bridge/tools/AgentSQL.h"
#include "bridge/tools/ToolCall.h"

#include <set>

/// Keeps one agent's changes from ending up where it does not mean them: it cannot see that the user has turned to
/// another connection, and it may send a transaction piece by piece, though each call stands alone.
///
/// The checks throw ToolError. A warning is given once: the same call again passes.
class AgentWrites {
public:
    /// Whether the agent takes this connection for the window's: the first that it met, or the latest that it was told.
    bool knowsWindow(const Connection &connection);
    void tellWindow(const Connection &connection) { m_window = connection; }
    void checkInWindow(const ToolCall &call, const Connection &connection, const AgentText &text);
    /// In the agents' own session on the connection.
    void checkInSession(const ToolCall &call, const QUuid &connection, const AgentText &text);

private:
    void warnOnce(const ToolCall &call, const QUuid &connection, const QString &warning);

    std::optional<Connection> m_window;
    /// Where it has sent the beginning of a transaction.
    std::set<QUuid> m_begunTransactions;
    std::set<std::pair<QUuid, QByteArray>> m_warnedCalls;
};
