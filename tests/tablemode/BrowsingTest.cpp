/*
 * Works a table view as a user would, on several SQL engines: it pages, sorts, filters, counts,
 * searches, exports and switches between data, structure and DDL. The tests load a table, press
 * its controls and compare the visible texts and the grid with known numbers, while
 * database->query changes the table behind the view's back. What a test sends through
 * database->engine shares the session with the view, so it can stand in front of a page or a
 * count. Where a test has to look before the result is there, it uses clickButton and calls settle
 * itself.
 */
#include "TableModeTest.h"
#include "grid/DataGridViewController.h"
#include "model/engine/SessionWork.h"
#include "tablemode/paging/TablePager.h"
#include "tablemode/structure/TableDDLView.h"
#include "ui/feedback/ToastView.h"

#include <QApplication>
#include <QDialog>
#include <QPlainTextEdit>
#include <QScrollBar>

namespace {

using Browsing = TableModeTest;
INSTANTIATE_FOR_SQL_ENGINES(Browsing);

TEST_P(Browsing, PagesSortsAndCountsAgreeAfterEveryChange)
{
    open(items(), "items");
    EXPECT_TRUE(shows("1-200 of 450") && shows("Page 1/3"));
    EXPECT_FALSE(findButton(&view, "Previous page")->isEnabled());
    press("Next page");

    // A new order makes the old page number meaningless, so the view goes back from page 2 to page
    // 1.
    sortBy(2);
    EXPECT_TRUE(shows("Page 1/3"));
    control<QComboBox>("Rows per page")->setCurrentText("50");
    settle();
    // The ids and lots of all nine pages are gathered, because an unstable order shows only across
    // page borders: a row may come twice while another is left out.
    QStringList ids = grid.column(0), lots = grid.column(2);
    while (findButton(&view, "Next page")->isEnabled()) {
        press("Next page");
        ids += grid.column(0);
        lots += grid.column(2);
    }
    EXPECT_TRUE(shows("401-450 of 450") && shows("Page 9/9"));
    EXPECT_EQ(QSet(ids.begin(), ids.end()).size(), 450) << "rows that tie must not repeat on other pages";
    // The lots are compared as text, where "NULL" sorts behind the digits, so this also proves
    // that rows without a lot come last.
    EXPECT_TRUE(std::ranges::is_sorted(lots) && lots.last() == "NULL");
    sortBy(2);
    // The second click turns the order round. NULL must not move to the front, though PostgreSQL
    // would put it there by default.
    EXPECT_EQ(grid.column(2).first(), "2");

    applyFilter("id", "<=", "120");
    EXPECT_TRUE(shows("1-50 of 120") && findButton(&view, "Filters (1)"));
    applyFilter("lot", "equals", "1");
    // The filters narrow each other: 36 of the 120 rows have lot 1, which fits on one page of 50.
    EXPECT_TRUE(shows("1-36 of 36") && shows("AND"));

    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(findButton(&view, "lot equals \"1\"")) << "a second Return opens nothing";

    // A pill that is a row again stays in force until the filters are applied anew.
    press("lot equals \"1\"");
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "table-mode-filters");
    // Sorting reads the rows anew while one filter is open for editing, and both filters still
    // count.
    sortBy(0);
    EXPECT_TRUE(shows("1-36 of 36") && findButton(&view, "Filters (2)"));
    press("AND");
    press("Apply filter");
    // Joined by OR, the filters find 120 + 135 - 36 = 219 rows, as the 36 that meet both count
    // once.
    EXPECT_TRUE(shows("1-50 of 219") && shows("OR"));
    press("Remove filter");
    // The filter on id is the one that goes, which leaves the 135 rows of lot 1.
    EXPECT_TRUE(shows("1-50 of 135"));
    applyFilter("name", "equals", "none");
    applyFilter("name", "starts with", "item 45");
    // No row is called "none", but "item 45" and "item 450" start with the text and lie outside
    // lot 1: 135 + 2 = 137.
    EXPECT_TRUE(shows("1-50 of 137"));
    press("Clear all");
    EXPECT_TRUE(shows("1-50 of 450"));
    applyFilter("name", "equals", "none");
    EXPECT_TRUE(shows("No rows") && shows("Page 1/1"));
    // The columns stay when no row matches, so the header is still there to sort and filter by.
    EXPECT_EQ(grid.table()->model()->columnCount(), 3);
}

