/*
 * Drives the table view with simulated clicks and keys and checks what the row panel then shows
 * and what the database holds. A test usually opens a table, clicks a row, types into its fields
 * and saves; database->query() reads the result back and also plays the other client where one is
 * needed. Text that is typed but unsaved belongs to its row, not to the grid, and has to outlive
 * sorting, paging and clicks on other rows. Where a test goes on while a save is still running, it
 * uses clickButton() instead of press().
 */
#include "TableModeTest.h"
#include "grid/DataGridViewController.h"
#include "inspectors/map/PostGISPopoverContent.h"
#include "model/NotificationNames.h"
#include "model/editing/SQLMutationBuilder.h"
#include "support/CuttingRelay.h"
#include "tablemode/LinesField.h"
#include "tablemode/row/RowDetailPanel.h"
#include "tablemode/row/RowEditors.h"
#include "ui/Commands.h"
#include "ui/feedback/ToastView.h"

#include <QApplication>
#include <QDialog>
#include <QScrollArea>
#include <QScrollBar>

namespace {

using RowPanel = TableModeTest;
INSTANTIATE_FOR_SQL_ENGINES(RowPanel);

using RowPanelOnServer = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, RowPanelOnServer, testing::Values(DatabaseType::postgresql, DatabaseType::mysql),
                         [](const auto &each) { return displayName(each.param).toStdString(); });

TEST_P(RowPanel, SavesTheRowThatItShowsWhateverTheGridShowsByThen)
{
    open(items(), "items");
    sortBy(0);
    grid.click(1, 0);
    type("name", "other");
    type("name", "item 2");
    EXPECT_FALSE(findButton(&view, "Save"));
    // Pasted into the statement unescaped, this would end the literal and set lot to 7. It also
    // carries a place for arg() and a line break.
    const QString hostile = "\\', lot = 7 -- %1\nnull";
    type("name", hostile);
    type("lot", "NULL");

    // The grid now goes on to other rows. The button for the unsaved row brings the draft of id 2
    // back, and neither the tabs nor a load with a filter may take it away.
    sortBy(0);
    press("Next page");
    grid.click(1, 0);
    press("1 unsaved row");
    pickTab(TableViewTab::indexes);
    pickTab(TableViewTab::data);
    load("items", "lot = 2");
    EXPECT_TRUE(shows("1-135 of 135"));
    EXPECT_EQ(control("id")->text(), "2");

    press("Save");
    EXPECT_FALSE(shows("Row Detail"));
    // With lot set to NULL the row no longer meets lot = 2, which leaves 134 of the 135.
    EXPECT_TRUE(shows("1-134 of 134"));
    EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 2 AND lot IS NULL"), hostile);
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM items WHERE name LIKE 'item %'"), "449");
}

TEST_P(RowPanel, EachRowKeepsWhatWasTypedIntoItUntilItIsSaved)
{
    open(items(), "items");
    sortBy(0);
    const auto openRow = [this](int row) {
        grid.click(row, 0);
        return control("id")->text();
    };
    openRow(0);
    type("name", "left");
    EXPECT_EQ(openRow(1), "2");
    EXPECT_EQ(control("name")->text(), "item 2");
    // The column name refuses NULL, so this save fails, and row 2 stays unsaved together with its
    // error.
    type("name", "NULL");
    press("Save");
    EXPECT_NE(error(), "");

    EXPECT_EQ(openRow(2), "3");
    EXPECT_EQ(error(), "") << "it was said of another row";
    type("name", "saved");
    press("Save");
    EXPECT_FALSE(shows("Row Detail"));
    savePictures(&view, "row-panel-unsaved");

    press("Next page");
    // A page has 200 rows, so the second starts with id 201. The button counts the unsaved rows
    // other than the one in the panel: two here, and one as soon as id 1 is shown.
    EXPECT_EQ(openRow(0), "201");
    press("2 unsaved rows");
    EXPECT_EQ(control("id")->text() + control("name")->text(), "1left");
    press("1 unsaved row");
    EXPECT_EQ(control("id")->text() + control("name")->text(), "2NULL");
    EXPECT_NE(error(), "");
    discardRow();
    press("Previous page");
    openRow(0);
    EXPECT_EQ(control("name")->text(), "left");
    press("Save");
    EXPECT_FALSE(view.holdsRowEdits());
    EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 1"), "left");
    EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 3"), "saved");
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM items WHERE name NOT LIKE 'item %'"), "2");
}

TEST_P(RowPanel, WhoIsAboutToWriteAFractionTypesOnWhenThePageArrives)
{
    open("CREATE TABLE t (id INTEGER PRIMARY KEY, weight DOUBLE PRECISION); INSERT INTO t VALUES (1, 3)", "t");
    grid.click(0, 0);
    control("weight")->setFocus();
    type("weight", "3."); // to SQLite still the same number
    // The refresh must leave text and cursor alone: in a field rewritten as "3" the next key would
    // give 35.
    view.refresh();
    settle();
    QTest::keyClick(control("weight"), Qt::Key_5);
    EXPECT_EQ(control("weight")->text(), "3.5");
}

TEST_P(RowPanel, ARowThatIsOpenedAgainBeforeTheGridHasItsNewValuesIsSavedToo)
{
    database.emplace(GetParam(), items());
    // This page is read once and never again, so in the second round it still says item 1 while
    // the table says first. RowEditors has to know of its own last save, or the difference would
    // look like a change by another client.
    const QueryResult shown = wait(database->engine->executeOwnQuery("SELECT * FROM items WHERE id = 1"));
    RowEditors rows;
    for (const QString &name : { "first", "second", "third" }) {
        rows.open({ describe("items"), shown, 0, *database->engine });
        rows.current()->setText(1, name);
        QCoro::waitFor(rows.current()->save(database->engine));
        EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 1"), name);
        rows.close();
    }
}

