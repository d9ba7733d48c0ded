#include "SampleNotebook.h"
#include "grid/DataGridViewController.h"
#include "inspectors/json/JSONInspectorBody.h"
#include "notebooks/CellRunner.h"
#include "notebooks/NotebookViewController.h"
#include "notebooks/cells/CellColumn.h"
#include "notebooks/cells/NotebookQueryCellView.h"
#include "platform/waiting/Cause.h"
#include "support/KeyRing.h"
#include "support/MongoServer.h"
#include "support/SQLTestDatabase.h"
#include "support/ShownGrid.h"
#include "support/Widgets.h"
#include "ui/Commands.h"
#include "ui/FocusOrder.h"
#include "ui/chart/NotebookChartView.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ToastView.h"

#include <QAbstractButton>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QMenu>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTableView>

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr auto prices = "CREATE TABLE price (name text, amount numeric(5, 2));"
                        "INSERT INTO price VALUES ('fig', 19.90), ('lime', 5)";

class NotebookEditor : public testing::Test {
protected:
    NotebookEditor() { QApplication::setDoubleClickInterval(0); } // no hand is as quick as these tests

    void connectTo(const TestDatabase &database)
    {
        KeyRing::use();
        wait(ConnectionSecrets::store(database.connection, { database.password }));
        wait(connections.connect(database.connection));
    }

    void open(std::optional<NotebookDocument> document = {})
    {
        const QUuid id = connections.activeConnection() ? connections.activeConnection()->id : QUuid();
        notebook = std::make_unique<NotebookViewController>(document, NotebookSession { connections, id });
        showAndActivate(notebook.get(), 1000, 800);
        notebook->setFocus();
    }

    void openWith(const QStringList &queries)
    {
        NotebookDocument document;
        for (const QString &query : queries)
            document.cells.append(cellOf(CellType::sql, query));
        open(document);
    }

    const NotebookCell &cell(int index) const { return notebook->document().cells.at(index); }
    CellColumn &column() const { return *notebook->findChild<CellColumn *>(); }
    NotebookCellView *view(int index) const { return column().viewOf(cell(index).id); }
    std::string shown(int index, const char *name) const
    {
        const auto *label = view(index)->findChild<QLabel *>(name);
        return label->isVisible() ? label->text().toStdString() : "";
    }
    QStringList sources() const
    {
        QStringList texts;
        for (const NotebookCell &each : notebook->document().cells)
            texts.append(each.source);
        return texts;
    }

    void press(const QString &keys) const { QTest::keySequence(notebook->focusWidget(), QKeySequence(keys)); }
    void type(const QString &text) const { QTest::keyClicks(notebook->focusWidget(), text); }
    void waitUntilIdle() const
    {
        ASSERT_TRUE(eventually([this] { return !findButton(notebook.get(), "Stop"); }));
    }
    /// In the first cell.
    void run(const QString &text) const
    {
        view(0)->takeKeyboard();
        view(0)->editorTextView()->setPlainText(text);
        press("Ctrl+Return");
        waitUntilIdle();
    }
    /// One at once after the other, as with Shift+Return.
    void runCells(std::initializer_list<int> indices) const
    {
        for (const int index : indices)
            emit static_cast<NotebookQueryCellView *>(view(index))->runRequested();
    }
    void expectNotRun(std::initializer_list<int> indices) const
    {
        for (const int index : indices) {
            EXPECT_TRUE(eventually([&] { return shown(index, "cellError").starts_with("Nothing was run"); })) << index;
            EXPECT_FALSE(cell(index).result) << index;
        }
    }
    static void noticeFailure() { QTest::qWait(CellRunner::timeToNotice.count()); }
    void answer(const QString &button) const
    {
        const QPointer<QDialog> sheet = waitForSheet();
        clickButton(sheet, button);
        ASSERT_TRUE(eventually([&sheet] { return !sheet; }));
    }

    ConnectionManager connections;
    std::unique_ptr<NotebookViewController> notebook;
};

}

