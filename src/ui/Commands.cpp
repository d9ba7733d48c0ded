#include "ui/Commands.h"

#include "ui/LinePaste.h"

#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QPointer>

namespace {

struct CommandEntry {
    Command command;
    const char *title;
    /// Written out, since some of Qt's standard keys are empty on X11. The first is the one that is shown.
    const char *keys = "";
    /// The slot with which Qt's text fields answer.
    const char *textSlot = nullptr;
};

constexpr CommandEntry table[] {
    { Command::settings, "Settings", "Ctrl+," },
    { Command::quit, "Quit", "Ctrl+Q" },
    { Command::about, "About Brindle" },
    { Command::checkForUpdates, "Check for Updates..." },
    { Command::newConnection, "New Connection…" },
    { Command::newTerminal, "New Terminal", "Ctrl+Shift+T" },
    { Command::openNotebook, "Open Notebook…", "Ctrl+O" },
    { Command::save, "Save", "Ctrl+S" },
    { Command::saveAs, "Save As…", "Ctrl+Shift+S" },

    { Command::undo, "Undo", "Ctrl+Z", "undo" },
    { Command::redo, "Redo", "Ctrl+Shift+Z; Ctrl+Y", "redo" },
    { Command::cut, "Cut", "Ctrl+X", "cut" },
    { Command::copy, "Copy", "Ctrl+C", "copy" },
    { Command::paste, "Paste", "Ctrl+V", "paste" },
    { Command::selectAll, "Select All", "Ctrl+A", "selectAll" },

    { Command::newSQLTab, "New SQL Tab", "Ctrl+T" },
    { Command::closeTab, "Close Tab", "Ctrl+W; Ctrl+Shift+W" },
    { Command::previousTab, "Previous Tab", "Ctrl+PgUp" },
    { Command::nextTab, "Next Tab", "Ctrl+PgDown" },
    { Command::tab1, "Tab 1", "Ctrl+1" },
    { Command::tab2, "Tab 2", "Ctrl+2" },
    { Command::tab3, "Tab 3", "Ctrl+3" },
    { Command::tab4, "Tab 4", "Ctrl+4" },
    { Command::tab5, "Tab 5", "Ctrl+5" },
    { Command::tab6, "Tab 6", "Ctrl+6" },
    { Command::tab7, "Tab 7", "Ctrl+7" },
    { Command::tab8, "Tab 8", "Ctrl+8" },
    { Command::tab9, "Tab 9", "Ctrl+9" },

    { Command::executeQuery, "Execute Query", "Ctrl+Return; Ctrl+Enter" },
    { Command::executeSelection, "Execute Selection", "Ctrl+Shift+Return; Ctrl+Shift+Enter" },
    { Command::stopQuery, "Stop" },
    { Command::explain, "Explain", "Ctrl+E" },
    { Command::explainAnalyze, "Explain Analyze", "Ctrl+Shift+E" },
    { Command::formatQuery, "Format Query", "Ctrl+Shift+F" },

    { Command::toggleSidebar, "Toggle Sidebar", "Ctrl+B" },
    { Command::toggleHistory, "Toggle History", "Ctrl+H" },
    { Command::toggleAI, "Toggle AI Assistant", "Ctrl+Shift+A" },
    { Command::snippetPicker, "Snippet Picker", "Ctrl+Shift+K" },
    { Command::commandPalette, "Command Palette", "Ctrl+K; Ctrl+Shift+P" },
    { Command::toggleTerminalDrawer, "Toggle Terminal Drawer", "Ctrl+J; Ctrl+Shift+D" },
    { Command::detachTerminal, "Detach Active Terminal to Drawer", "Ctrl+Shift+J" },

    { Command::exportResults, "Export Results...", "Ctrl+Shift+X" },
    { Command::copyCSV, "Copy as CSV", "Ctrl+Shift+C" },
    { Command::copyJSON, "Copy as JSON" },
    { Command::copySQL, "Copy as SQL" },
    { Command::copyTSV, "Copy as TSV" },

    { Command::switchToSQL, "Switch to SQL Mode" },
    { Command::switchToTable, "Switch to Table Mode" },
    { Command::switchToERD, "Switch to ERD Mode" },
    { Command::switchToNotebook, "Switch to Notebook Mode" },
    { Command::openSchemaMap, "Open Schema Map" },
    { Command::newMongoShell, "New Mongo Shell" },
    { Command::openDrift, "Open Drift" },
    { Command::showSnapshots, "Snapshots…" },
};

const CommandEntry &entryOf(Command command) { return *std::ranges::find(table, command, &CommandEntry::command); }

/// Lives as a child of its responder, and so ends with it.
class CommandHandler final : public QObject {
public:
    using QObject::QObject;

