/*
 * Drives an SQL tab through its editor, commands and sheets, and checks what the tab shows, what
 * the history records and what the database then holds. open() stores the password, connects and
 * activates the connection, which brings a tab to the front; start() then enters a text and
 * dispatches a command, and finish() waits until the tab no longer executes. A test that expects a
 * sheet answers it between those two, while run() joins them. Row counts are read back through the
 * test database itself and not through the tab, so what the screen claims is checked against what
 * was really changed.
 */
#include "editor/QueryEditorViewController.h"
#include "grid/DataGridViewController.h"
#include "inspectors/map/MapView.h"
#include "inspectors/plan/QueryPlanViewController.h"
#include "model/UserSettings.h"
#include "model/store/HistoryStore.h"
#include "platform/waiting/Cause.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tablemode/browser/TableBrowserView.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Commands.h"
#include "ui/feedback/ErrorBannerView.h"
#include "ui/feedback/ToastView.h"

#include <QApplication>
#include <QDialog>
#include <QHeaderView>
#include <QPlainTextEdit>
#include <QTableView>

using testing::Contains;
using testing::HasSubstr;

namespace {

// The ids 1, 2 and 3 are the base of the arithmetic in the tests below, and the primary key makes
// a second insert of the same id fail.
constexpr auto threeRows = "CREATE TABLE t (id int PRIMARY KEY); INSERT INTO t VALUES (1), (2), (3)";

// Holds a whole stack of connections, tabs and their container, without a connection at first. A
// test calls open(), or activates an id itself when it needs no database.
class SQLTab : public testing::Test {
protected:
    SQLTab()
    {
        QApplication::setDoubleClickInterval(0); // no hand is as quick as these tests
        showAndActivate(&contents);
        // The tab is looked up when the responders are asked for and not now, so a command reaches
        // the tab that is in front at that time.
        setFallbackResponders(&contents, [this] { return QList<QObject *> { &tab() }; });
    }

    // The secret is stored first because connect() is given the connection without its password.
    // Activating comes last, when the session is there for the tab to use.
    void open(const SQLTestDatabase &database)
    {
        KeyRing::use();
        wait(ConnectionSecrets::store(database.connection, { database.password }));
        wait(connections.connect(database.connection));
        tabs.activateConnection(database.connection.id);
    }

    // Looks the tab up anew on each call, since a switch of connection may replace it. It needs an
    // SQL tab in front, as the result of the cast is used directly.
    SQLTabViewController &tab() const { return *qobject_cast<SQLTabViewController *>(contents.currentChild()); }

    // Comes back while the statement may still run or a sheet may still wait for an answer. A
    // failed ASSERT leaves this helper but not the test that called it.
    void start(const QString &sql, Command command = Command::executeQuery)
    {
        tab().editor().setText(sql);
        ASSERT_TRUE(dispatchCommand(command));
    }

    // A tab that does not execute satisfies this at once, so run() relies on the dispatched
    // command having marked the tab as executing before it returns.
    void finish() const
    {
        ASSERT_TRUE(eventually([this] { return !tab().isExecuting(); }));
    }

    void run(const QString &sql, Command command = Command::executeQuery)
    {
        start(sql, command);
        finish();
    }

    // Reads the first grid below the tab, so there has to be one. The optional is empty when the
    // last run left no rows to show, as after a failed script.
    const std::optional<QueryResult> &result() const
    {
        return tab().findChild<DataGridViewController *>()->queryResult();
    }

    // Joins the texts of the first visible banner, as in "Explain failed | Explain takes one
    // statement at a time.", and gives an empty string when none is visible, so that a test can
    // also claim that there is no error.
    QString banner() const
    {
        for (const auto *view : tab().findChildren<ErrorBannerView *>()) {
            if (view->isVisible())
                return visibleTexts(view).join(" | ");
        }
        return {};
    }