TEST_F(NotebookEditor, InsertsMovesAndDeletesCellsByKeysAndMenus)
{
    open();
    type("a");
    press("Ctrl+Shift+M");
    type("*b*");
    press("Ctrl+Shift+N");
    type("c");
    press("Ctrl+Shift+Down");
    press("Ctrl+Shift+Up");
    EXPECT_THAT(sources(), ElementsAre("SELECT * FROM a", "SELECT * FROM c", "## Notes\n\n*b*"));
    EXPECT_THAT(shown(2, "markdownPreview"), HasSubstr("## Notes<br><br><i>b</i>"));

    press("Ctrl+Shift+Backspace");
    answer("Cancel");
    EXPECT_EQ(sources().size(), 3);
    press("Ctrl+Shift+Backspace");
    answer("Delete");
    ASSERT_TRUE(eventually([this] { return sources().size() == 2; }));
    EXPECT_EQ(notebook->focusWidget(), view(1)->editorTextView());

    // A blank cell goes unasked, and the last one stays.
    for (int round = 0; round < 2; ++round) {
        qobject_cast<QPlainTextEdit *>(notebook->focusWidget())->setPlainText(" \n");
        press("Ctrl+Shift+Backspace");
        EXPECT_EQ(sources().size(), 1);
    }
    clickButton(notebook.get(), "+  Add cell");
    chooseMenuItem(qobject_cast<QMenu *>(QApplication::activePopupWidget()), "Markdown Cell");
    EXPECT_THAT(sources(), ElementsAre(" \n", "## Notes\n\n"));
}

TEST_F(NotebookEditor, RunsTheCellThatHasTheKeyboardAndKeepsItsResultWhereverItGoes)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    wait(database.engine->execute("BEGIN; LOCK price"));
    openWith({ "SELECT 'not this one'", "SELECT amount FROM price" });
    view(1)->editorTextView()->undo(); // nothing has been edited

    QTest::mouseClick(view(1)->editorTextView()->viewport(), Qt::LeftButton);
    press("Ctrl+Return");
    press("Shift+Return"); // it runs already
    press("Ctrl+Shift+Up");
    press("Ctrl+Shift+M");
    ASSERT_TRUE(findButton(view(3), "Stop"));
    view(3)->editorTextView()->appendPlainText("LIMIT 0");
    wait(database.engine->execute("COMMIT"));
    waitUntilIdle();

    EXPECT_FALSE(cell(0).result);
    EXPECT_THAT(ShownGrid(view(3)).column(0), ElementsAre("19.90", "5.00"));
    EXPECT_TRUE(cell(3).isStale());
    EXPECT_THAT(shown(3, "cellStatus"), StartsWith("#1 · “SELECT amount FROM price” · 2 rows · "));
    view(3)->editorTextView()->undo();
    EXPECT_FALSE(cell(3).isStale());
    view(3)->editorTextView()->redo();
    EXPECT_TRUE(findButton(view(3), "Done"));

    view(3)->takeKeyboard();
    ASSERT_TRUE(dispatchCommand(Command::copyCSV));
    EXPECT_TRUE(eventually([] { return QApplication::clipboard()->text().contains("19.90"); }));

    open(notebook->document());
    EXPECT_THAT(shown(3, "cellStatus"), StartsWith("of an earlier text · 2 rows · "));
}

TEST_F(NotebookEditor, RunsOnceWhenTheKeyIsHeldOrTheButtonDoubleClicked)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    open();
    run("INSERT INTO price VALUES ('plum', 1)");
    QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, Qt::ControlModifier, "\r", true);
    QApplication::sendEvent(notebook->focusWidget(), &held);
    QCoreApplication::processEvents();
    waitUntilIdle();

    QAbstractButton *button = findButton(view(0), "Done");
    QTest::mouseDClick(button, Qt::LeftButton);
    QTest::mouseRelease(button, Qt::LeftButton);
    QCoreApplication::processEvents();
    waitUntilIdle();
    EXPECT_EQ(database.query("SELECT count(*) FROM price WHERE name = 'plum'"), "1");
}

