// A notebook as a file: it is never lost, never harmed, and never open twice.

#include "AppTest.h"

#include "model/NotificationNames.h"
#include "notebooks/document/NotebookFormat.h"
#include "notebooks/document/NotebookStore.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "support/FullDisk.h"
#include "tabcontent/frame/TabCellView.h"
#include "tabcontent/frame/TabViewController.h"
#include "ui/Commands.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ToastView.h"

#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QToolButton>

using testing::ElementsAre;

namespace {

// Each test begins with two saved connections, North and South, and with the notebooks folder in
// place, so files can be put there before start(). Most helpers wait until the window has reached
// the state they need, because the app answers keys and clicks through its event loop.
class Notebook : public AppTest {
protected:
    Notebook()
    {
        // Two are needed because tabs belong to a connection: several tests switch to the other
        // one to see what stays behind and what comes along.
        saveOrchard("North");
        saveOrchard("South");
        // Makes the folder itself, since some tests write a notebook into it before the app has
        // started.
        folder.mkpath(".");
    }

    QString pathOf(const QString &name) const { return folder.filePath(name + ".bnnotebook"); }
    QStringList files() const { return folder.entryList(QDir::Files); }
    // Looks only at the first cell, so the file must hold at least one.
    static QString sourceIn(const QString &path) { return readNotebook(path).cells.first().source; }
    // Writes past the app. Before start() this prepares a file; while a tab has the file open it
    // plays another program that changes it.
    static void saveNotebook(const QString &path, const QString &source)
    {
        writeNotebook({ .cells = { { .id = "only", .source = source } } }, path);
    }

    /// Waits until a cell has the keyboard, and gives its text.
    QString cellText()
    {
        // Looked up afresh at each try, as the keyboard may still be moving. The cast gives null
        // for no widget or another kind, and the name keeps other text fields from passing. If
        // time runs out, the test is marked as failed and the text is empty.
        const QPlainTextEdit *cell = nullptr;
        activate();
        EXPECT_TRUE(eventually([&] {
            cell = qobject_cast<QPlainTextEdit *>(QApplication::focusWidget());
            return cell && cell->accessibleName().startsWith("Cell");
        }));
        return cell ? cell->toPlainText() : QString();
    }

    // Opens a notebook by a click and completes the statement its first cell starts with: "fruit"
    // gives "SELECT * FROM fruit ". The space at the end lets a later type("AS f") go on as a new
    // word. A failed ASSERT leaves only this helper, not the test.
    void beginNotebook(const QString &table)
    {
        // The click goes 10 pixels inside the right edge, thus into the last part of the picker,
        // whatever the number of parts.
        for (SegmentedPicker *picker : window->findChildren<SegmentedPicker *>()) {
            if (picker->accessibleName() == "Open Tab")
                QTest::mouseClick(picker, Qt::LeftButton, {}, { picker->width() - 10, picker->height() / 2 });
        }
        ASSERT_EQ(cellText(), "SELECT * FROM ");
        type(table + ' ');
    }

    // Works on Qt's own file dialog, whose name field is called "fileNameEdit". The QPointer turns
    // null when the dialog is deleted, and that is how its end is noticed. A bare name such as
    // "second" is taken relative to the folder the dialog shows.
    void chooseFile(const QString &path)
    {
        QPointer<QFileDialog> panel;
        ASSERT_TRUE(eventually([&] { return panel = window->findChild<QFileDialog *>(); }));
        panel->findChild<QLineEdit *>("fileNameEdit")->setText(path);
        QTest::keyClick(panel->findChild<QLineEdit *>("fileNameEdit"), Qt::Key_Return);
        ASSERT_TRUE(eventually([&] { return !panel; }));
        activate();
    }

    // True only while exactly one toast has this title, so a message that is shown twice fails as
    // well.
    [[nodiscard]] bool toasts(const QString &title) const
    {
        return eventually([&] {
            return std::ranges::count(window->findChildren<ToastView *>(), title, &QWidget::accessibleName) == 1;
        });
    }