    // Both helpers take an element without looking whether there is one, so they may be called
    // only after a run that brought a toast or a history entry.
    QString newestToast() const { return tab().findChildren<ToastView *>().last()->accessibleName(); }
    static HistoryEntry newestEntry() { return wait(HistoryStore::shared().recent(1)).first(); }

    // The order of these members matters: contents refers to the other two and makes tabs that do
    // so as well, and as the last one declared it is destroyed first.
    ConnectionManager connections;
    TabsCoordinator tabs;
    TabContentContainer contents { tabs, [this](const TabModel &tab) {
                                      return new SQLTabViewController(tab, tabs, connections);
                                  } };
};

// Its tests run once for each engine that the macro names; those on plain SQLTab pick one engine
// because they need its locks, its warnings or just any database.
class SQLTabOnEachEngine : public SQLTab, public testing::WithParamInterface<DatabaseType> { };
INSTANTIATE_FOR_SQL_ENGINES(SQLTabOnEachEngine);

}

TEST_P(SQLTabOnEachEngine, ShowsAndRecordsWhatARunBrings)
{
    const SQLTestDatabase database(GetParam(), threeRows);
    open(database);

    // The blank before and the line break after the statement are there on purpose: the history
    // has to keep the text as it was typed, untrimmed.
    run(" SELECT * FROM t WHERE id = 2\n");
    EXPECT_EQ(result()->value(0, 0), DatabaseValue::integer(2));
    EXPECT_EQ(newestToast(), "Query executed — 1 row");
    // Maps the lower edge of the toast's card into the tab and compares it with the editor's
    // height. A card that lay wholly within that height would fail.
    EXPECT_GT(tab().findChild<ToastView *>()->mapTo(&tab(), QPoint(0, ToastView::cardSize.height())).y(),
              tab().editor().height());
    EXPECT_EQ(newestEntry().sql, " SELECT * FROM t WHERE id = 2\n");
    EXPECT_EQ(newestEntry().rowsAffected, 1);

    run("SELECT * FROM t", Command::explain);
    EXPECT_TRUE(tab().findChild<QueryPlanViewController *>()->isVisible());
    // The plan of the statement before must go when this one fails, or it would be taken for the
    // plan of the text that now stands in the editor.
    run("SELECT * FROM missing", Command::explain);
    EXPECT_THAT(banner().toStdString(), HasSubstr("Explain failed"));
    EXPECT_TRUE(eventually([&] { return !tab().findChild<QueryPlanViewController *>(); })) << "of another statement";

    // The second statement fails, so the rows of the first must not stay as the result and the
    // third must not take effect. The count of 3 further down proves the latter, and also that the
    // refused explain inserted nothing.
    run("SELECT 1; SELECT * FROM missing; INSERT INTO t VALUES (4)");
    EXPECT_THAT(banner().toStdString(), HasSubstr("missing"));
    EXPECT_FALSE(result());
    EXPECT_EQ(newestEntry().status, HistoryEntry::Status::error);

    run("SELECT 1; INSERT INTO t VALUES (4)", Command::explain);
    EXPECT_EQ(banner(), "Explain failed | Explain takes one statement at a time.");
    EXPECT_EQ(database.query("SELECT count(*) FROM t"), "3");

    // Stays in force to the end of the test. Two of the three rows are shown here, while the LIMIT
    // 3 that is written in the last query outranks the setting and brings all three.
    settings().setValue(UserSettings::queryRowLimit, 2);
    run("SELECT * FROM t;");
    EXPECT_THAT(visibleTexts(&tab()), Contains("first 2 rows"));
    EXPECT_EQ(newestEntry().sql, "SELECT * FROM t;");
    // The doubled quote belongs to the password: a mask that ended at the first quote would leave
    // "cret" behind, which is why the error message is searched for that piece. The plain string
    // 'kept' must stay. The script has to fail, since errorMessage is read without asking whether
    // it is set.
    run("ALTER ROLE missing PASSWORD 'se''cret'; CREATE USER nobody IDENTIFIED BY 'hidden'; SELECT 'kept'");
    EXPECT_EQ(newestEntry().sql,
              "ALTER ROLE missing PASSWORD <password>; CREATE USER nobody IDENTIFIED BY <password>; SELECT 'kept'");
    EXPECT_THAT(newestEntry().errorMessage->toStdString(), Not(HasSubstr("cret")));
    run("SELECT * FROM t LIMIT 3");
    EXPECT_THAT(visibleTexts(&tab()), Contains("3 rows"));
}