TEST_F(NotebookEditor, AClickThatComesTooLateForStopStartsNothing)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    open();
    QApplication::setDoubleClickInterval(10'000);
    run("SELECT pg_sleep(0.6)");
    view(0)->editorTextView()->setPlainText("DROP VIEW IF EXISTS v; INSERT INTO price VALUES ('plum', 1)");
    QTest::mouseClick(findButton(view(0), "Done"), Qt::LeftButton);
    QCoreApplication::processEvents();
    EXPECT_FALSE(frontSheet());
    QApplication::setDoubleClickInterval(0);
}

TEST_F(NotebookEditor, KeepsAFailureAsAnErrorAndDrawsTheChartAgainAtTheNextSuccess)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    open();
    run("SELECT * FROM price");
    clickButton(view(0), "Configure chart");
    QTest::keyClick(QApplication::activePopupWidget()->findChild<SegmentedPicker *>(), Qt::Key_Right);
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Return);
    EXPECT_EQ(cell(0).chart, (ChartConfig { ChartType::line, "name", "amount" }));
    savePictures(notebook.get(), "notebook-chart");

    run("SELECT * FROM nothing");
    open(notebook->document());
    EXPECT_THAT(shown(0, "cellError"), HasSubstr("\"nothing\" does not exist"));
    EXPECT_FALSE(view(0)->findChild<NotebookChartView *>());
    EXPECT_FALSE(findButton(view(0), "Configure chart")->isEnabled());

    run("SELECT * FROM price WHERE amount > 10");
    EXPECT_EQ(shown(0, "cellError"), "");
    EXPECT_EQ(view(0)->findChild<NotebookChartView *>()->points(), (QList<ChartPoint> { { "fig", 19.9 } }));
    clickButton(view(0), "Configure chart");
    clickButton(QApplication::activePopupWidget(), "Remove Chart");
    EXPECT_FALSE(cell(0).chart || view(0)->findChild<NotebookChartView *>());

    run("SELECT *, 1 AS name, 2 AS amount FROM price");
    clickButton(view(0), "Configure chart");
    for (const QComboBox *axis : QApplication::activePopupWidget()->findChildren<QComboBox *>())
        EXPECT_EQ(axis->findText("amount"), axis->count() - 1) << "a chart finds only the first column of a name";
}

TEST_F(NotebookEditor, SaysWhatTheServerDidAndAsksBeforeItDestroys)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    open();
    run("UPDATE price SET amount = 1");
    EXPECT_THAT(shown(0, "cellStatus"), StartsWith("#1 · 2 rows changed · "));

    run("BEGIN; UPDATE price SET amount = 2; SELECT 1 / 0");
    run("COMMIT");
    EXPECT_THAT(shown(0, "cellError"), HasSubstr("rolled"));

    run("DELETE FROM price");
    answer("Cancel");
    EXPECT_EQ(database.query("SELECT sum(amount) FROM price"), "2.00");
    press("Ctrl+Return");
    answer("Run");
    EXPECT_TRUE(eventually([&] { return database.query("SELECT count(*) FROM price") == "0"; }));
}

TEST_F(NotebookEditor, CellsStartedUnderAQuestionWaitForItsAnswer)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    openWith({ "DELETE FROM price", "INSERT INTO price VALUES ('new', 1)", "SELECT name FROM price" });
    const auto runAll = [&] {
        noticeFailure();
        runCells({ 0, 1, 2 });
        EXPECT_TRUE(eventually([this] { return shown(2, "cellStatus").starts_with("Waiting for your answer"); }));
    };
    runAll();
    answer("Cancel");
    expectNotRun({ 0, 1, 2 });
    EXPECT_EQ(database.query("SELECT count(*) FROM price"), "2");

    runAll();
    runCells({ 0 }); // which asks anew
    expectNotRun({ 1, 2 });
    answer("Cancel");

    runAll();
    view(1)->editorTextView()->appendPlainText("-- not yet");
    answer("Run");
    expectNotRun({ 1, 2 });
    EXPECT_TRUE(eventually([this] { return cell(0).result.has_value(); }));
    EXPECT_EQ(database.query("SELECT count(*) FROM price"), "0");

    runAll();
    answer("Run");
    ASSERT_TRUE(eventually([this] { return cell(2).result.has_value(); }));
    EXPECT_THAT(ShownGrid(view(2)).column(0), ElementsAre("new"));
}

