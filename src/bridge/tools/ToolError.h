#pragma once

#include "wire/MCPRecords.h"

/// A refusal that reaches the agent word for word. Every other exception of a tool is first searched for credentials.
class ToolError : public Error {
public:
    ToolError(MCPError::Code code, QString message) : Error(std::move(message)), m_code(code) { }

    static ToolError failed(QString message) { return { MCPError::toolFailed, std::move(message) }; }
    static ToolError missing(const QString &parameter) { return failed("Missing required parameter: " + parameter); }
    static ToolError noConnection()
    {
        return { MCPError::noConnection, "No active database connection. Open Brindle and connect first." };
    }
    static ToolError writesDisabled()
    {
        return { MCPError::writesDisabled, "Write operations disabled. Enable in Brindle > Settings > Integrations." };
    }
    static ToolError invalidConnectionID()
    {
        return { MCPError::invalidConnectionID, "Invalid connection_id. Expected a saved Brindle connection UUID." };
    }

    MCPError::Code code() const { return m_code; }

private:
    MCPError::Code m_code;
};

/// A refusal that the agent lifts by making the same call again.
class ToolWarning final : public ToolError {
public:
    explicit ToolWarning(QString message) : ToolError(MCPError::toolFailed, std::move(message)) { }
};