TEST_P(SQLTabOnEachEngine, TellsHowManyRowsARunChanged)
{
    const SQLTestDatabase database(GetParam(), threeRows);
    open(database);

    // Moves the ids to 11, 12 and 13. The scripts below build on each other's rows, so their order
    // cannot be changed without counting anew.
    run("UPDATE t SET id = id + 10");
    EXPECT_EQ(newestToast(), "Query executed — 3 rows changed");
    EXPECT_THAT(visibleTexts(&tab()), Contains("3 rows changed"));
    EXPECT_EQ(newestEntry().rowsAffected, 3);

    // The expected numbers are what lasts, not what was executed. The first script inserts 1 row
    // and updates 4, which makes 5; the second inserts 1 and then finds 111, 112 and 113. In the
    // last one the return to savepoint a drops 7, 8 and 9, so that 6 and 10 remain.
    const std::pair<QString, std::string> scripts[] {
        { "BEGIN; INSERT INTO t VALUES (1); UPDATE t SET id = id + 100; COMMIT", "— 5 rows changed" },
        { "INSERT INTO t VALUES (2); SELECT * FROM t WHERE id > 110", "— 3 rows, 1 changed" },
        { "BEGIN; INSERT INTO t VALUES (3); ROLLBACK", "— 0 rows changed" },
        { "BEGIN; INSERT INTO t VALUES (3); ROLLBACK; INSERT INTO t VALUES (4), (5)", "— 2 rows changed" },
        { "BEGIN; INSERT INTO t VALUES (6); SAVEPOINT a; INSERT INTO t VALUES (7), (8); SAVEPOINT b; "
          "INSERT INTO t VALUES (9); ROLLBACK TO a; INSERT INTO t VALUES (10); COMMIT",
          "— 2 rows changed" },
    };
    for (const auto &[script, ending] : scripts) {
        run(script);
        EXPECT_THAT(newestToast().toStdString(), testing::EndsWith(ending)) << script;
    }
    if (GetParam() != DatabaseType::mysql) { // where a second savepoint of a name replaces the first
        // Elsewhere savepoints of one name nest: RELEASE ends the inner a, and ROLLBACK TO finds
        // the outer one, which was set before the insert. So the row 11 is gone and 0 is right. On
        // MySQL the outer one no longer exists and the rollback would fail.
        run("BEGIN; SAVEPOINT a; INSERT INTO t VALUES (11); SAVEPOINT a; RELEASE a; ROLLBACK TO a; COMMIT");
        EXPECT_EQ(newestToast(), "Query executed — 0 rows changed");
    }
}

TEST_F(SQLTab, SaysWhatTheServerWarnsOfAndCallsNothingNoughtThatItDoesNotCount)
{
    const SQLTestDatabase database(DatabaseType::postgresql, threeRows);
    open(database);
    // The server gives no row count for a DO block, although this one changes three rows. A "0
    // rows changed" would be untrue, so the count is recorded as unknown. The warning goes into
    // the entry's errorMessage even though the run succeeded.
    run("DO $$ BEGIN UPDATE t SET id = id + 10; RAISE WARNING 'now above 10'; END $$");
    EXPECT_EQ(newestToast(), "1 warning: now above 10");
    EXPECT_THAT(visibleTexts(&tab()), Contains("changes not counted, 1 warning: now above 10"));
    EXPECT_EQ(newestEntry().rowsAffected, unknownRowCount);
    EXPECT_EQ(newestEntry().errorMessage, "1 warning: now above 10");
    savePictures(&contents, "sql-tab-warning");
}

