#pragma once

#include "platform/RawValue.h"

#include <QList>

enum class ToolbarItem {
    sidebarToggle,
    runStop,
    explain,
    format,
    history,
    openTab,
    ai,
    export_,
    connectionStatus,
    /// What follows it begins where the sidebar ends.
    sidebarSeparator,
    flexibleSpace,
    space,
};

constexpr auto rawValues(ToolbarItem)
{
    return std::array { "sidebarToggle", "runStop", "explain", "format",           "history",
                        "openTab",       "ai",      "export",  "connectionStatus", "sidebarSeparator",
                        "flexibleSpace", "space" };
}

QString displayName(ToolbarItem item);
/// Only these may stand in the toolbar more than once.
inline bool isSpace(ToolbarItem item) { return item == ToolbarItem::flexibleSpace || item == ToolbarItem::space; }

QList<ToolbarItem> defaultToolbarItems();
/// From left to right, as the user has arranged them.
QList<ToolbarItem> savedToolbarItems();
void saveToolbarItems(const QList<ToolbarItem> &items);
