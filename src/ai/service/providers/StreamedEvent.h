#pragma once

#include "platform/json/Json.h"

/// One JSON object of a provider's stream, of which few members matter. They are named by JSON pointers.
class StreamedEvent {
public:
    /// Nothing unless the bytes are a JSON object.
    static std::optional<StreamedEvent> parse(const QByteArray &bytes);

    /// Nothing when it is missing or no text.
    std::optional<QString> text(const char *pointer) const;
    bool isTrue(const char *pointer) const;

private:
    explicit StreamedEvent(Json json) : m_json(std::move(json)) { }
    Json member(const char *pointer) const;

    Json m_json;
};