TEST_P(RowPanel, WhoWorksThroughAListFindsTheNextRowsWhereTheyLay)
{
    open(items(), "items");
    applyFilter("lot", "equals", "1");
    sortBy(1);
    // The ids as they lie now are the yardstick: a saved row keeps its place even when its lot no
    // longer passes the filter.
    const QStringList ids = grid.column(0);
    for (const int row : { 0, 1 }) {
        grid.click(row, 0);
        type("lot", "2");
        press("Save");
        EXPECT_EQ(grid.column(0), ids) << "the user is about to click on one";
        EXPECT_EQ(grid.column(2)[row], "2");
    }
    grid.click(2, 0);
    type("id", "999");
    press("Save");
    EXPECT_EQ(grid.column(0), ids.first(2) + QStringList("999") + ids.mid(3));
    view.findChild<DataGridViewController *>()->copyResults(ExportFormat::csv);
    // The count follows the filter, not the grid: the two rows that now have lot 2 are left out,
    // though they are still shown.
    EXPECT_TRUE(eventually([this] { return control<ToastView>("Copied 133 rows as CSV"); })) << "as the filter says";
    sortBy(1);
    EXPECT_FALSE(grid.column(0).contains(ids[0]) || grid.column(0).contains(ids[1]));
}

TEST_P(RowPanel, ARowWithANewKeyStaysWhereItLayBesideTheRowsOfOthers)
{
    open("CREATE TABLE parts (code VARCHAR(9), lot INT, price INT, PRIMARY KEY (code, lot));"
         "INSERT INTO parts VALUES ('A1', 1, 0), ('A2', 1, 0), ('A3', 1, 0), ('A4', 1, 0)",
         "parts");
    // B3 sorts behind A4 and A0 before A1, so a grid that placed the row by its key would move it
    // down in one round and up in the other. The comparison gives lot 1 for B3 and 0 for A0, so
    // the two A00 rows don't collide. They belong to another client and must not push the first
    // four along.
    for (const QString code : { "B3", "A0" }) {
        grid.click(2, 0);
        database->query("INSERT INTO parts VALUES ('A00', " + QString::number(code == "B3") + ", 0)");
        type("code", code);
        press("Save");
        EXPECT_EQ(grid.column(0).first(4), QStringList({ "A1", "A2", code, "A4" }));
    }
}

TEST_P(RowPanel, SavesByReturnAndByTheSaveCommand)
{
    open(items(), "items");
    sortBy(0);
    const std::function<void()> ways[] { [this] { QTest::keyClick(control("name"), Qt::Key_Return); },
                                         [] { EXPECT_TRUE(dispatchCommand(Command::save)); } };
    // The click raises row, so after the save it equals the number of rows named saved: 1, then 2.
    for (int row = 0; const auto &save : ways) {
        grid.click(row++, 0);
        control("name")->setFocus();
        EXPECT_FALSE(canDispatchCommand(Command::save));
        type("name", "saved");
        save();
        settle();
        EXPECT_EQ(database->query("SELECT COUNT(*) FROM items WHERE name = 'saved'"), QString::number(row));
    }
}

TEST_P(RowPanel, AValueWithLineBreaksHasAFieldForSeveralLines)
{
    open("CREATE TABLE notes (id INTEGER PRIMARY KEY, body TEXT); INSERT INTO notes VALUES (1, 'one\r\ntwo'), (2, "
         "'short')",
         "notes");
    grid.click(0, 0);
    auto *lines = control<LinesField>("body");
    ASSERT_TRUE(lines);
    lines->moveCursor(QTextCursor::End);
    // This break is stored as a single line feed, while the carriage return and line feed already
    // in the text have to stay as they were.
    QTest::keyClick(lines, Qt::Key_Return);
    QTest::keyClicks(lines, "three");
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "row-panel-lines");
    press("Save");
    EXPECT_EQ(database->query("SELECT body FROM notes WHERE id = 1"), "one\r\ntwo\nthree");
    grid.click(1, 0);
    EXPECT_FALSE(control<LinesField>("body"));
    // Focus by Tab selects the whole text, so Ctrl+End has to drop the selection before "er" can
    // be appended.
    control("body")->setFocus(Qt::TabFocusReason);
    QTest::keyClick(control("body"), Qt::Key_End, Qt::ControlModifier);
    QTest::keyClicks(control("body"), "er");
    EXPECT_EQ(control("body")->text(), "shorter");
}

TEST_P(RowPanel, TypingOverAValueWithLineBreaksReplacesAllOfIt)
{
    open("CREATE TABLE notes (id INTEGER PRIMARY KEY, body TEXT); INSERT INTO notes VALUES (1, '12 High Street\n'), "
         "(2, 'one\ntwo')",
         "notes");
    // The keys go to whichever widget has the focus, because typing over the text may replace the
    // field for several lines by a plain one in the middle of a word.
    const auto typeOver = [this](const QString &text) {
        control<LinesField>("body")->setFocus(Qt::TabFocusReason);
        QTest::keyClicks(QApplication::focusWidget(), text);
    };
    grid.click(0, 0);
    typeOver("7 New Lane");
    // The new text has no line break, so Return saves here instead of adding one.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_EQ(database->query("SELECT body FROM notes WHERE id = 1"), "7 New Lane");

    grid.click(1, 0);
    typeOver("three");
    // Shift+Return starts a second line. From then on plain Return adds a line too, which is why
    // the stored text ends in a break and Save has to be pressed.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return, Qt::ShiftModifier);
    QTest::keyClicks(QApplication::focusWidget(), "four");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    press("Save");
    EXPECT_EQ(database->query("SELECT body FROM notes WHERE id = 2"), "three\nfour\n");
}

