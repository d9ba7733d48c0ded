#pragma once

#include "platform/json/Json.h"

/// Nothing when the text is no such record. What exactly is wrong with a line is told to nobody.
template <typename Record> std::optional<Record> readRecord(QByteArrayView text)
{
    try {
        return parseJson(text).get<Record>();
    } catch (const std::exception &) {
        return std::nullopt;
    }
}
