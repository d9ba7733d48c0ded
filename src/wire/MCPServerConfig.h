#pragma once

#include "platform/Settings.h"

inline constexpr SettingKey<bool> mcpEnabled { "mcp.enabled", true };
inline constexpr SettingKey<bool> mcpAllowWrites { "mcp.allowWrites", false };
inline constexpr SettingKey<int> mcpMaxRowLimit { "mcp.maxRowLimit", 1000 };
inline constexpr SettingKey<int> mcpQueryTimeoutSeconds { "mcp.queryTimeoutSeconds", 30 };

/// What agents may do. Read anew for each call, so that access that the user withdraws really ends.
struct MCPServerConfig {
    static constexpr int shortestTimeoutSeconds = 5;
    static constexpr int longestTimeoutSeconds = 120;

    bool enabled;
    bool allowWrites;
    int maxRowLimit;
    int queryTimeoutSeconds;

    static MCPServerConfig load()
    {
        return {
            settings().value(mcpEnabled),
            settings().value(mcpAllowWrites),
            settings().value(mcpMaxRowLimit),
            std::clamp(settings().value(mcpQueryTimeoutSeconds), shortestTimeoutSeconds, longestTimeoutSeconds),
        };
    }
};
