#include "ai/service/providers/StreamedEvent.h"

std::optional<StreamedEvent> StreamedEvent::parse(const QByteArray &bytes)
{
    try {
        // One broken character must not cost the whole answer.
        Json json = parseJson(QString::fromUtf8(bytes).toUtf8());
        if (json.is_array() && json.size() == 1)
            json = Json(json.front());
        return json.is_object() ? std::optional(StreamedEvent(std::move(json))) : std::nullopt;
    } catch (const JsonError &) {
        return std::nullopt;
    }
}

std::optional<QString> StreamedEvent::text(const char *pointer) const
{
    const Json value = member(pointer);
    return value.is_string() ? std::optional(value.get<QString>()) : std::nullopt;
}

std::optional<QString> StreamedEvent::joinedText(const char *pointer) const
{
    const Json value = member(pointer);
    if (!value.is_array())
        return text(pointer);
    QString joined;
    for (const Json &part : value) {
        if (const StreamedEvent typed(part); typed.text("/type") == "text")
            joined += typed.text("/text").value_or("");
    }
    return joined;
}

bool StreamedEvent::isTrue(const char *pointer) const { return member(pointer) == Json(true); }

Json StreamedEvent::member(const char *pointer) const
{
    const Json::json_pointer path(pointer);
    return m_json.contains(path) ? m_json.at(path) : Json();
}