TEST_P(RowPanel, LeavesRoomForADoubleClickOnACellThatItWouldCover)
{
    // Three cells of 60 letters push the JSON cell to the right, into the part of the view that
    // the panel would cover. The assertion below makes sure of that.
    const QString wide = '\'' + QString(60, 'w') + "', ";
    open("CREATE TABLE notes (a TEXT, b TEXT, c TEXT, body JSON); INSERT INTO notes VALUES (" + wide.repeated(3)
             + "'[1]')",
         "notes");
    const auto *table = view.findChild<QTableView *>();
    const QPoint place = table->viewport()->mapTo(&view, table->visualRect(table->model()->index(0, 3)).center());
    ASSERT_GT(place.x(), view.width() - 320);
    // The event goes to the window, not to the table, so it reaches whatever lies at that place. A
    // panel opened by the first click would take the second.
    QTest::mouseDClick(view.windowHandle(), Qt::LeftButton, {}, place);
    ASSERT_TRUE(QApplication::activePopupWidget());
    EXPECT_FALSE(shows("Row Detail"));
    QApplication::activePopupWidget()->close();
    EXPECT_TRUE(eventually([this] { return shows("Row Detail"); }));
}

TEST_P(RowPanel, ADoubleClickBesideTheCellsHitsNothingInThePanel)
{
    open(items(), "items");
    const QTableView *table = grid.table();
    const QPoint place = table->viewport()->mapTo(&view, QPoint(table->viewport()->width() - 100, 10));
    QCursor::setPos(view.mapToGlobal(place));
    QTest::mouseDClick(view.windowHandle(), Qt::LeftButton, {}, place);
    QCursor::setPos({}); // other tests click without it
    EXPECT_FALSE(shows("Row Detail"));
    EXPECT_TRUE(eventually([this] { return shows("Row Detail"); }));
}

TEST_P(RowPanel, SaysWhyNothingWasSavedAndKeepsWhatWasTyped)
{
    open("CREATE TABLE seats (hall INTEGER, seat INTEGER, guest VARCHAR(20) NOT NULL, extras JSON, "
         "PRIMARY KEY (hall, seat)); INSERT INTO seats VALUES (1, 1, 'a', NULL), (1, 2, 'b', NULL), (2, 1, 'c', NULL)",
         "seats");
    grid.click(0, 0);
    type("seat", "01");
    EXPECT_FALSE(shows("Save")) << "the same number is no change";

    type("seat", "9");
    type("guest", "NULL");
    // The place is taken before the save, because a banner that pushed the fields down would lead
    // the next click to another field.
    const QPoint place = control("guest")->mapTo(&view, QPoint());
    press("Save");
    EXPECT_TRUE(error().contains("guest")) << error();
    EXPECT_EQ(control("guest")->mapTo(&view, QPoint()), place);
    EXPECT_EQ(control("seat")->text(), "9");
    const QWidget *banner = control<ErrorBannerView>("Query error");
    // The banner's height has to reach what its text needs at this width, or the message would be
    // cut off.
    EXPECT_TRUE(eventually([banner] { return banner->height() >= banner->heightForWidth(banner->width()); }));
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "table-mode-row-refused");

    type("guest", "z");
    type("extras", "[1]");
    // The save will find no row under the old key (1, 1). It has to say so rather than take zero
    // changed rows for success.
    database->query("DELETE FROM seats WHERE guest = 'a'");
    press("Save");
    EXPECT_TRUE(error().contains("changed or deleted meanwhile")) << error();

    // With the row back, the kept draft can be saved as it is: it looks for seat 1 and writes seat
    // 9.
    database->query("INSERT INTO seats VALUES (1, 1, 'a', NULL)");
    press("Save");
    EXPECT_EQ(database->query("SELECT extras FROM seats WHERE guest = 'z' AND hall = 1 AND seat = 9"), "[1]");
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM seats WHERE guest IN ('b', 'c')"), "2");
}

TEST_P(RowPanelOnServer, ASaveWithoutAnAnswerIsNotCalledAFailureAndMayBeRepeated)
{
    open(items(), "items");
    CuttingRelay relay(database->connection.port);
    database->reconnectThrough(relay.port());
    load("items");
    grid.click(0, 0);
    type("name", "typed");
    // The COMMIT still reaches the server and only its answer is lost, so the row is changed
    // though the client can't know. The panel may claim neither success nor failure.
    relay.cutAt("COMMIT", CuttingRelay::LastWord::delivered);
    press("Save");
    EXPECT_TRUE(error().contains("It is not known whether the changes were saved")) << error();

    database->reconnectThrough(relay.port());
    view.setEngine(database->engine, describe("items"));
    settle();
    EXPECT_EQ(grid.column(1).value(0), "typed");
    // The table already holds "typed", so this save meets its own value instead of the old one.
    // That must not count as a change by another client.
    press("Save");
    EXPECT_FALSE(shows("Row Detail"));
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM items WHERE name = 'typed'"), "1");
}

TEST_P(RowPanel, AClickOnNullLetsTheTypedTextReplaceIt)
{
    open("CREATE TABLE seats (seat INTEGER PRIMARY KEY, guest VARCHAR(20)); INSERT INTO seats VALUES (1, NULL)",
         "seats");
    grid.click(0, 0);
    QLineEdit *guest = control("guest");
    QTest::mouseClick(guest, Qt::LeftButton);
    // NULL stands in the field as a word. Unless the click selects it, Ada would be typed into
    // that word.
    EXPECT_TRUE(eventually([guest] { return guest->hasSelectedText(); }));
    QTest::keyClicks(guest, "Ada");
    press("Save");
    EXPECT_EQ(database->query("SELECT guest FROM seats"), "Ada");
}

TEST_P(RowPanel, WritesIntoTheFieldWhoseHeadingWasClickedAndTheRowWhereTheCursorIs)
{
    open("CREATE TABLE seats (seat INTEGER PRIMARY KEY, guest VARCHAR(20), state VARCHAR(20));"
         "INSERT INTO seats VALUES (1, 'a', 'open'), (2, 'b', 'open'), (3, 'c', 'open')",
         "seats");
    grid.click(0, 0);
    control("guest")->setFocus();
    const QTableView *table = grid.table();
    // The click is 20 pixels right of the last column, so it hits the second row but no cell.
    // Ctrl+End then leads to the last row, and the panel has to follow to seat 3.
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                      { table->horizontalHeader()->length() + 20, table->rowViewportPosition(1) + 5 });
    QTest::keyClick(grid.table(), Qt::Key_End, Qt::ControlModifier);
    EXPECT_EQ(control("seat")->text(), "3");

    control("guest")->setFocus();
    const QWidget *field = control("state")->parentWidget();
    // The point lies in the heading, outside the edit. The click must take the focus from guest
    // and select the old text, since "paid" has to replace "open" and not join it.
    QTest::mouseClick(view.windowHandle(), Qt::LeftButton, {}, field->mapTo(&view, QPoint(14, 12)));
    QTest::keyClicks(QApplication::focusWidget(), "paid");
    press("Save");
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM seats WHERE seat = 3 AND guest = 'c' AND state = 'paid'"), "1");
}

