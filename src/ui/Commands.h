#pragma once

#include "platform/Notifications.h"

#include <QAction>
#include <functional>

/// Everything that menus, toolbar and keys can ask for. Titles and keys stand in the one table in Commands.cpp.
enum class Command {
    settings,
    quit,
    about,
    checkForUpdates,
    newConnection,
    newTerminal,
    openNotebook,
    save,
    saveAs,

    undo,
    redo,
    cut,
    copy,
    paste,
    selectAll,

    newSQLTab,
    closeTab,
    previousTab,
    nextTab,
    tab1,
    tab2,
    tab3,
    tab4,
    tab5,
    tab6,
    tab7,
    tab8,
    tab9,

    executeQuery,
    executeSelection,
    stopQuery,
    explain,
    explainAnalyze,
    formatQuery,

    toggleSidebar,
    toggleHistory,
    toggleAI,
    snippetPicker,
    commandPalette,
    toggleTerminalDrawer,
    detachTerminal,

    exportResults,
    copyCSV,
    copyJSON,
    copySQL,
    copyTSV,

    // In the palette only
    switchToSQL,
    switchToTable,
    switchToERD,
    switchToNotebook,
    openSchemaMap,
    newMongoShell,
    openDrift,
    showSnapshots,
};

QList<Command> allCommands();

/// The one action of a command, with its title and keys, for menus and toolbars. Triggering it dispatches.
QAction *commandAction(Command command);

/// The command's first key as the platform writes it; empty when it has none.
QString shortcutText(Command command);
/// "Run (Ctrl+Return)", for tool tips and hints.
QString withShortcut(const QString &text, Command command);

/// From now on `responder` answers the command, for as long as it lives. While `isAvailable` says no, the command
/// passes it by.
void handleCommand(QObject *responder, Command command, std::function<void()> handler,
                   std::function<bool()> isAvailable = {});

/// Who is asked, in order, after the widget that has the focus and its parents: the visible tab and what lies around
/// it, so that a command works wherever the focus is. Null entries are passed over. Holds for as long as `owner` lives.
void setFallbackResponders(QObject *owner, std::function<QList<QObject *>()> responders);

/// Gives the command to the first who answers it; false when nobody does. Text fields answer the editing commands
/// by themselves.
bool dispatchCommand(Command command);
bool canDispatchCommand(Command command);

/// Has the toolbar ask again which commands somebody answers.
inline constexpr NotificationName<> brindleAvailableCommandsChanged { "brindleAvailableCommandsChanged" };