TEST_F(SQLTab, AsksBeforeAnythingDestructiveRuns)
{
    const SQLTestDatabase database(DatabaseType::postgresql, threeRows);
    open(database);

    // An EXPLAIN ANALYZE executes its statement, so it has to ask just as a plain run does. That
    // both were really cancelled shows below, where deleting one row of three leaves 2.
    for (const Command command : { Command::executeQuery, Command::explainAnalyze }) {
        start("DELETE FROM t", command);
        clickButton(waitForSheet(), "Cancel");
        EXPECT_TRUE(eventually([this] { return !visibleTexts(&tab()).contains("Running…"); })) << "nothing does";
    }
    start("DELETE FROM t WHERE id = 1");
    savePictures(&contents, "sql-tab-destructive");
    clickButton(waitForSheet(), "Run");
    // The click may return before the delete has reached the server, so the database is polled
    // before the tab is waited for.
    EXPECT_TRUE(eventually([&] { return database.query("SELECT count(*) FROM t") == "2"; }));
    finish();

    // The sheet quotes the old text, so a yes to it cannot hold for the new one. Typing takes the
    // sheet away, and neither the old nor the new delete may run: the count stays at 2.
    for (const Command command : { Command::executeQuery, Command::explainAnalyze }) {
        start("DELETE FROM t", command);
        EXPECT_THAT(visibleTexts(waitForSheet()).join(' ').toStdString(), HasSubstr("DELETE FROM t"));
        tab().editor().setText("DELETE FROM t WHERE id = 2");
        EXPECT_TRUE(eventually([] { return !frontSheet(); })) << "the user has typed on";
        EXPECT_TRUE(eventually([this] {
            return visibleTexts(&tab()).join(' ').contains("Nothing was run: the text changed while you were asked.");
        }));
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), "2");
    }

    settings().setValue(UserSettings::confirmDestructiveQueries, false);
    // Nobody answers a sheet here, so the count of 0 shows that none stood in the way.
    run("DELETE FROM t");
    EXPECT_EQ(database.query("SELECT count(*) FROM t"), "0");
}

TEST_P(SQLTabOnEachEngine, AsksBeforeExplainAnalyzeChangesData)
{
    const SQLTestDatabase database(GetParam(), threeRows);
    open(database);
    // Switched off from the start, so the questions below come from EXPLAIN ANALYZE itself and not
    // from the general confirmation.
    settings().setValue(UserSettings::confirmDestructiveQueries, false);

    run("SELECT * FROM t", Command::explainAnalyze);
    EXPECT_TRUE(tab().findChild<QueryPlanViewController *>()->isVisible());
    if (GetParam() == DatabaseType::sqlite) { // which only plans
        run("INSERT INTO t VALUES (4)", Command::explainAnalyze);
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), "3");
        return;
    }
    // Makes a SELECT that deletes rows. Judged by its first word, "SELECT wipe()" would pass as
    // harmless, yet explaining it with ANALYZE empties the table.
    database.query(GetParam() == DatabaseType::mysql
                       ? "CREATE FUNCTION wipe() RETURNS int BEGIN DELETE FROM t; RETURN 1; END"
                       : "CREATE FUNCTION wipe() RETURNS int LANGUAGE sql AS 'DELETE FROM t RETURNING 1'");
    for (const QString sql : { "INSERT INTO t VALUES (4)", "SELECT wipe()" }) {
        start(sql, Command::explainAnalyze);
        clickButton(waitForSheet(), "Cancel");
        finish();
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), "3") << sql;
    }
    // The counterpart to the cancelled round: after a yes the statement is really executed, and
    // its three rows are gone.
    start("SELECT wipe()", Command::explainAnalyze);
    clickButton(waitForSheet(), "Run");
    EXPECT_TRUE(eventually([&] { return database.query("SELECT count(*) FROM t") == "0"; }));
    finish();
}