TEST_P(RowPanel, ReadsAnEmptiedFieldAndTheWordNullAsACellDoes)
{
    open("CREATE TABLE kinds (id INTEGER PRIMARY KEY, n INTEGER, price DECIMAL(10, 2), due DATE, word VARCHAR(20), "
         "note VARCHAR(20)); INSERT INTO kinds VALUES (1, 5, 1.5, '2024-05-01', 'a', 'NULL'), (2, 5, 1.5, NULL, 'a', "
         "NULL)",
         "kinds");
    grid.click(1, 0);
    EXPECT_TRUE(control("note")->font().italic());
    type("due", "");
    EXPECT_FALSE(findButton(&view, "Save")) << "it was NULL before";
    grid.click(0, 0);
    EXPECT_FALSE(control("note")->font().italic()) << "a text that only reads so";
    savePictures(&view, "row-panel-null");

    // SQLite would keep 1,5 as a text in this column, so the refusal can't be left to the engine.
    // The stored price has to stay 1.5.
    type("price", "1,5");
    press("Save");
    EXPECT_NE(error(), "");
    EXPECT_EQ(database->query("SELECT price FROM kinds WHERE id = 1").toDouble(), 1.5);
    // An emptied number or date becomes NULL, but word can hold an empty text and gets that. The
    // untouched note keeps its four letters.
    for (const char *name : { "n", "price", "due", "word" })
        type(name, "");
    press("Save");
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM kinds WHERE id = 1 AND n IS NULL AND price IS NULL "
                              "AND due IS NULL AND word = '' AND note = 'NULL'"),
              "1")
        << error();
}

TEST_P(RowPanel, ShowsWhatAnotherClientHasWrittenMeanwhileInsteadOfOverwritingIt)
{
    open("CREATE TABLE seats (seat INTEGER PRIMARY KEY, guest VARCHAR(20)); INSERT INTO seats VALUES (1, 'a')",
         "seats");
    grid.click(0, 0);
    type("guest", "mine");
    database->query("UPDATE seats SET guest = 'theirs'");
    // The save compares the row with what the panel had loaded. On a difference it writes nothing,
    // names the other value and shows it in the grid, while the typed text stays. The second save
    // starts from "theirs" and therefore goes through.
    press("Save");
    EXPECT_TRUE(error().contains("changed meanwhile") && error().contains("\"guest\" holds theirs now")) << error();
    EXPECT_EQ(control("guest")->text(), "mine");
    EXPECT_EQ(grid.column(1), QStringList("theirs"));
    EXPECT_EQ(database->query("SELECT guest FROM seats"), "theirs");
    press("Save"); // in the knowledge of that
    EXPECT_EQ(database->query("SELECT guest FROM seats"), "mine");
}

TEST_P(RowPanel, ForeignKeysLeadToTheirRowWhateverTheCellHolds)
{
    using V = DatabaseValue;
    const SQLMutationBuilder sql(GetParam());
    const QString bytes = GetParam() == DatabaseType::postgresql ? "BYTEA" : "VARBINARY(8)";
    const QList<V> codes { V::text("\\' OR 1=1 -- "), V::text("it's"), V::text("NULL"), V::text("%1\\") };
    QStringList parents, children { "(9, NULL, NULL, NULL, NULL)" };
    for (int id = 0; id < codes.size(); ++id) {
        // For hall and day, id / 2 and id % 2 give the pairs (0, 01), (0, 02), (1, 01) and (1,
        // 02). Neither is unique alone, so a jump that used only one column of that key would find
        // two rows. The tag starts with a zero byte, so its length has to be given.
        const QStringList cells { QString::number(id), sql.literal(codes[id]),
                                  sql.literal(V::data(QByteArray("\0'", 2) + char(id))), QString::number(id / 2),
                                  QString("'2024-01-0%1'").arg(1 + id % 2) };
        parents << '(' + cells.join(',') + ')';
    }
    const QString columns = "id INTEGER PRIMARY KEY, code VARCHAR(20), tag " + bytes + ", hall INTEGER, due DATE, ";
    open("CREATE TABLE parents (" + columns + "UNIQUE (code), UNIQUE (tag), UNIQUE (hall, due));"
             + "CREATE TABLE children (" + columns
             + "FOREIGN KEY (code) REFERENCES parents (code), FOREIGN KEY (tag) REFERENCES parents (tag), "
               "FOREIGN KEY (hall, due) REFERENCES parents (hall, due));"
             + "INSERT INTO parents VALUES " + parents.join(',') + "; INSERT INTO children VALUES "
             + (parents + children).join(','),
         "children");
    sortBy(0);

    QStringList queries;
    QObject observer;
    // Both kinds of request are turned into SQL and collected, so that the test can run them
    // itself and see which row they find.
    notifications().observe(brindleRunSQL, &observer, [&](const RunSQLRequest &request) { queries << request.sql; });
    notifications().observe(brindleBrowseTable, &observer, [&](const BrowseTableRequest &request) {
        queries << "SELECT * FROM " + request.table.id() + " WHERE " + request.filter.value();
    });
    const auto expectToLeadTo = [&](int id) {
        for (const QString &query : std::exchange(queries, {})) {
            const QueryResult found = wait(database->engine->execute(query));
            ASSERT_EQ(found.rows->count(), 1) << query;
            EXPECT_EQ(found.value(0, 0), V::integer(id)) << query;
        }
    };
    const QStringList names { "id", "code", "tag", "hall", "due" };
    for (int row = 0; row < codes.size(); ++row) {
        grid.click(row, 0);
        for (int column = 1; column < names.size(); ++column) {
            // Each of the four foreign columns is followed twice, by a Ctrl+click on its cell and
            // by its button, which makes 8 requests for a row.
            grid.click(row, column, Qt::ControlModifier);
            press("Go to parents." + names[column]);
        }
        EXPECT_EQ(queries.size(), 8);
        expectToLeadTo(row);
    }
    EXPECT_EQ(control("tag")->text(), R"(\x002703)");
    // The panel shows id 3 here. The button follows what is typed, not what is stored, and "it's"
    // belongs to parent 1.
    type("code", "it's");
    press("Go to parents.code");
    expectToLeadTo(1);
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "table-mode-row");

    discardRow();
    // Row 4 is id 9, whose code is NULL, and the column id is no foreign key, so neither click may
    // send a request.
    grid.click(4, 1, Qt::ControlModifier);
    grid.click(0, 0, Qt::ControlModifier);
    grid.click(4, 0);
    EXPECT_FALSE(findButton(&view, "Go to parents.code")->isEnabled());
    EXPECT_EQ(queries, QStringList());
}