    // Set before the constructor's body runs, which already uses it.
    const QDir folder { applicationSupportFolder() + "/notebooks" };
};

}

TEST_F(Notebook, RunsTheCurrentCellFromTheToolbar)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    clickButton(window, "Run Query");
    // Rows and columns count from 0: this is the name in the second row of fruit.
    EXPECT_EQ(cell(1, 1), "lime");

    press("Ctrl+Shift+M");
    EXPECT_TRUE(eventually([this] { return !findButton(window, "Run Query")->isEnabled(); }));
}

TEST_F(Notebook, IsStoppedFromTheToolbarAndByTheCommandWhileACellRuns)
{
    start();
    connectTo("North");
    // The recursion has no end condition, so the query runs until it is stopped and the test
    // cannot come too late. The parentheses make it a table, because it is typed behind "SELECT *
    // FROM ".
    beginNotebook("(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n)");
    clickButton(window, "Run Query");
    clickButton(window, "Stop Query");
    // The button is called "Stop Query" during a run, so its old name coming back shows that the
    // run is over.
    EXPECT_TRUE(eventually([this] { return findButton(window, "Run Query"); }));

    // The keyboard has to be in the cell again before a key can run it.
    cellText();
    press("Shift+Return");
    // The command can be dispatched only once the run has begun.
    ASSERT_TRUE(eventually([] { return canDispatchCommand(Command::stopQuery); }));
    dispatchCommand(Command::stopQuery);
    EXPECT_TRUE(eventually([this] { return findButton(window, "Run Query"); }));
    EXPECT_FALSE(findButton(window, "Stop"));
}

TEST_F(Notebook, ShiftReturnDoesNotAnswerTheQuestionAboutTheCellBefore)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    // Selects the text the notebook began with, so that the DELETE replaces it instead of
    // following it.
    press("Ctrl+A");
    type("DELETE FROM fruit");
    press("Shift+Return");
    waitForSheet();
    // Goes through the window's handle like a real key, so Qt decides who gets it, the sheet or a
    // cell. With Shift it must not count as the Return that confirms.
    QTest::keyClick(window->windowHandle(), Qt::Key_Return, Qt::ShiftModifier);
    EXPECT_TRUE(waitingQuestion());
    // The second press asked for another cell, which can only wait while the first question is
    // open.
    EXPECT_TRUE(shows("Waiting for your answer about another cell…"));
    answer("Cancel");
    EXPECT_TRUE(shows("Nothing was run: you did not confirm the query."));
}

TEST_F(Notebook, ClosingItStopsItsRunningCell)
{
    start();
    connectTo("North");
    beginNotebook("(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n)");
    press("Ctrl+Return");
    // Without a run under way Ctrl+W would not ask about stopping.
    ASSERT_TRUE(eventually([this] { return visibleTab()->isExecuting(); }));
    press("Ctrl+W");
    EXPECT_TRUE(shows("Stop the running query?"));
    answer("Cancel");
    // Cancel has to keep both the tab and its run.
    ASSERT_TRUE(visibleTab() && visibleTab()->isExecuting());

    press("Ctrl+W");
    // Two questions follow each other: one about the run, then one about the text, which has no
    // file yet.
    answer("Stop");
    answer("Don’t Save");
    press("Ctrl+T");
    // An answer here proves that the endless query has really ended on the connection, and not
    // merely that its tab is gone.
    run("SELECT 'free'"); // the statements of a connection wait for each other
    EXPECT_EQ(cell(0, 0), "free");
}

