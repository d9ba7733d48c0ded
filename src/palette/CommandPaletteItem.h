#pragma once

#include "platform/RawValue.h"

#include <functional>

/// The raw values are what the user reads.
enum class CommandPaletteCategory { all, tables, queries, actions, history };
constexpr auto rawValues(CommandPaletteCategory)
{
    return std::array { "All", "Tables", "Queries", "Actions", "History" };
}

/// The character with which a search text names the category; empty where there is none.
inline QString prefixOf(CommandPaletteCategory category)
{
    return std::array { "", "@", "#", ">", "" }.at(size_t(category));
}

/// Something that the palette offers.
struct CommandPaletteItem {
    /// Its uses are remembered under this, unless it is empty.
    QString id;
    /// The only text that is searched.
    QString title;
    QString subtitle;
    QString iconName;
    CommandPaletteCategory category = CommandPaletteCategory::actions;
    /// Only shown; empty for none.
    QString shortcut;
    std::function<void()> action;
    /// It means the connection with which the palette was opened, and does nothing once another one is open.
    bool isOfConnection = true;
};
