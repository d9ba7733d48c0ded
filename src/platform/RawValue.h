#pragma once

#include <QList>
#include <QString>
#include <array>
#include <optional>

/// An enumeration whose cases are stored as words. It lists them beside itself, in the order of its cases:
///
///     enum class Theme { light, dark };
///     constexpr auto rawValues(Theme) { return std::array { "light", "dark" }; }
template <typename Enum>
concept HasRawValues = std::is_enum_v<Enum> && requires(Enum value) { rawValues(value); };

template <HasRawValues Enum> QString rawValue(Enum value)
{
    return QString::fromUtf8(rawValues(value).at(size_t(value)));
}

template <HasRawValues Enum> QList<Enum> allCases()
{
    QList<Enum> cases;
    for (size_t index = 0; index < rawValues(Enum {}).size(); ++index)
        cases.append(Enum(index));
    return cases;
}

template <HasRawValues Enum> std::optional<Enum> fromRawValue(const QString &text)
{
    for (const Enum value : allCases<Enum>()) {
        if (rawValue(value) == text)
            return value;
    }
    return std::nullopt;
}