TEST_F(NotebookEditor, NothingRunsOnAfterACellThatFailedOrWasStopped)
{
    for (const DatabaseType type : { DatabaseType::postgresql, DatabaseType::mysql, DatabaseType::sqlite }) {
        SCOPED_TRACE(displayName(type).toStdString());
        const SQLTestDatabase database(type, prices);
        connectTo(database);
        openWith({ "INSERT INTO archive SELECT * FROM price", "UPDATE price SET amount = 0", "SELECT 1" });
        runCells({ 0, 1, 2 });
        EXPECT_TRUE(eventually([this] { return cell(0).result.has_value(); }));
        expectNotRun({ 1, 2 });
        EXPECT_EQ(database.query("SELECT count(*) FROM price WHERE amount = 0"), "0");
        noticeFailure();
        runCells({ 2 });
        EXPECT_TRUE(eventually([this] { return cell(2).result.has_value(); }));
    }

    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    openWith({ "SELECT 1 / length(pg_sleep(1)::text)", "DELETE FROM price" });
    runCells({ 0, 1 });
    ASSERT_TRUE(waitForSheet());
    EXPECT_TRUE(eventually([] { return !frontSheet(); })) << "asks whether to delete what was not copied";
    expectNotRun({ 1 });

    openWith({ "SELECT pg_sleep(60)", "UPDATE price SET amount = 0" });
    runCells({ 0, 1 });
    clickButton(view(0), "Stop");
    expectNotRun({ 1 });

    // One that waits takes along only what was started after it.
    openWith({ "INSERT INTO price SELECT 'first', 1 FROM pg_sleep(1)", "SELECT 1", "SELECT 2", "TABLE price" });
    runCells({ 0, 1, 2 });
    clickButton(view(1), "Stop");
    runCells({ 3 });
    expectNotRun({ 2 });
    EXPECT_TRUE(eventually([this] { return cell(3).result.has_value(); }));
    EXPECT_THAT(ShownGrid(view(3)).column(0), ElementsAre("fig", "lime", "first"));
}

TEST_F(NotebookEditor, AQuickHandRunsNothingOnAfterAFailureThatItCannotHaveSeen)
{
    const SQLTestDatabase database(DatabaseType::sqlite, prices);
    connectTo(database);
    openWith({ "INSERT INTO archive SELECT * FROM price", "DELETE FROM price WHERE 1", "SELECT 1" });
    for (const int cell : { 0, 1, 2 }) {
        runCells({ cell });
        ASSERT_TRUE(eventually([&] { return !shown(cell, "cellError").empty(); }));
    }
    expectNotRun({ 1, 2 });
    EXPECT_EQ(database.query("SELECT count(*) FROM price"), "2");
    runCells({ 2 }); // again
    EXPECT_TRUE(eventually([this] { return cell(2).result.has_value(); }));
    runCells({ 0 });
    waitUntilIdle();
    noticeFailure();
    runCells({ 2 });
    waitUntilIdle();
    EXPECT_EQ(shown(2, "cellError"), "");
}

TEST_F(NotebookEditor, RunsSeveralStatementsOfOneCellOnEveryEngine)
{
    for (const DatabaseType type : { DatabaseType::postgresql, DatabaseType::mysql, DatabaseType::sqlite }) {
        const SQLTestDatabase database(type, prices);
        connectTo(database);
        open();
        run("INSERT INTO price VALUES ('a;b', 1), ('c', 2); SELECT name FROM price;");
        EXPECT_THAT(shown(0, "cellStatus"), StartsWith("#1 · 4 rows, 2 changed · ")) << displayName(type).toStdString();
    }
}

