/*
 * Drives the grid with simulated clicks, keys and menus and checks what it shows, selects, copies
 * and reports through its callbacks. Cells are named by their row and column in the result, not by
 * their place on the screen, and the grid must keep to these numbers in callbacks, selections and
 * edits after rows are sorted or columns moved. Sorted rows, large values and search hits may
 * appear later than the call that asks for them, so tests wait for them with comesToShow or
 * eventually.
 */
#include "GridTest.h"
#include "model/UserSettings.h"
#include "ui/Commands.h"
#include "ui/look/DesignTokens.h"

#include <QClipboard>

using namespace DesignTokens;
using testing::ElementsAre;

// Writes a menu as one line with "-" for a separator, so that one comparison covers the items,
// their order and their groups.
static QString itemsOf(const QMenu *menu)
{
    QStringList texts;
    for (const QAction *action : menu->actions())
        texts.append(action->isSeparator() ? "-" : action->text());
    return texts.join(';');
}

TEST_F(GridTest, ShowsTheQueryAboveItsResultUntilCleared)
{
    EXPECT_THAT(visibleTexts(&grid), ElementsAre("SELECT *\nFROM people"));
    EXPECT_TRUE(findButton(&grid, "Export query results"));
    EXPECT_EQ(header->height(), Metric::tableHeader);
    // Even an empty list counts as definitions, and the header takes the height that has room for
    // types.
    grid.setColumnDefinitions(QList<ColumnDefinition>());
    EXPECT_EQ(header->height(), Metric::typedTableHeader);

    // The query is shown without the blanks around it. A result without rows offers no export.
    grid.showResult(QueryResult::fromValues({ { "id", "int4" } }, {}), " SELECT 1 WHERE false\n");
    EXPECT_THAT(visibleTexts(&grid), ElementsAre("SELECT 1 WHERE false"));
    EXPECT_FALSE(findButton(&grid, "Export query results"));
    EXPECT_TRUE(grid.cellRect(0, 0).isEmpty());
    savePictures(&grid, "grid-no-rows");

    grid.clear();
    EXPECT_FALSE(grid.queryResult());
    EXPECT_THAT(visibleTexts(&grid), ElementsAre());
    // A cleared grid opens no menu at all.
    EXPECT_FALSE(openContextMenu(table->viewport(), { 50, 50 }));

    grid.setShowsStickyHeader(false);
    grid.showResult(people(), "SELECT 1");
    EXPECT_THAT(visibleTexts(&grid), ElementsAre());
    // The definitions given earlier no longer count, so the header has its plain height again.
    EXPECT_EQ(header->height(), Metric::tableHeader);
}

TEST_F(GridTest, FitsColumnsToANewResultAndLeavesThemOnARefresh)
{
    const auto widths
        = [this] { return QList { table->columnWidth(0), table->columnWidth(1), table->columnWidth(2) }; };
    const QueryResult result = QueryResult::fromValues({ { "a" }, { "b" }, { QString(200, 'c') } },
                                                       { { V::integer(1), V::text(QString(999, 'x')), V::null() } });
    grid.showResult(result, {});
    // The column with short content comes out at 80, the one with a value of 999 letters at 300
    // and the one with a title of 200 letters at 500. A title may thus claim more room than a
    // value.
    EXPECT_THAT(widths(), ElementsAre(80, 300, 500));

    chooseMenuItem(openContextMenu(header->viewport(), { 10, 10 }), "Reset Column Widths");
    header->moveSection(0, 2);
    // A refresh stands for the same query run again, so widths and order that the user has set
    // must survive it.
    grid.refreshResult(result, {});
    EXPECT_THAT(widths(), ElementsAre(120, 120, 120));
    EXPECT_EQ(header->visualIndex(0), 2);

    chooseMenuItem(openContextMenu(table->viewport(), { 10, 200 }), "Auto-Fit Columns");
    EXPECT_THAT(widths(), ElementsAre(80, 300, 500));
    // A new result, in contrast, puts the moved column back in its place.
    grid.showResult(result, {});
    EXPECT_EQ(header->visualIndex(0), 0);
}