TEST_F(SQLTab, ExplainsWhatIsSelectedAndLeavesEditsAloneWhenItCannot)
{
    const SQLTestDatabase database(DatabaseType::sqlite, threeRows);
    open(database);
    wait(tab().editTableData(*connections.currentSchema()->find("main", "t")));
    ASSERT_TRUE(eventually([this] { return findButton(&tab(), "Insert Row"); }));
    clickButton(&tab(), "Insert Row");
    // The refusal comes before the pending row is touched: no sheet asks to discard it, and Commit
    // is still offered.
    run("SELECT 1; SELECT * FROM t", Command::explain);
    EXPECT_EQ(banner(), "Explain failed | Explain takes one statement at a time.");
    EXPECT_TRUE(tab().holdsUncommittedWork());
    EXPECT_TRUE(findButton(&tab(), "Commit"));

    auto *text = tab().findChild<QPlainTextEdit *>("queryText");
    QTextCursor second = text->textCursor();
    // "SELECT 1;" has nine characters, so the selection starts right behind the semicolon and
    // holds one statement, which can be explained. Its plan would take the place of the edited
    // rows, hence the question about discarding them.
    second.setPosition(9);
    second.movePosition(QTextCursor::End, QTextCursor::KeepAnchor);
    text->setTextCursor(second);
    dispatchCommand(Command::explain);
    clickButton(waitForSheet(), "Discard");
    EXPECT_TRUE(eventually([this] { return tab().findChild<QueryPlanViewController *>(); }));
    run("SELECT * FROM nothing", Command::explain);
    EXPECT_FALSE(tab().findChild<QueryPlanViewController *>()) << "the plan of another statement";
}

TEST_F(SQLTab, RunsOnceHoweverOftenItIsAskedToBeforeTheEnd)
{
    const SQLTestDatabase database(DatabaseType::postgresql, threeRows);
    open(database);
    // A second session holds the lock, so the tab's insert has to wait and the tab is sure to be
    // executing while the other commands arrive.
    wait(database.engine->execute("BEGIN; LOCK TABLE t"));
    start("INSERT INTO t SELECT max(id) + 1 FROM t");
    for (const Command command : { Command::executeQuery, Command::explainAnalyze, Command::executeQuery })
        dispatchCommand(command);
    wait(database.engine->execute("COMMIT"));
    finish();
    run("SELECT count(*) FROM t");
    // One insert makes 4 rows of 3. A command that was queued instead of dropped would have found
    // a new max(id) and added a fifth.
    EXPECT_EQ(result()->value(0, 0), DatabaseValue::integer(4));
}

TEST_F(SQLTab, SaysThatAnotherStatementStillRunsAndOfWhichOneAnOutcomeIs)
{
    const SQLTestDatabase database(DatabaseType::postgresql, threeRows);
    open(database);
    wait(database.engine->execute("BEGIN; LOCK TABLE t"));
    start("INSERT INTO t VALUES (7)");
    // The lock keeps the first insert running while the editor already holds another text. The
    // outcome therefore has to quote its statement, or it would be read as that of the text in the
    // editor.
    start("INSERT INTO t VALUES (7), (8)"); // it only goes on
    EXPECT_TRUE(banner().startsWith("Nothing was run")) << banner();
    EXPECT_TRUE(tab().isExecuting());
    wait(database.engine->execute("COMMIT"));
    finish();
    EXPECT_THAT(visibleTexts(&tab()), Contains("“INSERT INTO t VALUES (7)”: 1 row changed"));
    EXPECT_EQ(newestToast(), "“INSERT INTO t VALUES (7)” executed — 1 row changed");
}