TEST_F(NotebookEditor, KeepsWhatItHadWhenARunIsStoppedOrHasNoConnection)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    connectTo(database);
    open();
    run("SELECT 7");

    view(0)->editorTextView()->setPlainText("SELECT pg_sleep(600)");
    clickButton(view(0), "Done");
    clickButton(view(0), "Stop");
    waitUntilIdle();
    EXPECT_THAT(shown(0, "cellStatus"), StartsWith("#1 · “SELECT 7” · 1 row · "));
    view(0)->editorTextView()->setPlainText("SELECT 7");
    EXPECT_THAT(shown(0, "cellStatus"), StartsWith("#1 · 1 row · "));
    view(0)->editorTextView()->setPlainText("SELECT 9");
    EXPECT_THAT(shown(0, "cellStatus"), StartsWith("#1 · “SELECT 7” · 1 row · "));
    EXPECT_FALSE(findButton(view(0), "Done")) << "that was the earlier run";

    const std::tuple<DatabaseType, QString, QString> scripts[] {
        { DatabaseType::postgresql, "SET work_mem = '1MB'; SELECT pg_sleep(600)",
          "SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()" },
        { DatabaseType::mysql, "SET @a = 1; SELECT sleep(600)",
          "SELECT count(*) FROM information_schema.processlist WHERE state = 'User sleep' AND db = database()" },
    };
    for (const auto &[type, text, sleepers] : scripts) {
        const SQLTestDatabase script(type, prices);
        connectTo(script);
        open();
        run("SELECT 7");
        const auto kept = cell(0).result;
        view(0)->editorTextView()->setPlainText(text);
        runCells({ 0 });
        EXPECT_TRUE(eventually([&] { return script.query(sleepers) == "1"; }));
        clickButton(view(0), "Stop");
        waitUntilIdle();
        EXPECT_EQ(cell(0).result, kept);
        EXPECT_THAT(shown(0, "cellError"), testing::AnyOf(HasSubstr("undone"), HasSubstr("carried out")));
    }

    // What was written for one server must not reach the next.
    const auto last = cell(0).result;
    connectTo(SQLTestDatabase(DatabaseType::sqlite));
    run("SELECT 8");
    EXPECT_EQ(shown(0, "cellError"), "No active database connection.");
    EXPECT_EQ(cell(0).result, last);
    EXPECT_TRUE(ShownGrid(view(0)).table()->isVisible());
}

TEST_F(NotebookEditor, ADeletedCellChangesNothingMore)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    openWith({ "INSERT INTO price SELECT 'runs', 1 FROM pg_sleep(60)", "INSERT INTO price VALUES ('waits', 1)",
               "TABLE price" });
    press("Shift+Return");
    press("Shift+Return");
    for (const int index : { 1, 0 }) {
        view(index)->takeKeyboard();
        press("Ctrl+Shift+Backspace");
        answer("Delete");
        ASSERT_TRUE(eventually([&] { return sources().size() == index + 1; }));
    }
    run("SELECT name FROM price"); // waits for what ran before it
    EXPECT_THAT(ShownGrid(view(0)).column(0), ElementsAre("fig", "lime"));
}

TEST_F(NotebookEditor, TheQuestionWhetherToDeleteACellSaysWhetherItsQueryStillRuns)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    openWith({ "INSERT INTO price SELECT 'late', 1 FROM pg_sleep(1)", "TABLE price" });
    press("Ctrl+Return");
    press("Ctrl+Shift+Backspace");
    const auto asks = [](const char *text) {
        const QDialog *sheet = frontSheet();
        return sheet && sheet->accessibleDescription().startsWith(text);
    };
    EXPECT_TRUE(eventually([&] { return asks("This stops its query"); }));
    EXPECT_TRUE(eventually([&] { return asks("This will permanently"); }));
    EXPECT_EQ(cell(0).result->changedRowCount, 1);
    answer("Delete");
    EXPECT_TRUE(eventually([this] { return sources() == QStringList("TABLE price"); }));
}

TEST_F(NotebookEditor, CompletesNamesAndInspectsValuesAsTheQueryEditorDoes)
{
    const SQLTestDatabase database(DatabaseType::postgresql, prices);
    connectTo(database);
    open();
    type("pric");
    press("Tab");
    EXPECT_EQ(cell(0).source.trimmed(), "SELECT * FROM price");

    run(R"(SELECT '{"a": 1}'::jsonb)");
    ShownGrid(view(0)).click(0, 0);
    QTest::keyClick(ShownGrid(view(0)).table(), Qt::Key_Return);
    ASSERT_TRUE(eventually([] { return QApplication::activePopupWidget(); }));
    EXPECT_TRUE(QApplication::activePopupWidget()->findChild<JSONInspectorBody *>());
}