TEST_F(GridTest, StaysAtItsColumnsButStartsAtTheTopOfEachPage)
{
    // Only the size matters: enough columns and rows to scroll both ways.
    const auto page = [] { return QueryResult::fromValues(QList<ColumnInfo>(40), QList<QList<V>>(100)); };
    // Answers a sort as a paged table would, by loading the rows anew.
    grid.onSortChanged = [&](const QList<ColumnSort> &) { grid.refreshResult(page(), "… ORDER BY"); };
    grid.showResult(page(), {});
    // The new rows have to be laid out before scrolling can reach the last of them.
    QCoreApplication::processEvents();
    table->scrollTo(table->model()->index(99, 39));
    const int left = grid.cellRect(0, 39).left();
    // The last column must be in view now, or the comparisons below would prove nothing.
    ASSERT_LT(left, grid.width());

    clickHeader(39);
    QCoreApplication::processEvents();
    EXPECT_EQ(grid.cellRect(0, 39).left(), left);
    EXPECT_EQ(table->rowAt(0), 0);

    grid.showResult(page(), {});
    QCoreApplication::processEvents();
    EXPECT_EQ(grid.cellRect(0, 39).left(), left);
}

TEST_F(GridTest, TellsTheResultsOwnCellAfterSortingAndMovingColumns)
{
    QStringList calls;
    // Serves callbacks with and without a column. For those without, the 0 at the end is just the
    // default, as in "select 2 0".
    const auto note = [&](const char *name) {
        return [&calls, name](qsizetype row, int column = 0) {
            calls.append(QString("%1 %2 %3").arg(name).arg(row).arg(column));
        };
    };
    grid.onRowSelected = note("select");
    grid.onCellDoubleClick = note("edit");
    // Returning true claims the double click. In column 2 the edit callback is therefore not
    // called, while in column 1 it follows the inspection once editing has started.
    grid.onCellInspect = [&](qsizetype row, int column) {
        note("inspect")(row, column);
        return column == 2;
    };
    clickHeader(1);
    ASSERT_TRUE(comesToShow(0, "3,2,4,1"));
    header->moveSection(1, 0);
    // Sorting has brought the result's row 2 to the top and the move has brought column 1 to the
    // left, so this cell lies in the corner of the viewport.
    EXPECT_EQ(grid.cellRect(2, 1).topLeft(), table->viewport()->mapTo(&grid, QPoint()));

    doubleClick(2, 1);
    // Taking the calls out with exchange lets the next check start from an empty list.
    EXPECT_THAT(std::exchange(calls, {}), ElementsAre("select 2 0", "inspect 2 1"));
    startEditing();
    doubleClick(2, 1);
    doubleClick(2, 2);
    EXPECT_THAT(std::exchange(calls, {}), ElementsAre("inspect 2 1", "edit 2 1", "inspect 2 2"));

    click(0, 1, Qt::ControlModifier);
    EXPECT_THAT(grid.selectedRows(), ElementsAre(0, 2));
    // Before this is set, a Ctrl+click adds its row to the selection. Afterwards the click goes to
    // the callback and the selection stays as it was.
    grid.onCellCommandClick = note("follow");
    click(3, 1, Qt::ControlModifier);
    EXPECT_THAT(calls, ElementsAre("select 0 0", "follow 3 1"));
    EXPECT_THAT(grid.selectedRows(), ElementsAre(0, 2));

    click(1, 0);
    // On the screen the rows stand as 2, 1, 3, 0, so one step down from row 1 adds row 3 and not
    // row 2. selectedRows lists them in the order of the result.
    QTest::keyClick(table, Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_THAT(grid.selectedRows(), ElementsAre(1, 3));
    EXPECT_TRUE(dispatchCommand(Command::selectAll));
    EXPECT_THAT(grid.selectedRows(), ElementsAre(0, 1, 2, 3));
}

TEST_F(GridTest, SelectsTheRowOfTheCursorHoweverThatMoves)
{
    qsizetype told = -1;
    grid.onRowSelected = [&told](qsizetype row) { told = row; };
    // Returns the key press as a function, because the table of steps below is filled before any
    // step runs. It copies its arguments for the same reason.
    const auto hit = [this](Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::ControlModifier) {
        return [=, this] { QTest::keyClick(table, key, modifiers); };
    };
    // The pointer passes over each row on its way, as a hand would move it.
    const auto drag = [this](qsizetype from, qsizetype to) {
        QTest::mousePress(table->viewport(), Qt::LeftButton, {}, centreOf(from, 1));
        for (qsizetype row = from; row <= to; ++row)
            QTest::mouseMove(table->viewport(), centreOf(row, 1));
        QTest::mouseRelease(table->viewport(), Qt::LeftButton, {}, centreOf(to, 1));
    };
    const auto clickAt = [this](int x, int y) {
        return [=, this] { QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, { x, y }); };
    };
    const QPoint last = centreOf(3, 0);
    // Each step starts from what the one before has left. After the drag over rows 0 to 2, a
    // Ctrl+click takes row 2 away and the cursor falls back to row 0, which is still selected. A
    // click below the rows changes nothing, whereas one to the right of the cells selects their
    // row.
    const struct {
        const char *name;
        std::function<void()> move;
        QList<qsizetype> selected;
        int cursor;
    } steps[] {
        { "click", [this] { click(1, 0); }, { 1 }, 1 },
        { "Ctrl+End", hit(Qt::Key_End), { 3 }, 3 },
        { "Ctrl+Up", hit(Qt::Key_Up), { 2 }, 2 },
        { "Ctrl+Home", hit(Qt::Key_Home), { 0 }, 0 },
        { "Ctrl+Shift+End", hit(Qt::Key_End, Qt::ControlModifier | Qt::ShiftModifier), { 0, 1, 2, 3 }, 3 },
        { "drag", [&] { drag(0, 2); }, { 0, 1, 2 }, 2 },
        { "Ctrl+click takes it away", [this] { click(2, 0, Qt::ControlModifier); }, { 0, 1 }, 0 },
        { "Ctrl+right click",
          [this] { QTest::mouseClick(table->viewport(), Qt::RightButton, Qt::ControlModifier, centreOf(2, 0)); },
          { 2 },
          2 },
        { "click below the rows", clickAt(last.x(), 2 * last.y()), { 2 }, 2 },
        { "click beside the row's cells", clickAt(header->length() + 20, last.y()), { 3 }, 3 },
    };
    for (const auto &[name, move, selected, cursor] : steps) {
        move();
        EXPECT_EQ(grid.selectedRows(), selected) << name;
        EXPECT_EQ(table->currentIndex().row(), cursor) << name;
        // The callback must tell the row of the cursor, also where several rows are selected or
        // one was just taken away.
        EXPECT_EQ(told, cursor) << name;
    }
}