TEST_F(SQLTab, TheKeysOfAQueryRunNothingInTheRowsThatAreEdited)
{
    const SQLTestDatabase database(DatabaseType::sqlite, threeRows);
    open(database);
    const auto isTaken = [this] {
        // Qt sends a ShortcutOverride before it lets a shortcut fire. A widget that accepts it
        // keeps the key for itself, so here Ctrl+Return would not run the query.
        QKeyEvent keys(QEvent::ShortcutOverride, Qt::Key_Return, Qt::ControlModifier);
        QApplication::sendEvent(tab().focusWidget(), &keys); // else the window's command follows
        return keys.isAccepted();
    };
    run("SELECT * FROM t");
    tab().findChild<QTableView *>()->setFocus();
    EXPECT_FALSE(isTaken());
    wait(tab().editTableData(*connections.currentSchema()->find("main", "t")));
    ASSERT_TRUE(eventually([this] { return findButton(&tab(), "Insert Row"); }));
    tab().findChild<TableBrowserView *>()->setFocus();
    EXPECT_TRUE(isTaken());

    run("SELECT 1");
    // The keyboard was in the edited rows before this run, and afterwards it has to be in the
    // editor.
    EXPECT_TRUE(tab().editor().isAncestorOf(QApplication::focusWidget()));
}

TEST_F(SQLTab, AStopEndsTheRunAndLeavesTheNextOneAlone)
{
    const SQLTestDatabase database(DatabaseType::postgresql, threeRows);
    // Asks the server from another session whether the statement has really begun; a stop that
    // came earlier would test something else. The filter on the database leaves out sleeps of
    // tests that run elsewhere on the server.
    const auto isSleeping = [&database] {
        return database.query("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep' "
                              "AND datname = current_database()")
            == "1";
    };
    open(database);

    start("SELECT pg_sleep(120)");
    ASSERT_TRUE(eventually(isSleeping));
    tab().stopExecution();
    finish();
    EXPECT_EQ(banner(), "Query was cancelled");
    EXPECT_EQ(newestEntry().status, HistoryEntry::Status::cancelled);

    // Stops once more and starts the next query at once. A cancel that arrived late would hit that
    // one, which the count of 3 and the missing banner rule out.
    start("SELECT pg_sleep(120)");
    ASSERT_TRUE(eventually(isSleeping));
    tab().stopExecution();
    finish();
    run("SELECT count(*) FROM t");
    EXPECT_EQ(result()->value(0, 0), DatabaseValue::integer(3));
    EXPECT_EQ(banner(), "");
}

TEST_F(SQLTab, TheQuestionWhetherToStopItGoesWithTheRunAndTheTabStays)
{
    const SQLTestDatabase database(DatabaseType::sqlite, threeRows);
    open(database);
    // The recursion has no end condition, so the tab is still executing when it is to be closed.
    start("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n");
    const QUuid closing = tab().tabId();
    tabs.closeActiveTab();
    const QPointer<QDialog> question = waitForSheet();
    EXPECT_TRUE(tabs.registry().tab(closing));
    tab().stopExecution();
    EXPECT_TRUE(eventually([&] { return !question && !tab().isExecuting(); }));
    // Lets whatever the vanishing question has queued take place, so that a close which follows
    // late would be noticed by the last check.
    QCoreApplication::processEvents();
    EXPECT_TRUE(tabs.registry().tab(closing));
}

