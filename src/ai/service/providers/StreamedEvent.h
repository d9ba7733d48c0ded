#pragma once

#include "platform/json/Json.h"

/// One JSON object of a provider's stream, of which few members matter. They are named by JSON pointers.
class StreamedEvent {
public:
    /// Nothing unless the bytes are a JSON object. Some services put their error into a list, alone.
    static std::optional<StreamedEvent> parse(const QByteArray &bytes);

    /// Nothing when it is missing or no text.
    std::optional<QString> text(const char *pointer) const;
    /// The same for a text that may come as a list of typed parts. What the model thinks is one too, but no text.
    std::optional<QString> joinedText(const char *pointer) const;
    bool isTrue(const char *pointer) const;

private:
    explicit StreamedEvent(Json json) : m_json(std::move(json)) { }
    Json member(const char *pointer) const;

    Json m_json;
};
