#include "app/window/MainMenu.h"

#include "ui/Commands.h"

using enum Command;

static void addCommands(QMenu *menu, const QList<QList<Command>> &groups)
{
    for (const QList<Command> &group : groups) {
        if (!menu->isEmpty())
            menu->addSeparator();
        for (const Command command : group) {
            QAction *action = commandAction(command);
            menu->addAction(action);
            QObject::connect(menu, &QMenu::aboutToShow, [=] { action->setEnabled(canDispatchCommand(command)); });
            QObject::connect(menu, &QMenu::aboutToHide, [=] { action->setEnabled(true); });
        }
    }
}

MainMenu::MainMenu(QWidget *parent) : QMenuBar(parent)
{
    addCommands(addMenu("&File"),
                { { newConnection, newTerminal }, { openNotebook, save, saveAs }, { Command::settings }, { quit } });
    addCommands(addMenu("&Edit"), { { undo, redo }, { cut, copy, paste, selectAll } });
    addCommands(addMenu("&View"),
                { { toggleSidebar, toggleHistory },
                  { toggleAI },
                  { snippetPicker, commandPalette },
                  { toggleTerminalDrawer, detachTerminal } });
    addCommands(addMenu("&Tab"),
                { { newSQLTab, closeTab },
                  { previousTab, nextTab },
                  { tab1, tab2, tab3, tab4, tab5, tab6, tab7, tab8, tab9 } });
    addCommands(addMenu("&Query"),
                { { executeQuery, executeSelection, stopQuery }, { explain, explainAnalyze }, { formatQuery } });
    addCommands(addMenu("E&xport"), { { exportResults }, { copyCSV, copyJSON, copySQL, copyTSV } });
    addCommands(addMenu("&Help"), { { about, checkForUpdates } });
}
