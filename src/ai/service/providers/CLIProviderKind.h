#pragma once

#include "platform/RawValue.h"

/// The raw value is the name of the executable.
enum class CLIProviderKind { claude, codex };
constexpr auto rawValues(CLIProviderKind) { return std::array { "claude", "codex" }; }

inline QString displayName(CLIProviderKind kind)
{
    return kind == CLIProviderKind::claude ? "Claude CLI" : "Codex CLI";
}

struct CLIProviderStatus {
    /// The program was found and has every option that is needed.
    bool isAvailable = false;
    /// With links resolved; also that of a program that was found and is unsuitable.
    std::optional<QString> path;
    std::optional<QString> version;
    /// Why it is not available.
    std::optional<QString> message;

    bool operator==(const CLIProviderStatus &) const = default;
};