TEST_P(Browsing, SortsByTheKeyThroughItsIndex)
{
    open(items(), "items");
    sortBy(0);
    sortBy(0);
    EXPECT_EQ(grid.column(0).first(), "450");
    // For a small table the planner may prefer sorting to the index. With sorting discouraged, a
    // sort in the plan means that the index cannot give the order.
    if (GetParam() == DatabaseType::postgresql)
        wait(database->engine->execute("SET enable_sort = off"));
    // MySQL names this key even when it does not sort, and the search for "sort" below would trip
    // over it.
    const QString plan
        = wait(database->engine->explain(shownSQL(), false)).content.remove(R"("using_filesort": false)");
    // SQLite speaks of a temporary B-tree where the other engines speak of a sort.
    EXPECT_FALSE(plan.contains("sort", Qt::CaseInsensitive) || plan.contains("TEMP B-TREE")) << plan;
}

TEST_P(Browsing, ShowsOnlyTheLastPageAskedForAndFollowsATableThatShrank)
{
    open(items(), "items");
    sortBy(0);
    int pagesShown = 0;
    // A model reset stands for a page that reached the grid, so the number tells whether the
    // skipped page was shown for a moment.
    QObject::connect(grid.table()->model(), &QAbstractItemModel::modelReset, &view, [&] { ++pagesShown; });
    // It keeps the first of the two pages from arriving before the second is asked for.
    std::stop_source blocker;
    // The join has 450 to the power of four combinations, about 41 billion, so it holds the
    // session until it is stopped.
    database->engine->execute("SELECT COUNT(*) FROM items a, items b, items c, items d WHERE a.id + b.id > c.id + d.id",
                              blocker.get_token());
    clickButton(&view, "Next page");
    // Both clicks count although no page has arrived between them: from page 1 the second one asks
    // for page 3, which starts at row 401.
    findButton(&view, "Next page")->click();
    EXPECT_TRUE(shows("Page 1/3")) << "its rows are still in sight";
    blocker.request_stop();
    settle();
    EXPECT_EQ(grid.column(0).first(), "401");
    EXPECT_EQ(pagesShown, 1);

    // With 250 rows left there is no page 3 any more, so the refresh has to end on page 2 instead
    // of an empty page.
    database->query("DELETE FROM items WHERE id > 250");
    grid.table()->selectRow(0);
    EXPECT_TRUE(shows("Row Detail"));
    view.refresh();
    settle();
    EXPECT_FALSE(shows("Row Detail")) << "its row is gone";
    EXPECT_TRUE(shows("201-250 of 250") && shows("Page 2/2"));
    EXPECT_EQ(grid.column(0).first(), "201");
    // The view outlives this test body, but pagesShown does not. A later reset would write to a
    // variable that is gone.
    grid.table()->model()->disconnect(&view);
}