    Command command {};
    std::function<void()> run;
    std::function<bool()> isAvailable;
};

QPointer<QWidget> focusBeforeMenuBar;
QPointer<QObject> fallbackOwner;
std::function<QList<QObject *>()> fallbackResponders;

std::function<void()> ownHandler(const QObject *responder, Command command)
{
    for (const QObject *child : responder->children()) {
        const auto *handler = dynamic_cast<const CommandHandler *>(child);
        if (handler && handler->command == command && (!handler->isAvailable || handler->isAvailable()))
            return handler->run;
    }
    return {};
}

struct TextState {
    bool canUndo = true;
    bool canRedo = true;
    bool hasSelection = true;
    bool isReadOnly = false;
};

TextState stateOf(const QWidget *field)
{
    const auto ofDocument = [](const auto *view) {
        return TextState { view->document()->isUndoAvailable(), view->document()->isRedoAvailable(),
                           view->textCursor().hasSelection(), view->isReadOnly() };
    };
    if (const auto *line = qobject_cast<const QLineEdit *>(field))
        return { line->isUndoAvailable(), line->isRedoAvailable(), line->hasSelectedText(), line->isReadOnly() };
    if (const auto *view = qobject_cast<const QPlainTextEdit *>(field))
        return ofDocument(view);
    if (const auto *view = qobject_cast<const QTextEdit *>(field))
        return ofDocument(view);
    return {};
}

bool hasEffectOn(const QWidget *field, Command command)
{
    const TextState state = stateOf(field);
    switch (command) {
    case Command::undo: return state.canUndo && !state.isReadOnly;
    case Command::redo: return state.canRedo && !state.isReadOnly;
    case Command::cut: return state.hasSelection && !state.isReadOnly;
    case Command::copy: return state.hasSelection;
    case Command::paste: return !state.isReadOnly;
    default: return true;
    }
}

std::function<void()> textHandler(QWidget *field, Command command)
{
    if (const auto *label = qobject_cast<QLabel *>(field);
        label && command == Command::copy && label->hasSelectedText())
        return [label] {
            QApplication::clipboard()->setText(label->selectedText().replace(QChar::ParagraphSeparator, '\n'));
        };
    const char *slot = entryOf(command).textSlot;
    if (!slot || field->metaObject()->indexOfSlot(QByteArray(slot) + "()") < 0 || !hasEffectOn(field, command))
        return {};
    return [field, slot, command] {
        auto *line = qobject_cast<QLineEdit *>(field);
        if (!line || command != Command::paste || !pasteWithoutBreak(line))
            QMetaObject::invokeMethod(field, slot);
    };
}

std::function<void()> findHandler(Command command)
{
    QWidget *focus = QApplication::focusWidget();
    if (qobject_cast<QMenuBar *>(focus)) // it only borrows the focus
        focus = focusBeforeMenuBar;
    if (!focus) // or the main window would close a tab for a window in front of it
        focus = QApplication::activeWindow();
    for (QWidget *widget = focus; widget; widget = widget->parentWidget()) {
        if (auto handler = ownHandler(widget, command))
            return handler;
        if (auto handler = widget == focus ? textHandler(focus, command) : nullptr)
            return handler;
    }
    for (const QObject *responder : fallbackOwner ? fallbackResponders() : QList<QObject *>()) {
        if (auto handler = responder ? ownHandler(responder, command) : nullptr)
            return handler;
    }
    return {};
}

}

QList<Command> allCommands()
{
    QList<Command> commands;
    for (const CommandEntry &entry : table)
        commands << entry.command;
    return commands;
}

QAction *commandAction(Command command)
{
    static QMap<Command, QPointer<QAction>> actions;
    QPointer<QAction> &action = actions[command];
    if (!action) {
        action = new QAction(entryOf(command).title, qApp);
        if (const QString keys = entryOf(command).keys; !keys.isEmpty())
            action->setShortcuts(QKeySequence::listFromString(keys));
        // A key that is held a moment too long must not run a statement twice or close a row of tabs.
        action->setAutoRepeat(entryOf(command).textSlot || command == Command::previousTab
                              || command == Command::nextTab);
        QObject::connect(action, &QAction::triggered, [command] { dispatchCommand(command); });
    }
    return action;
}

QString shortcutText(Command command) { return commandAction(command)->shortcut().toString(QKeySequence::NativeText); }

QString withShortcut(const QString &text, Command command)
{
    const QString key = shortcutText(command);
    return key.isEmpty() ? text : text + " (" + key + ')';
}

void handleCommand(QObject *responder, Command command, std::function<void()> handler,
                   std::function<bool()> isAvailable)
{
    auto *child = new CommandHandler(responder);
    child->command = command;
    child->run = std::move(handler);
    child->isAvailable = std::move(isAvailable);
}

void setFallbackResponders(QObject *owner, std::function<QList<QObject *>()> responders)
{
    fallbackOwner = owner;
    fallbackResponders = std::move(responders);
    QObject::connect(qApp, &QApplication::focusChanged, owner, [](QWidget *old, QWidget *now) {
        if (qobject_cast<QMenuBar *>(now))
            focusBeforeMenuBar = old;
    });
}

bool dispatchCommand(Command command)
{
    const auto handler = findHandler(command);
    if (handler)
        handler();
    return bool(handler);
}

bool canDispatchCommand(Command command) { return bool(findHandler(command)); }
