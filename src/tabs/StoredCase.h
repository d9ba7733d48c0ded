#pragma once

#include "platform/json/Json.h"

#include <span>

/// How one of several cases is stored: `{"table": {"_0": …}}`, or `{"erd": {}}` for a case that carries nothing.
struct StoredCase {
    static constexpr const char *valueKey = "_0";

    /// Members that name no case are ignored. Throws JsonError unless exactly one does.
    static StoredCase read(const Json &json, std::span<const char *const> caseNames);

    /// Among the names.
    size_t index;
    const Json &content;
};