TEST_P(Browsing, ACountWithoutEndHoldsUpNeitherPagesNorOtherTabs)
{
    // The views yield their first rows soon but cannot be counted in reasonable time. For MySQL,
    // ids below 1000 pass at once and only row 1000 reaches SLEEP, so the pages up to row 600 are
    // not held up.
    const QMap<DatabaseType, QString> endless {
        { DatabaseType::postgresql, "SELECT generate_series(1, 1000000000000) AS id" },
        { DatabaseType::mysql,
          "SELECT n.id FROM (WITH RECURSIVE n(id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM n "
          "WHERE id < 1000) SELECT id FROM n) n WHERE n.id < 1000 OR SLEEP(600)" },
        { DatabaseType::sqlite, "WITH RECURSIVE n(id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM n) SELECT id FROM n" },
    };
    database.emplace(GetParam(), "CREATE VIEW endless AS " + endless[GetParam()]);
    view.loadTable(describe("endless"), database->engine);
    // The ellipsis stands where the total would be, and paging goes on without it.
    for (const char *range : { "201-400 of …", "401-600 of …" }) {
        clickButton(&view, "Next page");
        ASSERT_TRUE(eventually([&] { return shows(range); }));
    }
    EXPECT_TRUE(view.isBusy());

    view.hide();
    // This can finish only if the count gives up the session while the view is hidden. Once shown,
    // the view is busy counting again.
    wait(database->engine->execute("SELECT 1"));
    view.show();
    EXPECT_TRUE(view.isBusy());

    pickTab(TableViewTab::ddl);
    const auto *ddl = view.findChild<QPlainTextEdit *>();
    // The DDL needs the same session, so it too must get past the count.
    EXPECT_TRUE(eventually([&] { return !ddl->toPlainText().isEmpty(); }));
    EXPECT_FALSE(ddl->toPlainText().contains("summary only")) << ddl->toPlainText();
    pickTab(TableViewTab::data);
    const auto *pager = view.findChild<TablePager *>();
    // The return to the data fetches the page again. Only after that does being busy mean the
    // count alone.
    ASSERT_TRUE(eventually([&] { return !pager->isFetchingPage(); }));
    EXPECT_TRUE(view.isBusy() && shows("401-600 of …"));
    view.stop();
    // The session is free again after the stop, and a count that the user ended is not reported as
    // an error.
    wait(database->engine->execute("SELECT 1"));
    EXPECT_EQ(error(), "");
}

TEST_P(Browsing, AFailingQuerySaysSoUntilAPageArrives)
{
    open(items(), "items");
    database->query("ALTER TABLE items RENAME TO moved");
    press("Next page");
    EXPECT_TRUE(error().contains("items")) << error();
    // An empty grid or "No rows" would pass the failure off as an empty table.
    EXPECT_FALSE(grid.table()->isVisible() || shows("No rows"));
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "table-mode-failure");

    database->query("ALTER TABLE moved RENAME TO items");
    press("Try Again");
    EXPECT_EQ(error(), "");
    // Trying again asks for the page that failed, the second, and not for the one shown before.
    EXPECT_TRUE(shows("201-400 of 450"));
}

using BrowsingPostgreSQL = TableModeTest;
// The alias gives these tests a suite name of their own, so they run for this one engine and not
// for the others.
INSTANTIATE_TEST_SUITE_P(, BrowsingPostgreSQL, testing::Values(DatabaseType::postgresql));

TEST_P(BrowsingPostgreSQL, RefusedSortsAndFiltersLeaveAWayBackAndSpareTheUsersTransaction)
{
    open("CREATE TABLE notes (id int, body json); INSERT INTO notes VALUES (1, '{\"a\": 1}')", "notes");
    // In PostgreSQL an error spoils the open transaction, and a COMMIT then rolls it back. The row
    // inserted here survives only if the refused sort and filter below keep their errors out of
    // the user's transaction.
    wait(database->engine->execute("BEGIN; INSERT INTO notes VALUES (2, '{}')"));
    sortBy(1);
    // PostgreSQL defines no order for the type json, so this sort has to fail.
    EXPECT_TRUE(error().contains("ordering operator")) << error();
    press("Try Again");
    sortBy(0);
    // Row 2 is not committed yet. It shows because the view reads in the session that inserted it.
    EXPECT_EQ(grid.column(0), (QStringList { "1", "2" }));

    applyFilter("id", "equals", "abc");
    EXPECT_TRUE(error().contains("abc")) << error();
    press("Clear all");
    wait(database->engine->execute("COMMIT"));
    EXPECT_EQ(database->query("SELECT count(*) FROM notes"), "2");

    grid.click(0, 1);
    QTest::keyClick(grid.table(), Qt::Key_Return);
    ASSERT_TRUE(QApplication::activePopupWidget()) << "JSON opens in the inspector";
    QApplication::activePopupWidget()->close();
}