TEST_P(RowPanel, BringsARowToLocalOnlyWhereThatIsPossibleAndSomebodyDoesIt)
{
    open("CREATE TABLE pairs (a INTEGER, b INTEGER, PRIMARY KEY (a, b)); INSERT INTO pairs VALUES (1, 2), (3, 4)",
         "pairs");
    grid.click(0, 0);
    EXPECT_FALSE(findButton(&view, "Bring to Local…"));

    std::optional<SnapshotRoot> brought;
    view.onBringRowToLocal = [&brought](const SnapshotRoot &root) { brought = root; };
    TableInfo table = describe("pairs");
    // The key of the root follows the positions, which are swapped here: b comes first with 4,
    // then a with 3. A mix-up of places and names would give a the value of b.
    std::swap(table.columns[0].position, table.columns[1].position);
    view.loadTable(table, database->engine);
    settle();
    grid.click(1, 0);
    ASSERT_EQ(bool(findButton(&view, "Bring to Local…")), GetParam() == DatabaseType::postgresql);
    if (GetParam() != DatabaseType::postgresql)
        return;
    sortBy(0);
    sortBy(0);
    press("Bring to Local…");
    EXPECT_EQ(brought,
              (SnapshotRoot { { "public", "pairs" },
                              { { "b", DatabaseValue::integer(4) }, { "a", DatabaseValue::integer(3) } } }));
}

TEST_P(RowPanel, OffersNoEditWithoutAKeyOrInAReadOnlyFile)
{
    // CREATE TABLE AS copies the rows but not the primary key, so loose has nothing by which a
    // single row could be addressed.
    open(items() + "CREATE TABLE loose AS SELECT * FROM items", "loose");
    grid.click(9, 0);
    EXPECT_TRUE(shows("item 10") && shows("No primary key — editing disabled"));
    EXPECT_FALSE(control("name"));
    savePictures(&view, "table-mode-row-fixed");

    database->reconnectReadOnly();
    load("items");
    grid.click(0, 0);
    const bool isFile = GetParam() == DatabaseType::sqlite;
    EXPECT_EQ(shows("item 1") && shows("This connection is read-only."), isFile);
    EXPECT_EQ(control("name") == nullptr, isFile);
}

