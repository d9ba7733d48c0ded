#include "palette/PaletteCommands.h"

#include "ui/Commands.h"

namespace {

struct CommandRow {
    Command command;
    /// Uses are stored under it.
    const char *name;
    const char *iconName;
    /// Where it is not that of the menus.
    const char *title = nullptr;
};

constexpr CommandRow commandTable[] {
    { Command::executeQuery, nullptr, "play.fill" },
    { Command::formatQuery, "menuFormatSQL", "wand.and.stars", "Format SQL" },
    { Command::toggleAI, "menuToggleAI", "sparkles" },
    { Command::toggleHistory, "menuToggleHistory", "clock.arrow.circlepath" },
    { Command::toggleSidebar, "toggleSidebarAction", "sidebar.left" },
    { Command::exportResults, "menuExportResults", "square.and.arrow.up", "Export Results" },
    { Command::copyCSV, "menuCopyCSV", "doc.on.clipboard" },
    { Command::copyJSON, "menuCopyJSON", "curlybraces" },
    { Command::copySQL, "menuCopySQL", "text.page" },
    { Command::switchToSQL, "menuSwitchToSQL", "terminal.fill" },
    { Command::switchToTable, "menuSwitchToTable", "tablecells.fill" },
    { Command::switchToERD, "menuSwitchToERD", "point.3.connected.trianglepath.dotted" },
    { Command::snippetPicker, "menuShowSnippetPicker", "chevron.left.forwardslash.chevron.right" },
    { Command::newConnection, "addConnectionTapped", "plus.circle", "New Connection" },
    { Command::openSchemaMap, "openSchemaMap", "point.3.filled.connected.trianglepath.dotted" },
    { Command::newMongoShell, "newMongoShell", "terminal" },
    { Command::switchToNotebook, "menuSwitchToNotebook", "book" },
    { Command::openDrift, "openDrift", "arrow.triangle.2.circlepath" },
    { Command::showSnapshots, "showSnapshots", "square.stack.3d.up" },
    { Command::settings, "settings", "gearshape" },
};

/// Such a command must be named each time: the palette opens with the one that is used most. And it must not reach the text
/// of another connection.
bool runsTypedText(Command command)
{
    return command == Command::executeQuery || command == Command::executeSelection
        || command == Command::explainAnalyze;
}

CommandPaletteItem itemFor(const CommandRow &row)
{
    const QString title = row.title ? row.title : commandAction(row.command)->text();
    // In the palette, the keys of the numbered tabs run its own rows.
    const bool isNumberedTab = row.command >= Command::tab1 && row.command <= Command::tab9;
    return { .id = runsTypedText(row.command) ? QString() : "action:" + (row.name ? row.name : title),
             .title = title,
             .subtitle = "action",
             .iconName = row.iconName,
             .shortcut = isNumberedTab ? QString() : shortcutText(row.command),
             .action = [command = row.command] { dispatchCommand(command); },
             .isOfConnection = runsTypedText(row.command) };
}

}

QList<CommandPaletteItem> answeredCommandItems()
{
    QList<CommandRow> rows(std::begin(commandTable), std::end(commandTable));
    for (const Command command : allCommands()) {
        if (command != Command::commandPalette && !std::ranges::count(commandTable, command, &CommandRow::command))
            rows.append({ command, nullptr, "arrow.right.circle" });
    }
    QList<CommandPaletteItem> items;
    for (const CommandRow &row : std::as_const(rows)) {
        if (canDispatchCommand(row.command))
            items << itemFor(row);
    }
    return items;
}