TEST_F(SQLTab, ADoubleClickInspectsTheCellThatIsShownThereAlsoAfterSorting)
{
    const SQLTestDatabase database(DatabaseType::postgresql, "CREATE EXTENSION postgis");
    open(database);
    // The row with id 2 comes first in the result, so sorting by id turns the order round. All the
    // values expected below belong to the row with id 1; taking the clicked position for a row of
    // the result would show those of id 2.
    run(R"(SELECT * FROM (VALUES
        (2, 'SRID=4326;POINT(13.4 52.5)'::geometry, 'POINT(1 2)'::geography, '{"n": 2}'::jsonb),
        (1, 'SRID=4326;LINESTRING(-9 38,2 48)', 'POINT(3 4)', '{"n": 1}')) AS places (id, shape, place, data))");
    auto *table = tab().findChild<DataGridViewController *>()->findChild<QTableView *>();
    // Row 0 is the topmost row as displayed, whatever its place in the result.
    const auto openCell = [table](int column) {
        const QPoint cell = table->visualRect(table->model()->index(0, column)).center();
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, cell);
        QTest::mouseDClick(table->viewport(), Qt::LeftButton, {}, cell);
        return QApplication::activePopupWidget();
    };
    // Clicks well inside the header cell, away from its edge, where a press would resize the
    // column instead of sorting.
    QTest::mouseClick(table->horizontalHeader()->viewport(), Qt::LeftButton, {},
                      { table->columnViewportPosition(0) + 20, 10 });
    // cellRect() goes by the row of the result, so the sorting is done once row 1 lies above row
    // 0.
    ASSERT_TRUE(eventually([this] {
        const auto *grid = tab().findChild<DataGridViewController *>();
        return grid->cellRect(1, 0).top() < grid->cellRect(0, 0).top();
    }));

    EXPECT_FALSE(openCell(0));
    // A geography has SRID 4326 by default, so its text carries the prefix that the literal lacks.
    // The JSON is shown indented and has no map.
    for (const auto &[column, text, hasMap] : QList<std::tuple<int, QString, bool>> {
             { 1, "SRID=4326;LINESTRING", true }, { 2, "SRID=4326;POINT(3", true }, { 3, "{\n  \"n\": 1", false } }) {
        QWidget *popover = openCell(column);
        ASSERT_TRUE(popover) << text;
        EXPECT_EQ(bool(popover->findChild<MapView *>()), hasMap) << text;
        EXPECT_TRUE(eventually([&] { return popover->findChild<QPlainTextEdit *>()->toPlainText().startsWith(text); }))
            << text;
        savePictures(&contents, "sql-tab-inspector-" + QString::number(column));
        popover->close();
    }
}

TEST_F(SQLTab, NeverRunsOnAnotherConnection)
{
    const SQLTestDatabase own(DatabaseType::sqlite, threeRows);
    const SQLTestDatabase other(DatabaseType::sqlite, threeRows);
    open(own);

    start("DELETE FROM t");
    QDialog *question = waitForSheet();
    // Noted after connecting has begun, so this input is newer than the request and holds back the
    // change of tabs. The old question can thus still be answered while the new connection is
    // already there.
    auto connecting = connections.connect(other.connection);
    Cause::noteInput(); // so this tab stays in front for a moment
    wait(std::move(connecting));
    clickButton(question, "Run");
    EXPECT_TRUE(eventually([this] { return banner().startsWith("Nothing was run"); }));
    // Both databases have a table t, so a delete that went astray would succeed without an error
    // and shows only in this count.
    EXPECT_EQ(other.query("SELECT count(*) FROM t"), "3");
}

TEST_F(SQLTab, ACommitOfEditedRowsCountsAsRunningWork)
{
    const SQLTestDatabase database(DatabaseType::sqlite, threeRows);
    open(database);
    wait(tab().editTableData(*connections.currentSchema()->find("main", "t")));
    ASSERT_TRUE(eventually([this] { return findButton(&tab(), "Insert Row"); }));
    clickButton(&tab(), "Insert Row");
    // A row that is merely pending is no running work. The commit has to count from the click on,
    // so the check after it does not wait.
    EXPECT_FALSE(connections.unfinishedWork());
    clickButton(&tab(), "Commit");
    EXPECT_TRUE(connections.unfinishedWork());
    finish();
    EXPECT_FALSE(connections.unfinishedWork());
}

