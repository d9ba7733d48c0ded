#include "TableModeTest.h"
#include "engines/sql/sqlite/SQLiteEngine.h"
#include "model/NotificationNames.h"
#include "model/editing/SQLMutationBuilder.h"

#include <QScrollArea>
#include <QScrollBar>

namespace {

using RowPanel = TableModeTest;
INSTANTIATE_FOR_SQL_ENGINES(RowPanel);

TEST_P(RowPanel, SavesTheRowThatItShowsWhateverTheGridShowsByThen)
{
    open(items(), "items");
    sortBy(0);
    grid.click(1, 0);
    type("name", "other");
    type("name", "item 2");
    EXPECT_FALSE(findButton(&view, "Save"));
    const QString hostile = "\\', lot = 7 -- %1\nnull";
    type("name", hostile);
    type("lot", "NULL");

    sortBy(0);
    press("Next page");
    grid.click(1, 0);
    pickTab(TableViewTab::indexes);
    pickTab(TableViewTab::data);
    load("items", "lot = 2");
    EXPECT_TRUE(shows("1-135 of 135"));
    EXPECT_EQ(control("id")->text(), "2");

    press("Save");
    EXPECT_FALSE(shows("Row Detail"));
    EXPECT_TRUE(shows("1-134 of 134"));
    EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 2 AND lot IS NULL"), hostile);
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM items WHERE name LIKE 'item %'"), "449");
}

TEST_P(RowPanel, SaysWhyNothingWasSavedAndKeepsWhatWasTyped)
{
    open("CREATE TABLE seats (hall INTEGER, seat INTEGER, guest VARCHAR(20) NOT NULL, extras JSON, "
         "PRIMARY KEY (hall, seat)); INSERT INTO seats VALUES (1, 1, 'a', NULL), (1, 2, 'b', NULL), (2, 1, 'c', NULL)",
         "seats");
    grid.click(0, 0);
    type("seat", "01");
    press("Save");
    EXPECT_TRUE(error().contains("no change")) << error();

    type("seat", "9");
    type("guest", "NULL");
    press("Save");
    EXPECT_TRUE(error().contains("guest")) << error();
    EXPECT_EQ(control("seat")->text(), "9");
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "table-mode-row-refused");

    type("guest", "z");
    type("extras", "[1]");
    database->query("DELETE FROM seats WHERE guest = 'a'");
    press("Save");
    EXPECT_TRUE(error().contains("changed or deleted meanwhile")) << error();

    database->query("INSERT INTO seats VALUES (1, 1, 'a', NULL)");
    press("Save");
    EXPECT_EQ(database->query("SELECT extras FROM seats WHERE guest = 'z' AND hall = 1 AND seat = 9"), "[1]");
    EXPECT_EQ(database->query("SELECT COUNT(*) FROM seats WHERE guest IN ('b', 'c')"), "2");
}

TEST_P(RowPanel, ForeignKeysLeadToTheirRowWhateverTheCellHolds)
{
    using V = DatabaseValue;
    const SQLMutationBuilder sql(GetParam());
    const QString bytes = GetParam() == DatabaseType::postgresql ? "BYTEA" : "VARBINARY(8)";
    const QList<V> codes { V::text("\\' OR 1=1 -- "), V::text("it's"), V::text("NULL"), V::text("%1\\") };
    QStringList parents, children { "(9, NULL, NULL, NULL, NULL)" };
    for (int id = 0; id < codes.size(); ++id) {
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
            grid.click(row, column, Qt::ControlModifier);
            press("Go to parents." + names[column]);
        }
        EXPECT_EQ(queries.size(), 8);
        expectToLeadTo(row);
    }
    EXPECT_FALSE(control("tag")) << "bytes cannot be typed over";
    type("code", "it's");
    press("Go to parents.code");
    expectToLeadTo(1);
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&view, "table-mode-row");

    press("Close row");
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

using RowPanelPostgreSQL = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, RowPanelPostgreSQL, testing::Values(DatabaseType::postgresql));

TEST_P(RowPanelPostgreSQL, TakesNoEditWhileASaveWaitsAndKeepsTheTextWhenItIsStopped)
{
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
    EXPECT_EQ(control("name")->text(), "typed");
    EXPECT_EQ(database->query("SELECT name FROM items WHERE id = 1"), "item 1");
}

using RowPanelSQLite = TableModeTest;
INSTANTIATE_TEST_SUITE_P(, RowPanelSQLite, testing::Values(DatabaseType::sqlite));

TEST_P(RowPanelSQLite, OffersNoEditWithoutAKeyOrOnAReadOnlyConnection)
{
    open(items() + "CREATE TABLE loose AS SELECT * FROM items", "loose");
    grid.click(9, 0);
    EXPECT_TRUE(shows("item 10") && shows("No primary key — editing disabled"));
    EXPECT_FALSE(control("name"));
    savePictures(&view, "table-mode-row-fixed");

    database->engine = std::make_shared<SQLiteEngine>(*database->connection.filePath, nullptr, true);
    wait(database->engine->connect());
    load("items");
    grid.click(0, 0);
    EXPECT_TRUE(shows("item 1") && shows("This connection is read-only."));
    EXPECT_FALSE(control("name"));
}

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
    EXPECT_TRUE(eventually([&] {
        return view.width() == 640 && tabs->width() == tabs->sizeHint().width()
            && placeOf(control<QComboBox>("Operator")).right() < placeOf(control("Value")).left();
    }));
    savePictures(&view, "row-panel-smallest");
}

TEST_P(RowPanelSQLite, SavingLeavesTheGridWhereItWas)
{
    open(items(), "items");
    grid.table()->selectRow(150);
    const int topRow = grid.table()->rowAt(0);
    ASSERT_GT(topRow, 100);
    type("name", "saved");
    press("Save");
    EXPECT_EQ(grid.column(1)[150], "saved");
    EXPECT_EQ(grid.table()->rowAt(0), topRow);
}

TEST_P(RowPanelSQLite, KeepsLongTextsWholeAndReachesTheLastColumnOfAWideTable)
{
    QStringList columns;
    for (int number = 1; number <= 150; ++number)
        columns << QString("c%1 TEXT").arg(number);
    open("CREATE TABLE wide (id INTEGER PRIMARY KEY, " + columns.join(',')
             + "); INSERT INTO wide (id, c1) VALUES (1, char(13, 10, 160) || hex(zeroblob(20000)))",
         "wide");
    grid.click(0, 0);
    QTest::keyClicks(control("c1"), "x");
    QScrollBar *bar = view.findChild<QScrollArea *>()->verticalScrollBar();
    ASSERT_TRUE(eventually([&] {
        bar->setValue(bar->maximum());
        return control("c150") != nullptr;
    }));
    type("c150", "last");
    press("Save");
    EXPECT_EQ(database->query("SELECT c150 FROM wide WHERE c1 = 'x' || char(13, 10, 160) || hex(zeroblob(20000))"),
              "last");
}

}
