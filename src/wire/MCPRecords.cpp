#include "wire/MCPRecords.h"

#include "platform/json/JsonFields.h"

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

static void messageFields(auto &message, const auto &field)
{
    field("kind", message.kind);
    field("payload", message.payload);
}

void to_json(Json &json, const IPCMessage &message) { messageFields(message, FieldWriter { json }); }

void from_json(const Json &json, IPCMessage &message) { messageFields(message, FieldReader { json }); }

static void errorFields(auto &error, const auto &field)
{
    field("code", error.code);
    field("message", error.message);
}

void to_json(Json &json, const MCPError &error) { errorFields(error, FieldWriter { json }); }

void from_json(const Json &json, MCPError &error) { errorFields(error, FieldReader { json }); }

static void responseFields(auto &response, const auto &field)
{
    field("success", response.success);
    field("content", response.content);
    field("error", response.error);
}

void to_json(Json &json, const MCPToolResponse &response) { responseFields(response, FieldWriter { json }); }

void from_json(const Json &json, MCPToolResponse &response) { responseFields(response, FieldReader { json }); }

static void descriptorFields(auto &descriptor, const auto &field)
{
    field("database", descriptor.database);
    field("environment", descriptor.environment);
    field("id", descriptor.id);
    field("isActive", descriptor.isActive);
    field("isReadOnly", descriptor.isReadOnly);
    field("name", descriptor.name);
    field("sessionOpen", descriptor.sessionOpen);
    field("type", descriptor.type);
}

void to_json(Json &json, const MCPConnectionDescriptor &descriptor)
{
    descriptorFields(descriptor, FieldWriter { json });
}

void from_json(const Json &json, MCPConnectionDescriptor &descriptor)
{
    descriptorFields(descriptor, FieldReader { json });
}