TEST_F(NotebookEditor, RunsMongoCellsInTheChosenDatabase)
{
    MongoServer server;
    server.insertOrders("orders", 3);
    server.insert("orders", R"([{"_id": 9}])", "archive");
    connectTo(server.database());
    open();
    type("orders.find()");
    press("Ctrl+Return");
    waitUntilIdle();
    EXPECT_THAT(ShownGrid(view(0)).column(0), ElementsAre("1", "2", "3"));

    server.insertOrders("many", 150);
    run("db.many.find()");
    EXPECT_THAT(shown(0, "cellStatus"), HasSubstr(" · first 100 rows · "));
    view(0)->findChild<DataGridViewController *>()->copyResults(ExportFormat::json);
    EXPECT_TRUE(eventually([this] {
        const auto *toast = notebook->findChild<ToastView *>();
        return toast && toast->accessibleName() == "Copied the first 100 rows as JSON";
    }));

    auto *databases = notebook->findChild<QComboBox *>();
    ASSERT_TRUE(eventually([databases] { return databases->findText("archive") >= 0; }));
    QTest::keyClick(databases, Qt::Key_A);
    EXPECT_THAT(shown(0, "cellStatus"), EndsWith(" / shop"));
    run("db.orders.find()");
    EXPECT_THAT(ShownGrid(view(0)).column(0), ElementsAre("9"));
    EXPECT_THAT(shown(0, "cellStatus"), EndsWith(" / archive"));
    EXPECT_EQ(notebook->document().database(), "archive");

    run("db.orders.find(");
    EXPECT_THAT(shown(0, "cellError"), HasSubstr("Syntax error"));
    EXPECT_FALSE(cell(0).result->error);

    run("db.runCommand({drop: 'orders'})");
    answer("Cancel");
    EXPECT_THAT(server.commands("drop"), testing::IsEmpty());

    open(NotebookDocument { .cells = { cellOf(CellType::mongoShell, "") } });
    run("db.orders.find()");
    EXPECT_EQ(shown(0, "cellError"), "No database selected. Pick one from the notebook toolbar.");

    openWith({ "SELECT 1" });
    press("Ctrl+Return");
    EXPECT_EQ(shown(0, "cellError"), "MongoDB runs no SQL. Use a Mongo Shell cell.");
}

TEST_F(NotebookEditor, TheOpenListOfDatabasesGrowsWhenTheServerAnswers)
{
    MongoServer server;
    server.insertOrders("orders", 1);
    server.createDatabase("archive");
    connectTo(server.database());
    server.holdBack("listDatabases");
    open(NotebookDocument { .cells = { cellOf(CellType::mongoShell, "") } });
    auto *databases = notebook->findChild<QComboBox *>();
    databases->showPopup();
    server.release();
    ASSERT_TRUE(eventually([databases] { return databases->count() == 2; }));
    const QAbstractItemView *list = databases->view();
    EXPECT_LT(list->visualRect(list->model()->index(1, 0)).bottom(), list->viewport()->height());
    databases->hidePopup();
}

TEST_F(NotebookEditor, LeavingTheConnectionAsksWhileAMongoCellRuns)
{
    MongoServer server;
    connectTo(server.database());
    open();
    server.holdBack("aggregate");
    view(0)->editorTextView()->setPlainText("db.orders.aggregate([{$merge: 'copy'}])");
    press("Ctrl+Return");
    ASSERT_TRUE(eventually([&server] { return server.heldCount() == 1; }));
    EXPECT_TRUE(connections.unfinishedWork());
    server.release();
    waitUntilIdle();
    EXPECT_FALSE(connections.unfinishedWork());
}

TEST_F(NotebookEditor, TheWheelStaysWithThePageOnWhichItBegan)
{
    NotebookDocument document;
    for (int index = 0; index < 5; ++index)
        document.cells.append(cellOf(CellType::sql, "", tableOf(100, 2)));
    open(document);
    QTableView *table = ShownGrid(view(0)).table();
    const QScrollBar *page = column().verticalScrollBar();
    const QPoint place(5, 5);
    const auto turnOverTable = [&](QPoint distance) {
        turnWheel(table->viewport(),
                  table->viewport()->mapFromGlobal(column().viewport()->mapToGlobal(place + distance)), -1);
    };
    turnWheel(column().viewport(), place, -1);
    const int before = page->value();
    EXPECT_GT(before, 0);
    turnOverTable({});
    EXPECT_GT(page->value(), before);
    EXPECT_EQ(table->verticalScrollBar()->value(), 0);

    turnOverTable({ 50, 50 }); // the pointer has been moved there
    EXPECT_GT(table->verticalScrollBar()->value(), 0);
}

