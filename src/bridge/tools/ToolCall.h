#pragma once

#include "bridge/tools/ToolError.h"
#include "model/engine/RequestOwner.h"

#include <stop_token>

/// Makes a request to an engine, for which the user never waits.
template <typename Request> auto forAgent(Request request)
{
    return requestFor(RequestOwner::agent, std::move(request));
}

class SQLDatabaseEngine;

/// Ends a call before its time. What its agent reads begins with the reason.
struct CallEnd {
    void request(const MCPError &why);

    std::stop_source stop;
    std::optional<MCPError> reason;
    /// The one that the call names; none for the window's.
    std::optional<QUuid> connection;
    /// It needs the user's permission for that as long as it runs.
    bool isWriting = false;
    /// Where its SQL runs, for asking whether the user waits for it.
    std::shared_ptr<SQLDatabaseEngine> engine;
    bool hasAsked = false;
};

/// One call of a tool, with the arguments that several tools share.
struct ToolCall : MCPToolRequest {
    /// The process that makes the calls of one agent.
    pid_t agent = 0;
    /// Requested when the call is to end before its time, or its agent no longer waits for it.
    std::stop_token stop;
    std::shared_ptr<CallEnd> end;
    /// With which this very call was refused, and which the agent had read when it made the call again.
    QString knownWarning;

    /// Throws ToolWarning unless the agent knows it.
    void warn(const QString &warning) const
    {
        if (warning != knownWarning)
            throw ToolWarning(warning);
    }

    /// Throws ToolError when it is no text.
    QString requiredText(const QString &name) const;
    /// The same, and it must not be empty.
    QString requiredName(const QString &name) const;

    /// Nothing when the window's connection is meant. Throws ToolError for what is no identifier.
    std::optional<QUuid> connectionSelection() const;

    /// What the agent asks for, as far as the user allows it.
    qint64 rowLimit() const;
};
