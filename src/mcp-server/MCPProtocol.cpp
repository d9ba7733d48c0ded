#include "mcp-server/MCPProtocol.h"

#include "wire/ToolCatalog.h"

namespace MCPProtocol {

namespace {

constexpr std::array handshakeRevisions = { "2024-11-05", "2025-03-26", "2025-06-18", "2025-11-25" };
constexpr auto statelessRevision = "2026-07-28";

enum ErrorCode : int {
    parseError = -32700,
    invalidRequest = -32600,
    methodNotFound = -32601,
    invalidParams = -32602,
    unsupportedRevision = -32022,
};

/// Null when it is missing, or `object` is none.
const Json &member(const Json &object, const char *key)
{
    static const Json missing;
    const auto found = object.find(key);
    return found == object.end() ? missing : *found;
}

Answer failure(const Json &id, ErrorCode code, const QString &message, const std::optional<Json> &data = {})
{
    Json error = { { "code", int(code) }, { "message", message } };
    setOptionalField(error, "data", data);
    return { { { "jsonrpc", "2.0" }, { "id", id }, { "error", error } } };
}

Answer success(const Json &id, const Json &result)
{
    return { { { "jsonrpc", "2.0" }, { "id", id }, { "result", result } } };
}

Json complete(Json result)
{
    result["resultType"] = "complete";
    return result;
}

/// Clients refuse a list that does not say how long it may be kept.
Json completeList(Json result)
{
    result["ttlMs"] = 0;
    result["cacheScope"] = "public";
    return complete(std::move(result));
}

Json agreedRevision(const Json &wanted)
{
    const bool isKnown = std::ranges::any_of(handshakeRevisions, [&](const char *known) { return wanted == known; });
    return isKnown ? wanted : Json(handshakeRevisions.back());
}

Meaning readCall(const Json &id, const Json &params)
{
    const Json &name = member(params, "name"), &arguments = member(params, "arguments");
    if (std::ranges::none_of(toolCatalog(), [&name](const Json &tool) { return tool["name"] == name; }))
        return failure(id, invalidParams, "Unknown tool: " + (name.is_string() ? name.get<QString>() : QString()));
    if (!arguments.is_object() && !arguments.is_null())
        return failure(id, invalidParams, "The arguments must be an object");

    // Only scalars cross the socket. Agents say null for what they mean to leave out.
    MCPToolRequest request { name.get<QString>() };
    for (const auto &argument : arguments.items()) {
        const Json &value = argument.value();
        if (!value.is_null())
            (value.is_structured() ? Json(value.dump()) : value)
                .get_to(request.arguments[QString::fromStdString(argument.key())]);
    }
    return Call { id, request };
}

Meaning readRequest(const Json &id, const Json &method, const Json &params, const QString &programVersion)
{
    const Json &revision = member(member(params, "_meta"), "io.modelcontextprotocol/protocolVersion");
    if (!revision.is_null() && revision != statelessRevision) {
        const Json data = { { "supported", Json::array({ statelessRevision }) }, { "requested", revision } };
        return failure(id, unsupportedRevision, "Unsupported protocol version", std::make_optional(data));
    }

    const Json capabilities = { { "tools", Json::object() } };
    const Json serverInfo = { { "name", "brindle" }, { "version", programVersion } };
    if (method == "initialize") {
        return success(id,
                       complete({ { "protocolVersion", agreedRevision(member(params, "protocolVersion")) },
                                  { "capabilities", capabilities },
                                  { "serverInfo", serverInfo } }));
    }
    if (method == "server/discover") {
        return success(id,
                       completeList({ { "supportedVersions", Json::array({ statelessRevision }) },
                                      { "capabilities", capabilities },
                                      { "_meta", { { "io.modelcontextprotocol/serverInfo", serverInfo } } } }));
    }
    if (method == "ping")
        return success(id, Json::object());
    if (method == "tools/list")
        return success(id, completeList({ { "tools", toolCatalog() } }));
    if (method == "tools/call")
        return readCall(id, params);
    return failure(id, methodNotFound, "Method not found: " + method.get<QString>());
}

}

Meaning read(QByteArrayView line, const QString &programVersion)
{
    if (line.trimmed().isEmpty())
        return Nothing {};
    Json message;
    try {
        message = parseJson(line);
    } catch (const JsonError &error) {
        return failure(nullptr, parseError, error.message());
    }

    const Json &id = member(message, "id"), &method = member(message, "method"), &params = member(message, "params");
    const bool hasID = id.is_string() || id.is_number();
    if (member(message, "jsonrpc") != "2.0" || !method.is_string() || hasID != message.contains("id"))
        return failure(hasID ? id : Json(), invalidRequest, "Invalid request");
    if (hasID)
        return readRequest(id, method, params, programVersion);
    if (method == "notifications/cancelled")
        return Cancellation { member(params, "requestId") };
    return Nothing {};
}

Json toolResult(const Json &id, const QString &text, bool isError)
{
    const Json content = { { "type", "text" }, { "text", text } };
    return success(id, complete({ { "content", Json::array({ content }) }, { "isError", isError } })).message;
}

}
