#pragma once

#include "platform/Error.h"
#include "platform/RawValue.h"
#include "platform/Timestamp.h"

#include <QUuid>
#include <nlohmann/json.hpp>

/// JSON that keeps the order of keys. A record gives its form with `to_json` and `from_json` beside itself; texts,
/// identifiers, points in time, bytes, lists and enumerations with raw values have theirs here.
/// Reading what is missing or of another kind throws a std::exception.
using Json = nlohmann::ordered_json;

class JsonError final : public Error {
public:
    using Error::Error;
};

/// Throws JsonError, also for nesting so deep that walking it could exhaust the stack. The message quotes nothing
/// of the text, which may hold secrets.
Json parseJson(QByteArrayView text);

/// On one line, or indented by so many blanks.
QByteArray jsonBytes(const Json &json, int indent = -1);

/// Nothing when the key is missing or holds null.
template <typename T> std::optional<T> optionalField(const Json &object, const char *key)
{
    const auto found = object.find(key);
    if (found == object.end() || found->is_null())
        return std::nullopt;
    return found->template get<T>();
}

/// An absent value is left out: no key, no null.
template <typename T> void setOptionalField(Json &object, const char *key, const std::optional<T> &value)
{
    if (value)
        object[key] = *value;
}

namespace nlohmann {

template <> struct adl_serializer<QString> {
    static void to_json(Json &json, const QString &text);
    static void from_json(const Json &json, QString &text);
};

/// As Base64.
template <> struct adl_serializer<QByteArray> {
    static void to_json(Json &json, const QByteArray &bytes);
    static void from_json(const Json &json, QByteArray &bytes);
};

template <> struct adl_serializer<QUuid> {
    static void to_json(Json &json, const QUuid &id);
    static void from_json(const Json &json, QUuid &id);
};

/// As seconds since 2001-01-01 00:00:00 UTC.
template <> struct adl_serializer<Timestamp> {
    static void to_json(Json &json, Timestamp time);
    static void from_json(const Json &json, Timestamp &time);
};

template <HasRawValues Enum> struct adl_serializer<Enum> {
    static void to_json(Json &json, Enum value) { json = rawValue(value); }
    static void from_json(const Json &json, Enum &value)
    {
        const auto found = fromRawValue<Enum>(json.get<QString>());
        if (!found)
            throw JsonError("Unknown value \"" + json.get<QString>() + '"');
        value = *found;
    }
};

}
