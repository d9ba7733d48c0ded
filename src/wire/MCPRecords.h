#pragma once

// What an agent's tool call and its answer are on the socket.

#include "model/connection/Connection.h"
#include "platform/json/Json.h"

#include <map>
#include <variant>

/// One argument of a tool: a JSON scalar. Whole numbers are integers, however they were written.
struct AnyCodableValue {
    std::variant<QString, qint64, double, bool, std::nullptr_t> value = nullptr;

    bool operator==(const AnyCodableValue &) const = default;
};
void to_json(Json &json, const AnyCodableValue &value);
void from_json(const Json &json, AnyCodableValue &value);

struct MCPToolRequest {
    QString tool;
    std::map<QString, AnyCodableValue> arguments;

    /// Nothing when it is missing or of another kind.
    template <typename T> std::optional<T> argument(const QString &name) const
    {
        const auto found = arguments.find(name);
        const T *value = found == arguments.end() ? nullptr : std::get_if<T>(&found->second.value);
        return value ? std::optional(*value) : std::nullopt;
    }

    bool operator==(const MCPToolRequest &) const = default;
};
void to_json(Json &json, const MCPToolRequest &request);
void from_json(const Json &json, MCPToolRequest &request);

/// The envelope that tells a tool call from a connect request.
struct IPCMessage {
    static constexpr auto toolRequestKind = "mcp_request";

    QString kind;
    QByteArray payload;

    static IPCMessage carrying(const MCPToolRequest &request);
};
void to_json(Json &json, const IPCMessage &message);
void from_json(const Json &json, IPCMessage &message);

struct MCPError {
    enum Code : int {
        switchedOff = -32000,
        noConnection = -32001,
        noProject = -32002,
        toolFailed = -32003,
        writesDisabled = -32004,
        timedOut = -32005,
        invalidConnectionID = -32006,
        connectionNotFound = -32007,
        unknownTool = -32601,
        invalidArguments = -32602,
        unreadableRequest = -32700,
    };

    int code = toolFailed;
    QString message;

    bool operator==(const MCPError &) const = default;
};
void to_json(Json &json, const MCPError &error);
void from_json(const Json &json, MCPError &error);

struct MCPToolResponse {
    bool success = false;
    std::optional<QString> content;
    std::optional<MCPError> error;

    static MCPToolResponse answer(QString text) { return { true, std::move(text) }; }
    static MCPToolResponse failure(MCPError error) { return { false, std::nullopt, std::move(error) }; }

    bool operator==(const MCPToolResponse &) const = default;
};
void to_json(Json &json, const MCPToolResponse &response);
void from_json(const Json &json, MCPToolResponse &response);

/// All that an agent learns of a saved connection: no host, no user.
struct MCPConnectionDescriptor {
    QUuid id;
    QString name;
    DatabaseType type = DatabaseType::postgresql;
    ConnectionEnvironment environment = ConnectionEnvironment::development;
    QString database;
    bool isReadOnly = false;
    /// It is the one that is open in the window.
    bool isActive = false;
    /// Agents have a session of their own for it.
    bool sessionOpen = false;

    bool operator==(const MCPConnectionDescriptor &) const = default;
};
/// With sorted keys.
void to_json(Json &json, const MCPConnectionDescriptor &descriptor);
void from_json(const Json &json, MCPConnectionDescriptor &descriptor);