TEST_P(RowPanel, StoresWhatIsTypedAsTheValueThatShowsSo)
{
    // A type, a value to start with, and the one whose text is typed over it.
    using Column = std::tuple<QString, QString, QString>;
    // Many of these values would be spoiled by a detour through another type.
    // 12345678901234567890.0123456789 has more digits than a double holds, 18446744073709551615 is
    // the largest unsigned 64-bit number, and for ENUM('print', '1') the number 1 would mean the
    // first entry, print. An SQLite column without a type keeps what it is given, so 2 has to
    // arrive as a number and '007' as a text.
    const QMap<DatabaseType, QList<Column>> columnsOf {
        { DatabaseType::postgresql,
          { { "boolean", "true", "false" },
            { "numeric(30, 10)", "1", "12345678901234567890.0123456789" },
            { "real", "1", "0.1" },
            { "timestamptz", "now()", "'2024-05-01 12:30:00.123456+02'" },
            { "jsonb", "'[]'", R"('{"a": [1, "it''s"]}')" },
            { "geometry", "'POINT(0 0)'", "'SRID=4326;LINESTRING(13.4123456789 52.5, 2.35 48.85)'" },
            { "uuid", "gen_random_uuid()", "'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'" },
            { "timestamp", "now()", "'1999-12-31 23:59:59.5'" },
            { "date", "now()", "'2024-02-29'" },
            { "time", "'1:00'", "'12:30:01.25'" },
            { "interval", "'1 day'", "'1 year 2 hours'" },
            { "int[]", "'{}'", "'{1,NULL}'" },
            { "text[]", "'{}'", R"('{"a,b","c\\d"}')" },
            { "jsonb[]", "'{}'", R"('{"[1]"}')" },
            { "bit(4)", "'0000'", "'0101'" },
            { "bit(1)", "'0'", "'1'" },
            { "money", "1", "1234.5" },
            { "inet", "'::1'", "'10.0.0.1/8'" },
            { "point", "'(0,0)'", "'(1.5,2)'" },
            { "fingerprint", "'a'", "'007'" } } },
        { DatabaseType::mysql,
          { { "BOOLEAN", "true", "false" },
            { "DECIMAL(30, 10)", "1", "12345678901234567890.0123456789" },
            { "FLOAT", "1", "0.1" },
            { "DATETIME(6)", "now()", "'2024-05-01 12:30:00.123456'" },
            { "JSON", "'[]'", R"('{"a": [1, "it''s"]}')" },
            { "TIMESTAMP NULL", "now()", "'2024-05-01 12:30:00'" },
            { "DATE", "'2000-01-01'", "'2024-02-29'" },
            { "TIME(2)", "'1:00'", "'-112:30:01.25'" },
            { "YEAR", "2000", "2024" },
            { "BIGINT UNSIGNED", "1", "18446744073709551615" },
            { "BIT(4)", "0", "5" },
            { "BIT(1)", "0", "1" },
            { "ENUM('print', '1')", "'print'", "'1'" },
            { "SET('print', '1')", "'print'", "'1'" },
            { "TINYTEXT", "'a'", "'007'" } } },
        { DatabaseType::sqlite,
          { { "BOOLEAN", "1", "0" },
            { "REAL", "1", "0.1" },
            { "DATETIME", "'2000-01-01'", "'2024-05-01 12:30:00'" },
            { "DATE", "'2000-01-01'", "'2024-02-29'" },
            { "TIMESTAMP", "'2000-01-01'", "'2024-05-01T12:30:00+02:00'" },
            { "TIMESTAMP", "1", "1714566600" },
            { "JSON", "'[]'", R"('{"a": [1, "it''s"]}')" },
            { "TEXT", "1", "'007'" },
            { "", "1", "2" },
            { "", "1", "2.5" },
            { "", "'a'", "'007'" } } },
    };
    const QList<Column> columns = columnsOf[GetParam()];
    const bool isPostgreSQL = GetParam() == DatabaseType::postgresql;
    QString definitions, first, second;
    // Row 1 collects the start values and row 2 the wanted ones; row 3 stays NULL in all but its
    // id.
    for (int number = 1; const auto &[type, start, wanted] : columns) {
        definitions += QString(", c%1 ").arg(number++) + type;
        first += ", " + start;
        second += ", " + wanted;
    }
    open(QString(isPostgreSQL ? "CREATE EXTENSION postgis; CREATE DOMAIN fingerprint AS text;" : "")
             + "CREATE TABLE kinds (id INTEGER PRIMARY KEY" + definitions + "); INSERT INTO kinds VALUES (1" + first
             + "), (2" + second + "); INSERT INTO kinds (id) VALUES (3)",
         "kinds");
    sortBy(0);
    grid.click(1, 0);
    savePictures(&view, "table-mode-kinds-" + displayName(GetParam()));

    // The text that the panel shows for row 2 is typed into row 1 and saved, after which the
    // database must hold equal values in both. So c1 turns from true to false by way of whatever
    // text the panel shows for false.
    for (int number = 1; number <= columns.size(); ++number) {
        const QString name = QString("c%1").arg(number);
        grid.click(1, 0);
        const QString text = control(name) ? control(name)->text() : "";
        grid.click(0, 0);
        type(name, text);
        press("Save");
        const QueryResult stored = wait(database->engine->execute("SELECT " + name + " FROM kinds ORDER BY id"));
        EXPECT_EQ(stored.value(0, 0), stored.value(1, 0)) << std::get<0>(columns[number - 1]) << ": " << error();
        // After a refused save the panel is still open. Its draft is dropped, or it would be saved
        // again along with the next column.
        if (findButton(&view, "Close row"))
            discardRow();
    }

    if (isPostgreSQL) {
        // Column 6 is c6, the geometry, as id takes column 0.
        grid.table()->setCurrentIndex(grid.table()->model()->index(0, 6));
        QTest::keyClick(grid.table(), Qt::Key_Return);
        ASSERT_TRUE(QApplication::activePopupWidget());
        EXPECT_TRUE(QApplication::activePopupWidget()->findChild<PostGISPopoverContent *>());
        QApplication::activePopupWidget()->close();
    }
}

using RowPanelPostgreSQL = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, RowPanelPostgreSQL, testing::Values(DatabaseType::postgresql));

TEST_P(RowPanelPostgreSQL, KeepsAllThatWasTypedWhenASaveIsStopped)
{
    // The trigger holds an update for ten minutes, so within the test the save can only end by
    // being stopped.
    open(items()
             + "CREATE FUNCTION linger() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN PERFORM pg_sleep(600); END';"
               "CREATE TRIGGER linger BEFORE UPDATE ON items FOR EACH ROW EXECUTE FUNCTION linger()",
         "items");
    grid.click(0, 0);
    type("name", "typed");
    clickButton(&view, "Save");
    QTest::keyClicks(control("name"), "more");
    EXPECT_FALSE(findButton(&view, "Close row")->isEnabled());

    view.stop();
    settle();
    EXPECT_NE(error(), "");
    EXPECT_EQ(control("name")->text(), "typedmore");
    EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 1"), "item 1");
}

// The trigger holds an update back until go has a row. A test therefore ends the wait by an
// INSERT, and makes the next save wait again by a DELETE. Each round of the loop sees what others
// have committed since. The text ends without a semicolon.
constexpr auto savesOnceThereIsGo
    = "CREATE TABLE go (); CREATE FUNCTION linger() RETURNS trigger LANGUAGE plpgsql AS "
      "'BEGIN WHILE NOT EXISTS (SELECT FROM go) LOOP PERFORM pg_sleep(0.01); END LOOP; RETURN NEW; END';"
      "CREATE TRIGGER linger BEFORE UPDATE ON items FOR EACH ROW EXECUTE FUNCTION linger()";

