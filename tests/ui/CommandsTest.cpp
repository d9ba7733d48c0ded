#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/Commands.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QWindow>

namespace {

TEST(Commands, NoTwoShareAKey)
{
    QHash<QKeySequence, QString> owners;
    for (const Command command : allCommands()) {
        const QAction *action = commandAction(command);
        for (const QKeySequence &key : action->shortcuts()) {
            EXPECT_NE(key[0].key(), Qt::Key_unknown) << action->text();
            EXPECT_EQ(owners.value(key), "") << action->text();
            owners.insert(key, action->text());
        }
    }
    EXPECT_EQ(shortcutText(Command::settings), "Ctrl+,");
    EXPECT_EQ(withShortcut("Run", Command::executeQuery), "Run (Ctrl+Return)");
    EXPECT_EQ(withShortcut("Stop", Command::stopQuery), "Stop");
}

TEST(Commands, TheDigitsRowIsThatOnEveryKeyboard)
{
    QWidget window;
    showAndActivate(&window);
    const auto tabKeysAfter = [&window](int key, quint32 scanCode) {
        QKeyEvent event(QEvent::ShortcutOverride, key, Qt::ControlModifier, scanCode, 0, 0);
        QCoreApplication::sendEvent(window.windowHandle(), &event);
        return QKeySequence::listToString(commandAction(Command::tab2)->shortcuts());
    };
    const QString eacute = QKeySequence(Qt::CTRL | Qt::Key_Eacute).toString();
    EXPECT_EQ(tabKeysAfter(Qt::Key_Eacute, 11), "Ctrl+2; " + eacute) << "on a French one";
    EXPECT_EQ(tabKeysAfter(Qt::Key_2, 11), "Ctrl+2");
    EXPECT_EQ(tabKeysAfter(Qt::Key_Eacute, 47), "Ctrl+2");
    EXPECT_EQ(shortcutText(Command::tab2), "Ctrl+2");
}

TEST(Commands, GoToTheFocusThenItsParentsThenTheFallbacks)
{
    QWidget window;
    auto *pane = new QWidget(&window);
    auto *field = new QLineEdit("text", pane);
    auto *elsewhere = new QWidget(&window);
    window.addAction(commandAction(Command::explain));
    showAndActivate(&window);
    field->setFocus();

    QStringList answered;
    bool paneIsAvailable = true;
    handleCommand(pane, Command::explain, [&] { answered << "pane"; }, [&] { return paneIsAvailable; });
    handleCommand(elsewhere, Command::explain, [&] { answered << "elsewhere"; });
    setFallbackResponders(elsewhere, [elsewhere] { return QList<QObject *> { nullptr, elsewhere }; });

    commandAction(Command::explain)->trigger();
    paneIsAvailable = false;
    commandAction(Command::explain)->trigger();
    field->clearFocus();
    handleCommand(&window, Command::closeTab, [&] { answered << "window"; });
    handleCommand(elsewhere, Command::closeTab, [&] { answered << "elsewhere"; });
    dispatchCommand(Command::closeTab);
    delete elsewhere;
    EXPECT_FALSE(dispatchCommand(Command::explain));
    EXPECT_EQ(answered, (QStringList { "pane", "elsewhere", "window" }));
    field->setFocus();

    field->deselect();
    EXPECT_TRUE(dispatchCommand(Command::selectAll));
    EXPECT_EQ(field->selectedText(), "text");
}

TEST(Commands, ATextAnswersOnlyThoseThatWouldChangeSomething)
{
    QWidget window;
    auto *line = new QLineEdit(&window);
    auto *page = new QPlainTextEdit(&window);
    showAndActivate(&window);
    const auto possible = [] {
        QList<Command> commands { Command::undo, Command::redo, Command::cut, Command::copy, Command::paste };
        commands.removeIf([](Command command) { return !canDispatchCommand(command); });
        return commands;
    };
    for (QWidget *field : QWidgetList { line, page }) {
        field->setFocus();
        EXPECT_EQ(possible(), QList { Command::paste });
        QTest::keyClicks(field, "ab");
        EXPECT_EQ(possible(), (QList { Command::undo, Command::paste }));
        dispatchCommand(Command::undo);
        EXPECT_EQ(possible(), (QList { Command::redo, Command::paste }));
        dispatchCommand(Command::redo);
        dispatchCommand(Command::selectAll);
        EXPECT_EQ(possible(), (QList { Command::undo, Command::cut, Command::copy, Command::paste }));
        field->setProperty("readOnly", true);
        EXPECT_EQ(possible(), QList { Command::copy });
    }
}

}
