/*
 * Drives the command palette in a running main window by keyboard and checks what each choice does
 * to the tabs, the editor and the grid. search() opens a fresh palette and returns its titles in
 * order; choose() builds on it and demands that the wanted title comes first before it presses
 * Return. The palette remembers what was chosen, even across a restart, so the order and number of
 * choices in the first test count: its last check depends on them.
 */
#include "AppTest.h"

#include "model/store/AppDatabase.h"
#include "model/store/SnippetStore.h"
#include "palette/CommandPaletteView.h"
#include "platform/UUID.h"
#include "settings/SettingsWindow.h"

#include <QApplication>
#include <QListView>
#include <QTreeView>

namespace {

class PaletteInTheWindow : public AppTest {
protected:
    /// Null while it is closed.
    const CommandPaletteView *palette() const
    {
        // A closed palette may still exist as a hidden widget, so being found is not enough.
        // Callers that go on to use the result need an open one.
        for (const auto *view : window->findChildren<CommandPaletteView *>()) {
            if (view->isVisible())
                return view;
        }
        return nullptr;
    }

    /// Leaves it open.
    QStringList search(const QString &text)
    {
        // Ctrl+K closes a palette that is open, so an earlier one has to go first.
        if (palette())
            press("Esc");
        press("Ctrl+K");
        // Typing starts only when the palette has rows. Afterwards the titles are read without
        // another wait, so the list has to follow the text at once.
        EXPECT_TRUE(eventually([this] { return palette()->controller().count() > 0; }));
        type(text);
        QStringList titles;
        for (int position = 0; position < palette()->controller().count(); ++position)
            titles << palette()->controller().itemAt(position).title;
        return titles;
    }

    void choose(const QString &title)
    {
        // value(0) gives an empty string when nothing was found, which fails the check instead of
        // reading past the end. The palette then stays open, as only this helper is left.
        ASSERT_EQ(search(title).value(0), title);
        press("Return");
        EXPECT_FALSE(palette());
    }
};

TEST_F(PaletteInTheWindow, ReachesEveryKindOfThingByKeyboardAndRemembersWhatIsUsed)
{
    saveOrchard("Orchard");
    // The saved query below has to carry the id of this connection.
    const QString connectionId = uuidText(ConnectionManager().connections().first().id);
    wait(AppDatabase::open().write([connectionId](SQLiteConnection &db) {
        db.execute("INSERT INTO saved_queries (name, sql, connectionId) VALUES ('Uproot', 'DELETE FROM fruit', '"
                   + connectionId + "')");
    }));
    const Snippet snippet = wait(SnippetStore::shared().save(
        { .name = "Greeting", .keyword = "hi", .sql = "SELECT 'hello', ${column} FROM ${table}" }));
    start();
    // These commands are not listed before a connection is open.
    EXPECT_EQ(search(">Switch to") + search(">Execute"), QStringList()) << "nobody answers these yet";
    choose("Orchard");
    waitUntilConnectedTo("Orchard");

    write("SELECT 'typed'");
    choose("Greeting");
    // The table is asked for first although the column stands before it in the text, so "fruit"
    // goes to ${table} and "name" to ${column}.
    for (const QString answer : { "fruit", "name" }) {
        // Return takes a suggestion only while the list is showing.
        ASSERT_TRUE(eventually([this] { return visibleTab()->findChild<QListView *>("completionList")->isVisible(); }));
        QCoreApplication::processEvents();
        type(answer);
        press("Return");
    }
    EXPECT_EQ(editor()->toPlainText(), "SELECT 'hello', name FROM fruit");
    EXPECT_FALSE(visibleTab()->isExecuting());
    // The snippet came into a tab of its own, so the typed query in the first tab is untouched.
    press("Ctrl+1");
    EXPECT_EQ(editor()->toPlainText(), "SELECT 'typed'");
    run("SELECT 'hello'");
    choose("Switch to Table Mode");
    EXPECT_EQ(QApplication::focusWidget(), tree);
    choose("fruit");
    EXPECT_EQ(cell(2, 1), "plum");
    // Found through the history, because run() executed it a moment ago.
    choose("SELECT 'hello'");
    EXPECT_EQ(cell(0, 0), "hello");
    // A saved query is only put into the editor. The third row of fruit, read again below, shows
    // that the DELETE did not run.
    choose("Uproot");
    EXPECT_EQ(editor()->toPlainText(), "DELETE FROM fruit");
    choose("Switch to Table Mode");
    EXPECT_EQ(cell(2, 1), "plum");

    const qsizetype tabCount = tabTitles().size();
    for (const char *title : { "Switch to ERD Mode", "Open Drift", "Switch to Notebook Mode", "Switch to SQL Mode" })
        choose(title);
    // Each of the four choices opens one tab.
    EXPECT_EQ(tabTitles().size(), tabCount + 4);
    search("Snapshots");
    press("Return");
    waitForSheet()->reject();
    activate();
    write("SELECT 7");
    // With the keyboard in the tree the command must still reach the query in the editor.
    tree->setFocus();
    choose("Execute Query");
    EXPECT_EQ(cell(0, 0), "7");
    waitUntilIdle();
    EXPECT_EQ(search("Mongo Shell"), QStringList());
    search("");
    savePictures(window, "app-palette");
    search("r");
    savePictures(window, "app-palette-search");
    press("Esc");

    press("Ctrl+Q");
    waitForEnd();
    start();
    // It was chosen twice and the others once, so it leads although "Execute Query" was used
    // later.
    EXPECT_EQ(search("").value(0), "Switch to Table Mode");
    wait(SnippetStore::shared().remove(snippet)); // the store outlives the test
}

TEST_F(PaletteInTheWindow, OpensFromAPopoverAndFromTheSettings)
{
    const auto hasKeyboard = [this] { return palette() && palette()->isAncestorOf(QApplication::focusWidget()); };
    saveOrchard("Orchard");
    start();
    clickButton(window, "Choose connection");
    ASSERT_TRUE(QApplication::activePopupWidget());
    // An open popup receives the keys itself, so the shortcut has to work from there and close it.
    press("Ctrl+K");
    ASSERT_TRUE(eventually(hasKeyboard));
    EXPECT_FALSE(QApplication::activePopupWidget());

    choose("Settings");
    QWidget *settings = window->findChild<SettingsWindow *>();
    ASSERT_TRUE(eventually([settings] {
        // Asked for again at each try, since the window system may take its time to make a window
        // the active one.
        settings->activateWindow();
        return QApplication::activeWindow() == settings;
    }));
    press("Ctrl+K");
    EXPECT_TRUE(eventually(hasKeyboard));
}

TEST_F(PaletteInTheWindow, ClosesAtASecondPressOrAClickBesideItAndKeepsItsKeysToItself)
{
    saveOrchard("Orchard");
    start();
    connectTo("Orchard");
    write("SELECT 1");
    press("Ctrl+K");
    type("typed ahead");
    // What was typed belongs to the palette: it vanishes with it, and the editor keeps its text
    // and gets the keyboard back.
    press("Ctrl+K");
    EXPECT_FALSE(palette());
    EXPECT_EQ(QApplication::focusWidget(), editor());
    EXPECT_EQ(editor()->toPlainText(), "SELECT 1");

    search("");
    QTest::mouseClick(window->childAt(20, 400), Qt::LeftButton, {}, { 20, 400 });
    EXPECT_FALSE(palette());

    search("@");
    // With the palette open this takes its first row and does not switch to the first tab, so the
    // rows of fruit appear.
    press("Ctrl+1");
    EXPECT_EQ(cell(0, 1), "fig");
}

}