TEST_P(BrowsingPostgreSQL, AFilterTakesNoDateThatCanBeReadInTwoWays)
{
    open("CREATE TABLE days (id int, day date); INSERT INTO days VALUES (1, '2024-01-02'), (2, '2024-02-01')", "days");
    // An empty third part marks a value that must be refused: 01.02.2024 may be the second of
    // January or the first of February. The search by "contains" looks at the date as text, so
    // 01-02 is found in 2024-01-02 alone.
    const std::tuple<const char *, const char *, QString> cases[] {
        { "equals", "01.02.2024", {} },  { "between", "2024-01-01, 01.02.2024", {} },
        { "equals", "2024-02-01", "2" }, { "between", "2024-01-01, 2024-01-31", "1" },
        { "contains", "01-02", "1" },
    };
    for (const auto &[op, value, ids] : cases) {
        applyFilter("day", op, value);
        EXPECT_EQ(error().contains("Write 2024-01-02 or 2024-02-01."), ids.isEmpty()) << value << error();
        if (!ids.isEmpty())
            EXPECT_EQ(grid.column(0).join(' '), ids) << value;
        press("Clear all");
        EXPECT_EQ(error(), "");
    }
}

TEST_P(BrowsingPostgreSQL, SaysThatItWaitsForAnotherTablesPage)
{
    open(items() + "CREATE VIEW slow AS SELECT pg_sleep(600)::text AS nothing", "items");
    TablePager other;
    other.load(describe("slow"), database->engine, {});
    // The other pager holds the shared session for up to ten minutes, so this page has to wait
    // until it is stopped.
    clickButton(&view, "Next page");
    EXPECT_TRUE(shows("Waiting for another query on this connection…"));
    other.stop();
    settle();
    EXPECT_TRUE(shows("201-400 of 450"));
}

TEST_P(BrowsingPostgreSQL, APageThatIsStillFetchedDoesNotBeginAnewBehindTheStructure)
{
    database.emplace(GetParam(), "CREATE VIEW slow AS SELECT pg_sleep(600)::text AS nothing");
    view.loadTable(describe("slow"), database->engine);
    // No waiting between the two tabs: the first page must still be under way when the data comes
    // back. A second request would queue behind the first and show the notice.
    for (const TableViewTab tab : { TableViewTab::structure, TableViewTab::data })
        pickTab(tab);
    EXPECT_FALSE(shows("Waiting for another query on this connection…")) << "for itself";
    EXPECT_TRUE(view.isBusy());
    view.stop();
}

TEST_P(BrowsingPostgreSQL, ACountThatFailsSaysSoAndLeavesThePages)
{
    // Only id 440 divides by zero. The first two pages do not reach it, while the count has to
    // read it.
    open(items() + "CREATE VIEW brittle AS SELECT * FROM items WHERE 1 / (id - 440) < 2", "brittle");
    const QString range = visibleTexts(&view).filter("1-200 of …").value(0);
    EXPECT_TRUE(range.contains("could not be counted") && range.contains("division by zero")) << range;
    EXPECT_EQ(error(), "") << "it would lie over the last rows";
    savePictures(&view, "table-mode-count-failure");

    database->query("DELETE FROM items WHERE id = 440");
    press("Next page");
    // The next page brings a new attempt at counting. Whole-number division gives at most 1 here,
    // so the condition keeps all 449 rows that are left.
    EXPECT_TRUE(shows("201-400 of 449"));
}

TEST_P(BrowsingPostgreSQL, ANameIsNotTakenForTheFunctionThatMustNotRun)
{
    // PostgreSQL has a built-in function of this name. Here the table and its column bear it, and
    // sorting by them must still work.
    open("CREATE TABLE set_config (set_config int); INSERT INTO set_config VALUES (2), (1)", "set_config");
    sortBy(0);
    EXPECT_EQ(grid.column(0), (QStringList { "1", "2" })) << error();
}