TEST_F(Notebook, IsSavedOnQuittingAndComesBackWithItsResult)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    press("Ctrl+Return");
    EXPECT_EQ(cell(1, 1), "lime");

    press("Ctrl+Q");
    // A cancelled quit leaves the app running, and the next one asks again.
    answer("Cancel");
    press("Ctrl+Q");
    clickButton(waitForSheet(), "Save…");
    QFileDialog *panel = nullptr;
    ASSERT_TRUE(eventually([&] { return panel = window->findChild<QFileDialog *>(); }));
    // The ampersand belongs to the button's text in Qt's dialog, where it marks the shortcut
    // letter. The proposed name and folder are taken as they are.
    clickButton(panel, "&Save");
    waitForEnd();
    // Exactly one file: the copy that was kept before saving must not lie beside it.
    EXPECT_THAT(files(), ElementsAre("Untitled.bnnotebook"));

    start();
    // Nothing was run since the start, so this result comes from what was saved.
    EXPECT_EQ(cell(1, 1), "lime");
    cellText();
    type("LIMIT 1");
    // It has a file by now, so quitting saves the new text without a question.
    press("Ctrl+Q");
    waitForEnd();
    EXPECT_EQ(sourceIn(pathOf("Untitled")), "SELECT * FROM fruit LIMIT 1");
}

TEST_F(Notebook, WithoutAFileIsKeptInACopyUntilTheUserGivesItUp)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    // The copy is written without any save command.
    ASSERT_TRUE(eventually([this] { return !folder.entryList({ "*.bnnotebook" }).isEmpty(); }));
    // Kept to see later that coming back to North shows the same tab object and not one built
    // anew.
    const TabViewController *tab = visibleTab();
    connectTo("South");
    // The quit is asked for while South is shown, so the question has to say which connection the
    // notebook belongs to and how it begins.
    press("Ctrl+Q");
    EXPECT_THAT(visibleTexts(waitForSheet()).join(' ').toStdString(),
                testing::HasSubstr("“North” and begins with:\nSELECT * FROM fruit"));
    answer("Cancel");
    connectTo("North");
    EXPECT_EQ(visibleTab(), tab);

    cellText();
    type("AS f");
    app->shutDown(); // as on a signal
    waitForEnd();
    start();
    EXPECT_EQ(cellText(), "SELECT * FROM fruit AS f");

    // It asks also when it is closed without having been shown.
    press("Ctrl+1");
    app->shutDown();
    waitForEnd();
    start();
    // The first tool button in a tab's cell closes it. The last tab is the notebook, while Ctrl+1
    // had put the query tab in front before the restart.
    window->findChildren<TabCellView *>().last()->findChild<QToolButton *>()->click();
    answer("Don’t Save");
    // Giving the notebook up removes its copy too.
    EXPECT_TRUE(eventually([this] { return files().isEmpty(); }));
}

TEST_F(Notebook, IsKeptWhenTheQuitThatGaveItUpIsCalledOff)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    beginNotebook("fruit");
    ASSERT_TRUE(eventually([this] { return files().size() == 2; }));
    press("Ctrl+Q");
    // The first notebook is given up, but Cancel at the second calls the whole quit off. The first
    // answer must then delete nothing, so both copies remain.
    answer("Don’t Save");
    answer("Cancel");
    app->shutDown(); // the session ends without another question
    waitForEnd();
    EXPECT_EQ(files().size(), 2);

    start();
    // Tab 1 is the query tab, so these two keys show both notebooks once in the new session.
    for (const char *key : { "Ctrl+2", "Ctrl+3" }) {
        press(key);
        cellText();
    }
    press("Ctrl+Q");
    answer("Don’t Save");
    // The second question is up, so the first answer has been given but the quit is not yet
    // decided.
    waitForSheet();
    app->shutDown(); // it ends with a question still open
    waitForEnd();
    EXPECT_EQ(files().size(), 2);
}

TEST_F(Notebook, TakesTheKeyboardAlsoAtADoubleClick)
{
    saveNotebook(pathOf("first"), "SELECT 1");
    start();
    connectTo("North");
    click("first");
    EXPECT_EQ(cellText(), "SELECT 1");
    // Takes the keyboard from the cell, so the double click has to bring it back.
    tree->setFocus(Qt::MouseFocusReason); // as the second press does
    QTest::mouseDClick(tree->viewport(), Qt::LeftButton, {}, tree->visualRect(row("first")).center());
    cellText();
    // Arrives behind the 1 only if the cell has the keyboard again.
    type("0");
    EXPECT_EQ(cellText(), "SELECT 10");
}