TEST_F(SQLTab, AQuestionHoldsOnlyForTheSessionAndTheTabThatAskedIt)
{
    const SQLTestDatabase own(DatabaseType::sqlite, threeRows);
    SQLTestDatabase edited(DatabaseType::sqlite, threeRows);
    // Stands for a connection whose settings were changed: the id is the same, but it leads to
    // another database. Comparing ids would therefore not notice that the session is a new one.
    edited.connection.id = own.connection.id;
    open(own);

    start("DELETE FROM t");
    QPointer<QDialog> question = waitForSheet();
    wait(connections.connect(edited.connection));
    clickButton(question, "Run");
    EXPECT_TRUE(eventually([this] { return banner().startsWith("Nothing was run"); }));
    EXPECT_EQ(edited.query("SELECT count(*) FROM t"), "3");

    start("DELETE FROM t");
    question = waitForSheet();
    // Puts another connection's tab in front, and the question has to go unanswered along with the
    // one that asked it.
    tabs.activateConnection(QUuid::createUuid());
    EXPECT_TRUE(eventually([&question] { return !question; }));
}

TEST_F(SQLTab, AlsoTheQuestionAboutPendingEditsHoldsOnlyForTheSessionThatAskedIt)
{
    const SQLTestDatabase own(DatabaseType::sqlite, threeRows);
    SQLTestDatabase edited(DatabaseType::sqlite, threeRows);
    edited.connection.id = own.connection.id;
    open(own);
    wait(tab().editTableData(*connections.currentSchema()->find("main", "t")));
    ASSERT_TRUE(eventually([this] { return findButton(&tab(), "Insert Row"); }));
    clickButton(&tab(), "Insert Row");
    start("DELETE FROM t");
    // Two questions follow each other here, first about the delete and then about the pending row.
    // The session changes under the second, whose Discard must then neither delete anything nor
    // drop the edits.
    clickButton(waitForSheet(), "Run");
    QDialog *question = waitForSheet();
    wait(connections.connect(edited.connection));
    clickButton(question, "Discard");
    EXPECT_TRUE(eventually([this] { return banner().startsWith("Nothing was run"); }));
    EXPECT_EQ(edited.query("SELECT count(*) FROM t"), "3");
    EXPECT_TRUE(findButton(&tab(), "Insert Row")) << "the edits are still there";
}

TEST_F(SQLTab, KeepsTextCaretAndUndoOverASwitchOfConnection)
{
    const QUuid first = QUuid::createUuid();
    tabs.activateConnection(first);
    // The no-break space is there because QTextDocument's plain text turns it into an ordinary
    // one. The emoji takes two UTF-16 units, so the text has 13 and a caret of 13 stands at its
    // end.
    tab().editor().setText("SELECT 'a\u00A0😀'");
    tabs.activateConnection(QUuid::createUuid());
    EXPECT_EQ(tab().editor().text(), "");
    tabs.activateConnection(first);
    // Putting the text back must leave no undo step, or this would empty the editor.
    tab().findChild<QPlainTextEdit *>("queryText")->undo(); // it has not been edited since
    EXPECT_EQ(tab().editor().text(), "SELECT 'a\u00A0😀'");
    EXPECT_EQ(tab().editor().caret(), 13);

    auto *editor = tab().findChild<QPlainTextEdit *>("queryText");
    editor->selectAll();
    QTest::keyClicks(editor, "typed too early");
    tabs.activateConnection(QUuid::createUuid());
    tabs.activateConnection(first);
    // Looked up again, as the switch may have replaced the widget. The "!" lands at the end only
    // if the caret was restored too.
    editor = tab().findChild<QPlainTextEdit *>("queryText");
    QTest::keyClicks(editor, "!");
    EXPECT_EQ(tab().editor().text(), "typed too early!");
    // Undoing goes back over the switch, past what was typed before it, and stops at the text that
    // was set at the start.
    while (editor->document()->isUndoAvailable())
        editor->undo();
    EXPECT_EQ(tab().editor().text(), "SELECT 'a\u00A0😀'");
}
