#include "app/toolbar/ToolbarItems.h"

#include "platform/Settings.h"

using enum ToolbarItem;

static const SettingKey<QString> toolbarItems { "MainToolbar" };

QString displayName(ToolbarItem item)
{
    return std::array { "Sidebar", "Run",    "Explain",    "Format",          "History",        "Open Tab",
                        "AI",      "Export", "Connection", "Edge of Sidebar", "Flexible Space", "Space" }
        .at(size_t(item));
}

QList<ToolbarItem> defaultToolbarItems()
{
    return { sidebarToggle, sidebarSeparator, runStop,          explain, format, flexibleSpace,
             openTab,       flexibleSpace,    connectionStatus, ai,      export_ };
}

QList<ToolbarItem> savedToolbarItems()
{
    const std::optional<QString> saved = settings().storedValue(toolbarItems);
    if (!saved)
        return defaultToolbarItems();
    QList<ToolbarItem> items;
    for (const QString &name : saved->split(' ')) {
        if (const auto item = fromRawValue<ToolbarItem>(name); item && (isSpace(*item) || !items.contains(*item)))
            items << *item;
    }
    return items;
}

void saveToolbarItems(const QList<ToolbarItem> &items)
{
    QStringList names;
    for (const ToolbarItem item : items)
        names << rawValue(item);
    settings().setValue(toolbarItems, names.join(' '));
}