TEST_F(Notebook, OneFileHasOneTab)
{
    saveNotebook(pathOf("first"), "SELECT 1");
    start();
    connectTo("North");
    doubleClick("first");
    EXPECT_EQ(cellText(), "SELECT 1");
    // The tab goes over to the new file, so a click on "second" finds it open, and "first" is free
    // to get a tab of its own.
    press("Ctrl+Shift+S");
    chooseFile("second");
    click("second");
    EXPECT_THAT(tabTitles(), ElementsAre("Untitled", "second"));

    doubleClick("first");
    cellText();
    EXPECT_THAT(tabTitles(), ElementsAre("Untitled", "second", "first"));
    type("0");
    connectTo("South");
    // Asks for the file by its path while North still has it open. The tab moves to South with the
    // typed 0, and North loses it.
    notifications().post(brindleOpenNotebook, { pathOf("first") });
    EXPECT_EQ(cellText(), "SELECT 10");
    connectTo("North");
    EXPECT_THAT(tabTitles(), ElementsAre("Untitled", "second"));
}

TEST_F(Notebook, OneThatIsAskedForTooEarlyOpensWithTheNextConnection)
{
    saveNotebook(pathOf("first"), "SELECT 1");
    start();
    click("first");
    EXPECT_TRUE(eventually([this] { return window->findChild<ToastView *>(); }));
    connectTo("North");
    // The request was kept while there was no connection. It is used up by North, so South opens
    // without the notebook.
    EXPECT_THAT(tabTitles(), ElementsAre("Untitled", "first"));
    connectTo("South");
    EXPECT_THAT(tabTitles(), ElementsAre("Untitled"));
}

TEST_F(Notebook, ADamagedFileIsNamedAndStaysUntouched)
{
    // JSON that breaks off in the middle, so it cannot be read as a notebook.
    writeFileAtomically(pathOf("broken"), "{\"cells\": [");
    start();
    connectTo("North");
    click("broken");
    ASSERT_TRUE(shows("This notebook could not be opened"));
    savePictures(window, "notebook-damaged");
    // Neither saving nor quitting may write over a file that was not understood, and the quit must
    // not ask either.
    press("Ctrl+S");
    press("Ctrl+Q");
    waitForEnd();
    EXPECT_EQ(readFile(pathOf("broken")), "{\"cells\": [");
    // Nor may a copy appear beside it.
    EXPECT_EQ(files().size(), 1);
}

TEST_F(Notebook, AFullDiskLosesNeitherTheOldFileNorTheTypedText)
{
    saveNotebook(pathOf("report"), "SELECT 1");
    start();
    connectTo("North");
    doubleClick("report");
    cellText();
    // Else the tabs meet the full disk too, and their alert comes between.
    ASSERT_TRUE(
        eventually([] { return readFile(applicationSupportFolder() + "/tabs.json").value_or("").contains("report"); }));
    {
        // The disk stays full until the end of this block. Saving is tried in three ways
        // meanwhile: by itself after typing, by command and on closing. Each must report its
        // failure and keep the tab.
        const FullDisk fullDisk(50);
        type("0");
        EXPECT_TRUE(toasts("Save Failed"));
        press("Ctrl+S");
        answer("OK");
        press("Ctrl+W");
        answer("Cancel");
    }
    EXPECT_EQ(sourceIn(pathOf("report")), "SELECT 1");

    // With room again, closing saves the typed text without a question.
    press("Ctrl+W");
    ASSERT_TRUE(eventually([this] { return tabTitles().size() == 1; }));
    EXPECT_EQ(sourceIn(pathOf("report")), "SELECT 10");
}