TEST_P(BrowsingPostgreSQL, WhoNoLongerWaitsBehindAQueryIsNotToldThatTheServerIsSilent)
{
    open(items(), "items");
    SessionWork &work = database->engine->work();
    const auto query = work.requestForUser([this] { return database->engine->execute("SELECT pg_sleep(6)"); });
    view.refresh();
    view.stop();
    // The refresh queued behind the query and was withdrawn. The watch of 5.5 seconds ends before
    // the query's six, so the session is occupied throughout.
    EXPECT_FALSE(eventually([&] { return work.isStopOverdue(); }, 5500)) << "a reconnect would end the query";
    wait(query);
}

using BrowsingMySQL = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, BrowsingMySQL, testing::Values(DatabaseType::mysql));

TEST_P(BrowsingMySQL, WhatTellsItsNumberOfRowsByItselfIsNotReadAgainToBeCounted)
{
    // The function adds one for each row it is asked about, so the table tells how often rows were
    // read. The test on id comes first and lets four rows through to it.
    open("CREATE TABLE looks (count int); INSERT INTO looks VALUES (0);"
         "CREATE FUNCTION look() RETURNS int BEGIN UPDATE looks SET count = count + 1; RETURN 1; END;"
             + items() + "CREATE VIEW few AS SELECT id FROM items WHERE id <= 4 AND look()",
         "few");
    const auto looks = [this] {
        wait(database->engine->execute("DO 0")); // behind whatever runs
        return database->query("SELECT count FROM looks");
    };
    EXPECT_TRUE(shows("1-4 of 4"));
    // Four calls are one reading. A page that is not full already tells the total, and a separate
    // count would have made it 8.
    EXPECT_EQ(looks(), "4");
    load("items", "id <= 4 AND look()");
    EXPECT_TRUE(shows("1-4 of 4"));
    // The same holds for a filter on a table: four more calls, not eight.
    EXPECT_EQ(looks(), "8");
}

using BrowsingSQLite = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, BrowsingSQLite, testing::Values(DatabaseType::sqlite));