TEST_P(RowPanelPostgreSQL, WhatIsTypedWhileASaveWaitsIsStillToBeSaved)
{
    open(items() + savesOnceThereIsGo, "items");
    sortBy(0);
    grid.click(0, 0);
    type("name", "typed");
    type("lot", "7");
    control("name")->setFocus();
    clickButton(&view, "Save");
    QTest::keyClicks(control("name"), " mo");
    // The running save writes 7. Once it is through, 1 is a change again and has to stay in the
    // field as one.
    type("lot", "1"); // as it was before
    database->query("INSERT INTO go DEFAULT VALUES");
    settle();
    EXPECT_EQ(database->query("SELECT name || lot FROM items WHERE id = 1"), "typed7");
    QTest::keyClicks(control("name"), "re");
    EXPECT_EQ(control("name")->text(), "typed more");
    EXPECT_EQ(control("lot")->text(), "1");

    // A second Return is for that.
    database->query("DELETE FROM go");
    QTest::keyClick(control("name"), Qt::Key_Return);
    // The first Return saves "typed more" with lot 1. The second comes while that one waits and
    // adds lot 2; what is typed into name after it belongs to neither.
    type("lot", "2");
    QTest::keyClick(control("lot"), Qt::Key_Return);
    type("name", "not yet who");
    database->query("INSERT INTO go DEFAULT VALUES");
    settle();
    EXPECT_EQ(database->query("SELECT name || lot FROM items WHERE id = 1"), "typed more2");
    EXPECT_EQ(control("name")->text(), "not yet who");

    // The next field stays for whoever has gone on to it, also where the row moves to another page.
    database->query("DELETE FROM go");
    grid.click(1, 0);
    // With id 900 the row sorts to the end of the table, beyond the page shown. The panel has to
    // stay open on it all the same.
    type("id", "900");
    type("name", "second");
    clickButton(&view, "Save");
    QTest::mouseClick(control("lot"), Qt::LeftButton);
    database->query("INSERT INTO go DEFAULT VALUES");
    settle();
    ASSERT_TRUE(shows("Row Detail"));
    EXPECT_TRUE(control("lot")->hasFocus());
    type("lot", "8");
    press("Save");
    EXPECT_FALSE(shows("Row Detail"));
    EXPECT_EQ(database->query("SELECT name || lot FROM items WHERE id = 900"), "second8");
}

TEST_P(RowPanelPostgreSQL, ARowThatIsPickedWhileOthersAreSavedTakesTextAtOnce)
{
    open(items() + savesOnceThereIsGo + ";ALTER TABLE items ADD UNIQUE (name)", "items");
    sortBy(0);
    // Mouse and keys go to the window, as from a person, so they reach whatever has the focus.
    // Letters lost while a field is rebuilt or disabled would show.
    const auto typeByHand = [this](const QString &text) {
        const QLineEdit *name = control("name");
        QTest::mouseClick(view.windowHandle(), Qt::LeftButton, {}, name->mapTo(&view, name->rect().center()));
        QTest::keyClick(view.windowHandle(), Qt::Key_A, Qt::ControlModifier);
        for (const QChar letter : text)
            QTest::keyClick(view.windowHandle(), letter.toLatin1());
    };
    // "item 9" is taken already, so the second save fails by the unique constraint. It must not
    // hold up the third, and the fourth is not sent.
    const QStringList names { "first", "item 9", "third", "fourth" };
    for (int row = 0; row < names.size(); ++row) {
        grid.click(row, 0);
        EXPECT_EQ(control("id")->text(), QString::number(row + 1));
        typeByHand(names[row]);
        if (names[row] != "fourth")
            QTest::keyClick(view.windowHandle(), Qt::Key_Return);
    }
    database->query("INSERT INTO go DEFAULT VALUES");
    settle();
    // Three saves have ended behind the open row without taking its text or its focus. The button
    // then leads to the one that failed, with its error.
    EXPECT_EQ(control("id")->text() + control("name")->text(), "4fourth");
    EXPECT_TRUE(QApplication::focusWidget() == control("name"));
    press("1 unsaved row");
    EXPECT_EQ(control("id")->text() + control("name")->text(), "2item 9");
    EXPECT_TRUE(error().contains("unique")) << error();
    EXPECT_EQ(database->query("SELECT string_agg(name, ',' ORDER BY id) FROM items WHERE id < 5"),
              "first,item 2,third,item 4");
}

TEST_P(RowPanelPostgreSQL, RowsWithNewKeysThatAreSavedAtOnceStayWhereTheyLay)
{
    open(items() + savesOnceThereIsGo, "items");
    // Id 1 becomes 0 and id 2 becomes 1. The second update can only succeed once the first has
    // freed that key, so the saves must run in the order of the clicks.
    for (const int row : { 0, 1 }) {
        grid.click(row, 0);
        type("id", QString::number(row)); // the second one gets what was the first one's
        clickButton(&view, "Save");
    }
    // The trigger acts on updates only, so the other client's row gets in at once. Read anew and
    // sorted by id, the grid would start with -1.
    database->query("INSERT INTO items VALUES (-1, 'theirs'); INSERT INTO go DEFAULT VALUES");
    settle();
    EXPECT_EQ(grid.column(0).first(3), QStringList({ "0", "1", "3" }));
}

TEST_P(RowPanelPostgreSQL, ARowThatIsClickedAgainDuringItsSaveStaysOpenWhereItLies)
{
    open(items() + savesOnceThereIsGo, "items");
    sortBy(1);
    const auto clickTopRow = [this] {
        const QWidget *rows = grid.table()->viewport();
        QTest::mouseClick(view.windowHandle(), Qt::LeftButton, {}, rows->mapTo(&view, QPoint(20, 10)));
        EXPECT_EQ(control("id")->text(), "1");
    };
    clickTopRow();
    // The grid is sorted by name, and "very last" sorts behind the names that start with "item",
    // so rows read anew would carry this one away from the place just clicked.
    type("name", "very last");
    QTest::keyClick(control("name"), Qt::Key_Return);
    clickTopRow();
    database->query("INSERT INTO go DEFAULT VALUES");
    settle();
    EXPECT_EQ(grid.column(0).first(), "1");
    ASSERT_TRUE(shows("Row Detail")) << "the next click is meant for one of its fields";
    EXPECT_EQ(control("id")->text() + control("name")->text(), "1very last");
}

using RowPanelSQLite = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, RowPanelSQLite, testing::Values(DatabaseType::sqlite));

TEST_P(RowPanelSQLite, LeavesRoomForTheFiltersAndTheFooterInTheSmallestWindow)
{
    view.resize(640, 480);
    open(items(), "items");
    addFilter("name", "contains", "1");
    grid.click(0, 0);
    ASSERT_TRUE(control("name"));
    const auto placeOf
        = [this](const QWidget *widget) { return QRect(widget->mapTo(&view, QPoint()), widget->size()); };
    const auto *tabs = view.findChild<SegmentedPicker *>();
    // A width of 640 shows that no content has forced the view wider. The tabs must have their
    // full width, and the operator must end before the value begins.
    EXPECT_TRUE(eventually([&] {
        return view.width() == 640 && tabs->width() == tabs->sizeHint().width()
            && placeOf(control<QComboBox>("Operator")).right() < placeOf(control("Value")).left();
    }));
    savePictures(&view, "row-panel-smallest");
}