TEST_F(Notebook, OpeningItElsewhereAsksAboutWhatItsFileDidNotTake)
{
    saveNotebook(pathOf("report"), "SELECT 1");
    start();
    connectTo("North");
    doubleClick("report");
    cellText();
    // The file changes under the open tab, so the text typed next must not replace it and goes to
    // a new "Untitled" notebook.
    saveNotebook(pathOf("report"), "SELECT 'by a colleague'");
    type("0");
    const auto tellsWhereItIsKept = [this] {
        return std::ranges::any_of(window->findChildren<ToastView *>(), [](const ToastView *toast) {
            return toast->accessibleName().startsWith("Saved as “Untitled ");
        });
    };
    ASSERT_TRUE(eventually(tellsWhereItIsKept));
    savePictures(window, "notebook-kept-elsewhere");

    connectTo("South");
    // Opening it in South would take the tab away from North, but its file lacks the typed text.
    // Cancel therefore leaves the tab where it was.
    click("report");
    EXPECT_TRUE(shows("Save Failed"));
    answer("Cancel");
    EXPECT_THAT(tabTitles(), ElementsAre("Untitled"));
    connectTo("North");
    EXPECT_EQ(cellText(), "SELECT 10");
    press("Ctrl+W");
    answer("Don’t Save");
    EXPECT_EQ(sourceIn(pathOf("report")), "SELECT 'by a colleague'");
}

TEST_F(Notebook, WhatHasLostItsFileIsRescuedInTheNotebooksFolder)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    const QString elsewhere = TestRun::makeFolder();
    press("Ctrl+S");
    chooseFile(elsewhere + "/away");
    EXPECT_TRUE(shows("Notebook saved outside the Brindle folder"));
    answer("OK");
    // Once saved elsewhere, the notebook leaves no copy in the folder.
    EXPECT_TRUE(files().isEmpty());
    press("Ctrl+W");
    ASSERT_TRUE(eventually([this] { return tabTitles().size() == 1; }));
    press("Ctrl+O");
    chooseFile(elsewhere + "/away.bnnotebook");
    EXPECT_EQ(cellText(), "SELECT * FROM fruit ");

    ASSERT_TRUE(QDir(elsewhere).removeRecursively()); // permissions would not stop root
    cellText();
    // The change can no longer be written to its file, because the folder of that file is gone.
    type("AS f");
    ASSERT_TRUE(eventually([this] {
        return std::ranges::any_of(window->findChildren<ToastView *>(), [](const ToastView *toast) {
            return toast->accessibleDescription().startsWith("“away.bnnotebook” was renamed, moved or deleted.");
        });
    }));
    app->shutDown();
    waitForEnd();
    ASSERT_EQ(files().size(), 1);
    // The rescued file gets a name the app chooses, so the test takes the only one there is.
    EXPECT_EQ(sourceIn(folder.filePath(files().first())), "SELECT * FROM fruit AS f");
}

TEST_F(Notebook, IsExportedAsItStandsInTheEditor)
{
    start();
    connectTo("North");
    beginNotebook("fruit");
    press("Ctrl+Return");
    grid();
    press("Ctrl+Shift+X");
    auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    EXPECT_THAT(titles(menu), ElementsAre("Export as PDF…", "Export as HTML…", "Export as Jupyter Notebook…"));
    choose(menu, "Export as HTML…");
    const QString target = TestRun::makeFolder() + "/page";
    chooseFile(target);
    ASSERT_TRUE(toasts("Exported"));
    // The space at the end is still there, so the text comes from the cell as typed. The panel was
    // given "page", and ".html" was added.
    EXPECT_TRUE(readFile(target + ".html")->contains("<code>SELECT * FROM fruit </code>"));
    // The app runs inside the test's process, so this list names the libraries it has loaded. HTML
    // has to be written without the web engine.
    EXPECT_FALSE(readFile("/proc/self/maps")->contains("WebEngine"));
}