TEST_F(NotebookEditor, TabVisitsTheCellsInTheOrderShown)
{
    openWith({ "1", "2", "3" });
    press("Ctrl+Shift+N"); // behind the first
    view(0)->takeKeyboard();
    QStringList visited;
    for (int step = 0; step < 40 && visited.size() < 4; ++step) {
        if (const QString name = notebook->focusWidget()->accessibleName(); name.startsWith("Cell "))
            visited.append(name);
        moveFocusInLayoutOrder(notebook.get(), true);
    }
    EXPECT_THAT(visited, ElementsAre("Cell 1", "Cell 2", "Cell 3", "Cell 4"));
}

TEST_F(NotebookEditor, TheKeyboardLeavesAnyCellWithCtrlTabAndShiftTab)
{
    open(NotebookDocument { .cells = { cellOf(CellType::markdown, "prose"), cellOf(CellType::sql, "SELECT 1") } });
    for (const int cell : { 0, 1 }) {
        for (const char *keys : { "Ctrl+Tab", "Shift+Backtab" }) {
            view(cell)->takeKeyboard();
            press(keys);
            EXPECT_FALSE(view(cell)->editorTextView()->hasFocus()) << cell << keys;
        }
    }
}

TEST_F(NotebookEditor, GrowsWithItsTextAndKeepsTheCaretInSight)
{
    openWith({ "1", "2", "3", "4", "5" });
    view(4)->takeKeyboard();
    const QPlainTextEdit *editor = view(4)->editorTextView();
    const auto isCaretInSight = [&] {
        return column().rect().contains(editor->viewport()->mapTo(&column(), editor->cursorRect().bottomLeft()));
    };
    for (int line = 1; line <= 40; ++line) {
        press("Return");
        QCoreApplication::processEvents();
        ASSERT_TRUE(eventually(isCaretInSight)) << line;
        if (line <= 15)
            ASSERT_EQ(editor->verticalScrollBar()->value(), 0) << line;
    }
    EXPECT_EQ(editor->parentWidget()->height(), 500);
}

TEST_F(NotebookEditor, AResultSaysWhichDatabaseItIsFromAfterUse)
{
    const SQLTestDatabase database(DatabaseType::mysql), other(DatabaseType::mysql);
    connectTo(database);
    openWith({ "" });
    const auto from = [this](const QString &query) {
        run(query);
        return *cell(0).result->connection;
    };
    const QString start = database.connection.name + " / ";
    EXPECT_EQ(from("SELECT 1"), start + database.connection.database);
    EXPECT_EQ(from("USE " + other.connection.database), start + other.connection.database);
    EXPECT_EQ(from("SELECT 2"), start + other.connection.database);

    Connection edited = database.connection;
    edited.name = "Live";
    edited.port = 1;
    connections.saveConnection(edited);
    EXPECT_EQ(from("SELECT 3"), "Live (before it was changed) / " + other.connection.database);
}

TEST_F(NotebookEditor, AnExportThatWasBegunOutlivesTheNextRun)
{
    const SQLTestDatabase database(DatabaseType::sqlite);
    connectTo(database);
    openWith({ "SELECT 1 AS a" });
    run("SELECT 1 AS a");
    notebook->findChild<DataGridViewController *>()->showExportPanel();
    const QPointer<QDialog> panel = waitForSheet();
    view(0)->editorTextView()->setPlainText("CREATE TABLE t (a)");
    runCells({ 0 });
    ASSERT_TRUE(eventually([this] { return cell(0).result->columns.isEmpty(); }));
    EXPECT_TRUE(panel);
}

