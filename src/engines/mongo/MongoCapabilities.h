#pragma once

#include <QString>
#include <compare>
#include <optional>

struct MongoServerVersion {
    qint64 major = 0;
    qint64 minor = 0;
    qint64 patch = 0;

    /// From texts such as "7.0.2", "4.4.0-rc1" and "6"; nothing when the text holds no number.
    static std::optional<MongoServerVersion> parse(const QString &text);

    auto operator<=>(const MongoServerVersion &) const = default;
};

/// What the connected server can do.
struct MongoCapabilities {
    std::optional<MongoServerVersion> serverVersion;

    /// An unknown version restricts nothing.
    bool supports(const MongoServerVersion &required) const { return !serverVersion || *serverVersion >= required; }

    bool operator==(const MongoCapabilities &) const = default;
};
