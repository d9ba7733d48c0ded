/*
 * Checks how rows are sorted, from the comparison of single values up to clicks on the header, and
 * how long work is stopped. RowOrder gives for each position the row that belongs there and leaves
 * the result as it is. The grid sorts in the background unless a host has set onSortChanged, in
 * which case it only reports the wanted sorts. Tests that stop work use an endless result, so that
 * nothing can end by itself.
 */
#include "grid/GridTest.h"
#include "grid/sorting/RowOrder.h"

using V = DatabaseValue;
using testing::ElementsAre;

TEST(RowOrder, SortsEveryKindOfValueWithNullsLast)
{
    const auto day = [](const char *date) { return V::date(*parseISO8601(QString(date) + "T00:00:00Z")); };
    // 9007199254740993 is 2 to the power of 53 plus 1, which a double cannot hold. Numeric values
    // come as text and as doubles in one column. Text ignores case and does not read digits as
    // numbers, so "10" precedes "9". In a mixed column numbers come first, then booleans, text and
    // binary data.
    const std::pair<QString, QList<V>> ascendingColumns[] {
        { "int8",
          { V::integer(-10), V::integer(-9), V::integer(2), V::integer(10), V::integer(9007199254740992),
            V::integer(9007199254740993) } },
        { "float8",
          { V::double_(-INFINITY), V::double_(-0.5), V::integer(0), V::double_(1e-9), V::integer(3),
            V::double_(NAN) } },
        { "numeric(30,20)",
          { V::text("-1.00000000000000000002"), V::text("-1.00000000000000000001"), V::double_(-1),
            V::text("9.99999999999999999999"), V::double_(10), V::text("10.00000000000000000001") } },
        { "text",
          { V::text(""), V::text("10"), V::text("9"), V::text("apple"), V::text("Banana"), V::text("customer number a"),
            V::text("Customer Number B"), V::text("customer number b2") } },
        { "text", { V::text("https://"), V::text("https://a"), V::text("https://B"), V::text("https://b/c") } },
        { "date", { day("1901-01-01"), day("1969-12-31"), day("2024-05-01") } },
        { "any", { V::integer(5), V::boolean(false), V::boolean(true), V::text("a"), V::data("A"), V::data("a") } },
    };
    for (const auto &[type, ascending] : ascendingColumns) {
        for (const SortDirection direction : { SortDirection::ascending, SortDirection::descending }) {
            // They arrive the wrong way round, after a NULL.
            QList<QList<V>> rows;
            // Inserting at 0 reverses the list for the ascending sort, and appending keeps it for
            // the descending one.
            for (const V &value : ascending)
                rows.insert(direction == SortDirection::ascending ? 0 : rows.size(), QList { value });
            rows.prepend({ V::null() });
            const QueryResult result = QueryResult::fromValues({ { "value", type } }, rows);

            WorkProgress progress;
            const RowOrder order = RowOrder::sorted(*result.rows, { { result.columns[0], direction } }, progress);
            // The NULL is row 0 and must end up last in both directions. Three dates make four
            // rows, so position 0 holds row 3 and position 3 the NULL.
            for (qsizetype position = 0; position < rows.size(); ++position)
                EXPECT_EQ(order.rowAt(position), rows.size() - 1 - position) << type << int(direction);
        }
    }
}

TEST_F(GridTest, SortsItsOwnRowsStablyAndKeepsEarlierKeysBehind)
{
    clickHeader(2);
    EXPECT_TRUE(comesToShow(0, "1,4,3,2"));
    // A second click reverses the moods, but the tied rows 1 and 4 keep their order and the NULL
    // stays last.
    clickHeader(2);
    EXPECT_TRUE(comesToShow(0, "3,1,4,2"));
    clickHeader(1);
    EXPECT_TRUE(comesToShow(1, "Aiko,emil,Mina,Noor"));
    // The new key starts ascending, and the name sort before it decides the tie: Mina comes before
    // Noor.
    clickHeader(2);
    EXPECT_TRUE(comesToShow(1, "Mina,Noor,Aiko,emil"));
    // Sorting moves what is shown, not the rows of the result.
    EXPECT_EQ(grid.queryResult()->value(0, 1), V::text("Noor"));

    // The same query keeps its sorts, while a different one drops them. Afterwards the tie is 1,4
    // as loaded and no longer 4,1 by name.
    grid.showResult(people(), "SELECT *\nFROM people");
    EXPECT_TRUE(comesToShow(1, "Mina,Noor,Aiko,emil"));
    grid.showResult(people(), "SELECT * FROM people ORDER BY id");
    clickHeader(2);
    EXPECT_TRUE(comesToShow(0, "1,4,3,2"));
}

TEST_F(GridTest, LeavesSortingToAHostThatWantsIt)
{
    using enum SortDirection;
    QList<ColumnSort> sorts;
    grid.onSortChanged = [&](const QList<ColumnSort> &clicked) { sorts = clicked; };
    // Sent to the window, 10 pixels above the first cell and so onto the header. A double click
    // counts as two clicks, which is why name ends up descending.
    QTest::mouseDClick(grid.windowHandle(), Qt::LeftButton, {}, grid.cellRect(0, 1).topLeft() + QPoint(30, -10));
    // With a host that sorts, another query text does not drop the sorts: id goes in front and
    // name stays behind it.
    grid.showResult(people(), "the next page");
    clickHeader(0);
    EXPECT_THAT(sorts,
                ElementsAre(ColumnSort { "id", ascending, NullOrder::last },
                            ColumnSort { "name", descending, NullOrder::last }));

    grid.resetSorts();
    clickHeader(1);
    EXPECT_THAT(sorts, ElementsAre(ColumnSort { "name", ascending, NullOrder::last }));
    // Lets any sorting of the grid's own finish and arrive, so that the loaded order below is
    // proof that none took place.
    QThreadPool::globalInstance()->waitForDone();
    QCoreApplication::processEvents();
    EXPECT_EQ(shownColumn(0), "1,2,3,4");
}

TEST_F(GridTest, LongWorkShowsItselfAndCanBeStopped)
{
    grid.showResult(endlessResult(), {});
    const std::pair<QString, std::function<void()>> works[] {
        { "Sorting…", [this] { clickHeader(0); } },
        { "Searching…", [this] { grid.search("x"); } },
        { "Copying…", [this] { grid.copyResults(ExportFormat::csv); } },
    };
    for (const auto &[title, start] : works) {
        start();
        ASSERT_TRUE(eventually([&] { return visibleTexts(&grid).contains(title); })) << title;
        if (title == "Sorting…")
            savePictures(&grid, "grid-sorting");
        clickButton(&grid, "Stop");
        // The title must go at once, even if the worker needs longer to notice the stop.
        EXPECT_FALSE(visibleTexts(&grid).contains(title));
        // The pool must be empty before the next work starts, so that each is checked alone.
        EXPECT_TRUE(QThreadPool::globalInstance()->waitForDone(60'000)) << title;
    }
}

TEST_F(GridTest, AGridThatGoesEndsItsWork)
{
    auto other = std::make_unique<DataGridViewController>();
    other->showResult(endlessResult(), {});
    // This grid is never shown, so the header's signal is emitted directly instead of clicking on
    // it.
    emit other->findChild<QTableView *>()->horizontalHeader()->sectionClicked(0);
    other->search("x");
    other->copyResults(ExportFormat::csv);
    other.reset();
    // The work has no end of its own, so the pool runs empty only if destroying the grid has
    // stopped it.
    EXPECT_TRUE(QThreadPool::globalInstance()->waitForDone(60'000));
}
