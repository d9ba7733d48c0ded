#include "wire/MCPRecords.h"

#include <cmath>

static std::optional<qint64> wholeNumber(const Json &number)
{
    if (number.is_number_unsigned())
        return std::in_range<qint64>(number.get<quint64>()) ? std::optional(number.get<qint64>()) : std::nullopt;
    if (number.is_number_integer())
        return number.get<qint64>();
    const double value = number.get<double>();
    if (std::trunc(value) != value || value < -0x1p63 || value >= 0x1p63)
        return std::nullopt;
    return qint64(value);
}

void to_json(Json &json, const AnyCodableValue &value)
{
    std::visit([&json](const auto &scalar) { json = scalar; }, value.value);
}

void from_json(const Json &json, AnyCodableValue &value)
{
    if (json.is_structured())
        throw JsonError("Unsupported JSON value type");
    if (json.is_boolean())
        value = { json.get<bool>() };
    else if (json.is_string())
        value = { json.get<QString>() };
    else if (json.is_null())
        value = { nullptr };
    else if (const auto whole = wholeNumber(json))
        value = { *whole };
    else
        value = { json.get<double>() };
}

void to_json(Json &json, const MCPToolRequest &request)
{
    json = { { "tool", request.tool }, { "arguments", Json::object() } };
    for (const auto &[name, value] : request.arguments)
        json["arguments"][name.toStdString()] = value;
}

void from_json(const Json &json, MCPToolRequest &request)
{
    request = { json.at("tool").get<QString>() };
    for (const auto &[name, value] : json.at("arguments").get_ref<const Json::object_t &>())
        value.get_to(request.arguments[QString::fromStdString(name)]);
}

IPCMessage IPCMessage::carrying(const MCPToolRequest &request) { return { toolRequestKind, jsonBytes(request) }; }

void to_json(Json &json, const IPCMessage &message)
{
    json = { { "kind", message.kind }, { "payload", message.payload } };
}

void from_json(const Json &json, IPCMessage &message)
{
    json.at("kind").get_to(message.kind);
    json.at("payload").get_to(message.payload);
}

void to_json(Json &json, const MCPError &error) { json = { { "code", error.code }, { "message", error.message } }; }

void from_json(const Json &json, MCPError &error)
{
    json.at("code").get_to(error.code);
    json.at("message").get_to(error.message);
}

void to_json(Json &json, const MCPToolResponse &response)
{
    json = { { "success", response.success } };
    setOptionalField(json, "content", response.content);
    setOptionalField(json, "error", response.error);
}

void from_json(const Json &json, MCPToolResponse &response)
{
    json.at("success").get_to(response.success);
    response.content = optionalField<QString>(json, "content");
    response.error = optionalField<MCPError>(json, "error");
}

void to_json(Json &json, const MCPConnectionDescriptor &descriptor)
{
    json = {
        { "database", descriptor.database },
        { "environment", descriptor.environment },
        { "id", descriptor.id },
        { "isActive", descriptor.isActive },
        { "isReadOnly", descriptor.isReadOnly },
        { "name", descriptor.name },
        { "sessionOpen", descriptor.sessionOpen },
        { "type", descriptor.type },
    };
}

void from_json(const Json &json, MCPConnectionDescriptor &descriptor)
{
    json.at("database").get_to(descriptor.database);
    json.at("environment").get_to(descriptor.environment);
    json.at("id").get_to(descriptor.id);
    json.at("isActive").get_to(descriptor.isActive);
    json.at("isReadOnly").get_to(descriptor.isReadOnly);
    json.at("name").get_to(descriptor.name);
    json.at("sessionOpen").get_to(descriptor.sessionOpen);
    json.at("type").get_to(descriptor.type);
}