TEST_P(RowPanelSQLite, WhatIsTypedIntoARowThatATriggerTakesAwayReachesNoOtherRow)
{
    open(items() + "CREATE TRIGGER archive AFTER UPDATE ON items BEGIN DELETE FROM items WHERE id = new.id; END",
         "items");
    sortBy(0);
    grid.click(0, 0);
    type("name", "done");
    clickButton(&view, "Save");
    // The first save makes the trigger delete row 1, which leaves 449 of 450. Were lot 77 then
    // saved into another row, the trigger would delete that one too and leave 448.
    type("lot", "77");
    settle();
    if (shows("Row Detail"))
        press("Save");
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM items"), "449");
}

TEST_P(RowPanelSQLite, ARefusalDoesNotCoverTheFieldThatItIsAbout)
{
    QStringList columns;
    for (int number = 1; number <= 12; ++number)
        columns << QString("c%1 TEXT NOT NULL DEFAULT 'a'").arg(number);
    open("CREATE TABLE wide (id INTEGER PRIMARY KEY, " + columns.join(',') + "); INSERT INTO wide (id) VALUES (1)",
         "wide");
    grid.click(0, 0);
    const auto placeOf
        = [this](const QWidget *widget) { return QRect(widget->mapTo(&view, QPoint()), widget->size()); };
    const QRect room = placeOf(view.findChild<QScrollArea *>()->viewport());
    for (int number = 1; number <= 12; ++number) {
        QLineEdit *field = control(QString("c%1").arg(number));
        const QRect place = placeOf(field);
        // Fields below the visible part would need scrolling before they could be compared with
        // the banner, so the loop ends at the first of them.
        if (!room.contains(place))
            break;
        field->setFocus();
        type(field->accessibleName(), "NULL");
        press("Save");
        const QWidget *banner = control<ErrorBannerView>("Query error");
        ASSERT_TRUE(banner);
        EXPECT_TRUE(eventually([&] { return !placeOf(banner).intersects(place); })) << number;
        EXPECT_EQ(placeOf(field).topLeft(), place.topLeft());
        // This is the stored value, so the draft holds no change when the next field is tried.
        type(field->accessibleName(), "a");
    }
}

TEST_P(RowPanelSQLite, SavingLeavesTheGridWhereItWas)
{
    open(items(), "items");
    grid.table()->selectRow(150);
    const int topRow = grid.table()->rowAt(0);
    // A top row beyond 100 proves that the grid has been scrolled; otherwise the comparison after
    // the save would show nothing.
    ASSERT_GT(topRow, 100);
    type("name", "saved");
    press("Save");
    EXPECT_EQ(grid.column(1)[150], "saved");
    EXPECT_EQ(grid.table()->rowAt(0), topRow);
    QTest::keyClick(grid.table(), Qt::Key_Down);
    EXPECT_EQ(grid.table()->currentIndex().row(), 151);
}

TEST_P(RowPanelSQLite, KeepsLongTextsWholeAndReachesTheLastColumnOfAWideTable)
{
    QStringList columns;
    for (int number = 1; number <= 150; ++number)
        columns << QString("c%1 TEXT").arg(number);
    // c1 starts with a carriage return, a line feed and a no-break space. 40,000 zeros follow, as
    // hex() gives two digits for each of the 20,000 bytes. Text widgets tend to alter the first
    // three characters, and the WHERE below finds the row only if nothing but the typed x has
    // changed.
    open("CREATE TABLE wide (id INTEGER PRIMARY KEY, " + columns.join(',')
             + "); INSERT INTO wide (id, c1) VALUES (1, char(13, 10, 160) || hex(zeroblob(20000)))",
         "wide");
    grid.click(0, 0);
    QTest::keyClicks(control<LinesField>("c1"), "x");
    QScrollBar *bar = view.findChild<QScrollArea *>()->verticalScrollBar();
    // The field for c150 may not exist until the panel is scrolled down to it. The range can grow
    // on the way, so each try sets the bar to its new end.
    ASSERT_TRUE(eventually([&] {
        bar->setValue(bar->maximum());
        return control("c150") != nullptr;
    }));
    type("c150", "last");
    press("Save");
    EXPECT_EQ(database->query("SELECT c150 FROM wide WHERE c1 = 'x' || char(13, 10, 160) || hex(zeroblob(20000))"),
              "last");
}

/// Decoding 5 MB takes tens of milliseconds, and the panel follows the arrow keys through the rows.
TEST(RowPanelValues, AreDecodedOnce)
{
    static int decodings;
    const ColumnFormat counting { [](std::string_view bytes) {
        ++decodings;
        return ColumnFormat::text.decode(bytes);
    } };
    // The page is made by hand and holds a row that the table doesn't have; the database supplies
    // only the description of notes.
    const auto rows = ResultRows::create({ ColumnFormat::integer, counting });
    rows->append(std::array<std::string_view, 2> { "1", "a long document" });
    const QueryResult page { .columns = { { "id", "integer", 0 }, { "body", "text", 1 } }, .rows = rows };
    const SQLTestDatabase database(DatabaseType::sqlite, "CREATE TABLE notes (id INTEGER PRIMARY KEY, body TEXT)");
    const TableInfo notes = *wait(database.engine->fetchSchema()).find(database.schema(), "notes");

    RowEditors editors;
    const RowDetailPanel panel(&editors);
    // The panel exists before the row is opened, so whatever it reads to fill its fields has to
    // share the one decoding counted here.
    editors.open(RowDraft(notes, page, 0, *database.engine));
    EXPECT_EQ(decodings, 1);
    EXPECT_EQ(editors.current()->draft().text(1), "a long document");
}

}
