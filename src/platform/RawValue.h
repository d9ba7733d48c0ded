#pragma once

#include <QList>
#include <QString>
#include <array>
#include <optional>
#include <string_view>

/// An enumeration whose cases are stored as words. It lists them beside itself, in the order of its cases:
///
///     enum class Theme { light, dark };
///     constexpr auto rawValues(Theme) { return std::array { "light", "dark" }; }
template <typename Enum>
concept HasRawValues = std::is_enum_v<Enum> && requires(Enum value) { rawValues(value); };

/// Whether an enumeration has a case of this number. The compiler spells another one as "(Theme)2".
template <auto value> consteval bool isNamedCase()
{
    constexpr std::string_view spelling = __PRETTY_FUNCTION__;
    const char last = spelling[spelling.rfind(')') + 1];
    return last < '0' || last > '9';
}

template <HasRawValues Enum> QString rawValue(Enum value)
{
    static_assert(!isNamedCase<Enum(rawValues(Enum {}).size())>(), "A case has no word in rawValues()");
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