TEST_P(BrowsingSQLite, FindsTextOnEachPageByTheKeyboard)
{
    open(items(), "items");
    const auto hit = [](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(QApplication::focusWidget(), key, modifiers);
    };
    view.setFocus();
    hit(Qt::Key_F, Qt::ControlModifier);
    QTest::keyClicks(QApplication::focusWidget(), "item 19");
    // The first page holds item 19 and items 190 to 199, which makes eleven matches.
    ASSERT_TRUE(eventually([this] { return shows("1 of 11"); }));
    hit(Qt::Key_Return);
    hit(Qt::Key_Down);
    hit(Qt::Key_G, Qt::ControlModifier);
    // Return, Down and Ctrl+G go one match further each, from 1 to 4. Up and Ctrl+Shift+G then
    // lead back to 2.
    EXPECT_TRUE(shows("4 of 11"));
    hit(Qt::Key_Up);
    hit(Qt::Key_G, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_TRUE(shows("2 of 11"));
    savePictures(&view, "table-mode-find");

    press("Next page");
    // The search stays open across pages and looks at the new one, whose items 201 to 400 do not
    // contain the text.
    EXPECT_TRUE(eventually([this] { return shows("No matches"); }));
    hit(Qt::Key_Escape);
    EXPECT_FALSE(control("Search in results"));
    EXPECT_TRUE(grid.table()->hasFocus());
}

TEST_P(BrowsingSQLite, AnExportSaysThatItHoldsOnePage)
{
    open(items(), "items");
    clickButton(&view, "Export query results");
    QDialog *panel = waitForSheet();
    EXPECT_TRUE(visibleTexts(panel).contains("200 of 450 rows"));
    savePictures(panel, "table-mode-export");
    clickButton(panel, "Cancel");
    view.findChild<DataGridViewController *>()->copyResults(ExportFormat::csv);
    // Copying takes the loaded page as the export does, so its message has to name the total as
    // well.
    EXPECT_TRUE(eventually([this] { return control<ToastView>("Copied 200 of 450 rows as CSV"); }));
}

TEST_P(BrowsingSQLite, FiltersColumnsWithoutATypeByWhatTheyHold)
{
    // Computed columns have no declared type in SQLite, where a number sorts before any text.
    // Compared with the text '99', no size would be greater, and compared with the number 1, the
    // code '001' would not be equal.
    open(items() + "CREATE VIEW lots AS SELECT printf('%03d', lot) AS code, COUNT(*) AS size FROM items GROUP BY lot",
         "lots");
    applyFilter("size", ">", "99");
    EXPECT_EQ(grid.column(0), (QStringList { "000", "001", "002" }));
    applyFilter("code", "equals", "001");
    EXPECT_EQ(grid.column(0), QStringList { "001" });
}

TEST_P(BrowsingSQLite, FindsDigitsInATextColumnByItsIndex)
{
    open("CREATE TABLE towns (zip TEXT UNIQUE, name TEXT); INSERT INTO towns VALUES ('01067', 'a'), ('1067', 'b')",
         "towns");
    // Read as a number, 01067 would lose its zero and find town b.
    applyFilter("zip", "equals", "01067");
    EXPECT_EQ(grid.column(1), QStringList { "a" });
    // SQLite writes SEARCH for a lookup by index and SCAN for reading the whole table.
    EXPECT_TRUE(wait(database->engine->explain(shownSQL(), false)).content.contains("SEARCH"));
}

TEST_P(BrowsingSQLite, TheFilterThatATableWasOpenedWithShowsAndCanBeRemoved)
{
    open(items(), "items");
    for (const char *wayOut : { "Remove filter", "Clear all" }) {
        // The condition comes as plain SQL, not as column, operator and value, yet it counts as
        // one filter and either button takes it away.
        load("items", "\"lot\" = 2");
        EXPECT_TRUE(shows("\"lot\" = 2") && shows("1-135 of 135") && findButton(&view, "Filters (1)"));
        savePictures(&view, "table-mode-initial-filter");
        press(wayOut);
        EXPECT_TRUE(shows("1-200 of 450") && findButton(&view, "Filter"));
    }
}

TEST_P(BrowsingSQLite, ViewTabsReplaceTheRowsWhichComeBackFreshAndInTheirPlace)
{
    open(items(), "items");
    press("Filter");
    // Rows count from 0, so this is the row with id 101, the one changed later. It lies far enough
    // down to give the scroll bar a place to keep.
    grid.table()->selectRow(100);
    const int place = grid.table()->verticalScrollBar()->value();
    int readings = 0;
    QObject::connect(&view, &TableModeViewController::structureShown, [&] { ++readings; });
    pickTab(TableViewTab::structure);
    EXPECT_FALSE(grid.table()->isVisible() || shows("Row Detail") || findButton(&view, "Next page"));
    savePictures(&view, "table-mode-structure");
    pickTab(TableViewTab::ddl);
    EXPECT_TRUE(view.findChild<TableDDLView *>()->isVisible());
    // Structure and DDL come from one reading, so the change from one tab to the other does not
    // start a second.
    EXPECT_EQ(readings, 1) << "that of a moment ago still holds";

    database->query("UPDATE items SET name = 'new' WHERE id = 101");
    pickTab(TableViewTab::data);
    EXPECT_TRUE(grid.table()->isVisible());
    EXPECT_EQ(grid.column(1).value(100), "item 101") << "the old rows stay in sight meanwhile";
    settle();
    EXPECT_EQ(grid.column(1).value(100), "new");
    EXPECT_EQ(grid.table()->verticalScrollBar()->value(), place);
    EXPECT_FALSE(findButton(&view, "Add filter") || shows("Row Detail"));
}

}