TEST_F(GridTest, FollowsSettingsAtOnceButCopiesThePlainValue)
{
    EXPECT_EQ(groundOf(1, 0), Color::alternatingRow);
    const int width = grid.cellRect(0, 2).width();
    settings().setValue(UserSettings::dataGridAlternatingRows, false);
    settings().setValue(UserSettings::nullDisplayStyle, NullDisplayStyle::bracketed);
    settings().setValue(UserSettings::dataGridFontSize, 20);
    EXPECT_EQ(groundOf(1, 0), Color::controlBackground);
    EXPECT_EQ(shownColumn(2), "glad,[NULL],sad,glad");
    // The larger font must make both the rows and the columns grow without a new result.
    EXPECT_GT(grid.cellRect(0, 0).height(), Metric::tableRow);
    EXPECT_GT(grid.cellRect(0, 2).width(), width);

    chooseMenuItem(openMenu(1, 2), "Copy Value");
    // The cell shows "[NULL]" by now, but the style is for display only and does not reach the
    // clipboard.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "NULL");
    click(3, 1);
    QTest::keyClick(table, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Mina");
}

TEST_F(GridTest, MenuOffersWhatTheCellAllows)
{
    EXPECT_EQ(itemsOf(openContextMenu(header->viewport(), { 10, 10 })), "Auto-Fit Columns;Reset Column Widths");
    EXPECT_EQ(itemsOf(openMenu(0, 0)), "Copy Value;Copy Special;-;Export Results...");

    qsizetype brought = -1;
    // The menu has this item only while the callback is set.
    grid.onBringRowToLocal = [&](qsizetype row) { brought = row; };
    chooseMenuItem(openMenu(3, 0), "Bring to Local…");
    EXPECT_EQ(brought, 3);

    startEditing().deleteRows({ 1 });
    // The part that rows 0 and others not marked as deleted have in common. The deleted row 1
    // loses its edit items and "Bring to Local…", and gets the undo instead.
    const QString common = "-;Copy Value;Copy Special;-;Bring to Local…;-;Export Results...;-;";
    EXPECT_EQ(itemsOf(openMenu(0, 0)), "Edit \"id\";Delete Row;" + common + "id: integer");
    EXPECT_EQ(itemsOf(openMenu(1, 0)), "Undo Delete Row;-;Copy Value;Copy Special;-;Export Results...;-;id: integer");
    // mood may be NULL, which the question mark after its type tells, so it offers "Set NULL"; id
    // does not.
    EXPECT_EQ(itemsOf(openMenu(0, 2)), "Edit \"mood\";Set NULL;Delete Row;" + common + "mood: mood?;[glad | sad]");
    savePictures(&grid, "grid-menu");

    ASSERT_TRUE(openMenu(0, 2));
    // A new result closes the open menu, whose items were made for a row of the old one.
    grid.showResult(people(), {});
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST_F(GridTest, EditsFromTheMenuHitTheirRowAndAreMarked)
{
    PendingChanges &changes = startEditing();
    clickHeader(1);
    ASSERT_TRUE(comesToShow(0, "3,2,4,1"));
    const QColor plain = groundOf(2, 2);

    chooseMenuItem(openMenu(2, 2), "Set NULL");
    // The change is recorded under the result's row 2 although that row is displayed first.
    EXPECT_EQ(changes.value(2, 2), V::null());
    // The rows appear as 2, 1, 3, 0: the first NULL is the new one, the second was there before.
    EXPECT_EQ(shownColumn(2), "NULL,NULL,glad,glad");
    const QColor edited = groundOf(2, 2);
    EXPECT_NE(edited, plain);
    // An edit marks its own cell and not the rest of the row.
    EXPECT_EQ(groundOf(2, 1), plain);

    changes.setValue(*changes.addRow(), 0, V::integer(5));
    // The row was added behind the grid's back, so it must be told to read the rows again.
    grid.reloadRows();
    EXPECT_EQ(shownColumn(0), "3,2,4,1,5");
    // An added row is marked throughout, also in columns that were given no value. It stands last
    // in spite of the sorting.
    EXPECT_EQ(groundOf(4, 1), edited);

    chooseMenuItem(openMenu(3, 0), "Delete Row");
    EXPECT_TRUE(changes.isRowDeleted(3));
    // A deleted row has a colour of its own, different from both the plain and the edited one.
    EXPECT_THAT(groundOf(3, 0), testing::Not(testing::AnyOf(plain, edited)));
    savePictures(&grid, "grid-editing");

    chooseMenuItem(openMenu(3, 0), "Undo Delete Row");
    chooseMenuItem(openMenu(4, 0), "Delete Row");
    EXPECT_EQ(groundOf(3, 0), plain);
    EXPECT_EQ(shownColumn(0), "3,2,4,1,5") << "until the commit";
}

TEST_F(GridTest, ShowsEveryKindOfValueAndDecodesLargeOnesAside)
{
    // Covers accents, wide characters, right-to-left script, a line break, an emoji and a text of
    // 1,048,576 letters.
    const QStringList customers { "Mina Okafor", "Emil Novák",          "田中 愛子",
                                  "نور حداد",    "a != b\nand more 😀", QString(1 << 20, 'x') };
    QList<QList<V>> rows;
    // The row number varies the values: the total halves with each row, paid is false in rows 0
    // and 3, the date is missing in rows 0 and 4, and the bytes grow by 1,048,576 a row, up to
    // 5,242,880 in the last.
    for (int row = 0; row < 6; ++row) {
        rows.append({ V::integer(48213 - row * 997), V::text(customers[row]), V::double_(1284.5 / (1 << row)),
                      V::boolean(row % 3), row % 4 ? V::date(*parseISO8601("2025-03-28T08:00:07Z")) : V::null(),
                      V::data(QByteArray(row << 20, 0)),
                      V::json(R"({"town": "Malmö", "express": true, "parcels": [1, 2, 3]})") });
    }
    grid.resize(1200, 260);
    grid.setColumnDefinitions(QList<ColumnDefinition>());
    grid.showResult(QueryResult::fromValues({ { "id", "int8" },
                                              { "customer", "text" },
                                              { "total", "numeric(10,2)" },
                                              { "paid", "bool" },
                                              { "placed_at", "timestamptz" },
                                              { "scan", "bytea" },
                                              { "shipping", "jsonb" } },
                                            rows),
                    "SELECT * FROM orders");
    EXPECT_EQ(table->columnWidth(1), 300);
    EXPECT_LT(table->columnWidth(5), 150); // nothing longer than "5242880 bytes" stands there
    // Only the empty value is expected at once. The full column is waited for, as the large values
    // are prepared aside.
    EXPECT_TRUE(shownColumn(5).startsWith("0 bytes,"));
    EXPECT_TRUE(comesToShow(5, "0 bytes,1048576 bytes,2097152 bytes,3145728 bytes,4194304 bytes,5242880 bytes"));
    grid.setFocus();
    // No value contains "ok" in this spelling, so the search must ignore case to find "Okafor".
    grid.search("ok");
    ASSERT_TRUE(eventually([this] { return !grid.selectedRows().isEmpty(); }));
    savePictures(&grid, "grid-values");
}