TEST_F(NotebookEditor, ShiftReturnKeepsWhatItRanInSightUntilTheUserGoesOn)
{
    const SQLTestDatabase database(DatabaseType::sqlite, prices);
    connectTo(database);
    openWith({ "SELECT * FROM price" });
    notebook->resize(1000, 300);
    view(0)->takeKeyboard();
    press("Shift+Return");
    waitUntilIdle();
    ASSERT_TRUE(cell(0).result);
    EXPECT_EQ(cell(0).result->connection, connections.activeConnection()->name);
    const auto isFirstRowInSight = [this] {
        const QTableView *table = ShownGrid(view(0)).table();
        const QRect row(0, 0, 1, table->rowHeight(0));
        return view(0)->mapTo(&column(), QPoint()).y() >= 0 && table->viewport()->visibleRegion().contains(row);
    };
    QTest::qWait(50);
    EXPECT_TRUE(eventually(isFirstRowInSight));

    type("1");
    const QWidget *next = view(1)->editorTextView();
    EXPECT_TRUE(next->hasFocus());
    EXPECT_TRUE(eventually([&] { return !next->visibleRegion().isEmpty(); }));
    Cause::noteInput();
    const int top = view(1)->mapTo(&column(), QPoint()).y();
    runCells({ 0 });
    Cause::noteInput();
    waitUntilIdle();
    EXPECT_EQ(view(1)->mapTo(&column(), QPoint()).y(), top) << "the user works there by now";
}

TEST_F(NotebookEditor, ShiftReturnShowsWhatItRunsNextWhereThereIsRoom)
{
    const SQLTestDatabase database(DatabaseType::sqlite, prices);
    connectTo(database);
    openWith({ "SELECT 1", "SELECT 2", "SELECT 3", "SELECT 4" });
    notebook->resize(1000, 600);
    view(0)->takeKeyboard();
    for (const int next : { 1, 2, 3 }) {
        press("Shift+Return");
        waitUntilIdle();
        QTest::qWait(50);
        for (const int index : { next - 1, next })
            EXPECT_FALSE(view(index)->editorTextView()->visibleRegion().isEmpty()) << index;
    }
}

TEST_F(NotebookEditor, MakesViewsOnlyForCellsThatComeIntoSight)
{
    NotebookDocument document;
    for (int index = 0; index < 60; ++index)
        document.cells.append(cellOf(index % 2 ? CellType::markdown : CellType::sql, QString("word ").repeated(100)));
    open(document);
    EXPECT_LT(column().views().size(), 8);

    QScrollBar *bar = column().verticalScrollBar();
    bar->setValue(bar->maximum() / 2);
    // Each guess is too low, since the text wraps; yet what is in sight moves just as far as the user scrolls.
    for (int step = 0; step < 10; ++step) {
        const auto views = column().views();
        const auto inSight
            = std::ranges::find_if(views, [](const QWidget *each) { return !each->visibleRegion().isEmpty(); });
        ASSERT_NE(inSight, views.end());
        const int before = (*inSight)->mapTo(&column(), QPoint()).y();
        bar->setValue(bar->value() - 150);
        QCoreApplication::processEvents();
        EXPECT_EQ((*inSight)->mapTo(&column(), QPoint()).y(), before + 150);
    }
    EXPECT_LT(column().views().size(), 30);
}

TEST_F(NotebookEditor, WrapsLinesWithoutPushingTheTextSideways)
{
    NotebookDocument document;
    for (const CellType type : { CellType::sql, CellType::sql, CellType::markdown })
        document.cells.append(cellOf(type,
                                     "SELECT * FROM (select rating, count(*) as films, avg(length) as minutes from "
                                     "film group by 1 order by 1) x"));
    // At some widths the blank at which a line wraps lies beyond the edge.
    for (int width = 500; width > 380; width -= 6) {
        notebook = std::make_unique<NotebookViewController>(document, NotebookSession { connections, QUuid() });
        showAndActivate(notebook.get(), width, 800);
        notebook->setFocus();
        QCoreApplication::processEvents();
        for (int index = 0; index < 3; ++index)
            EXPECT_EQ(view(index)->editorTextView()->horizontalScrollBar()->value(), 0) << width << ' ' << index;
    }
}
