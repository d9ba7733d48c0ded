/*
 * Checks the search for text in cells, first CellMatches by itself and then through the grid.
 * CellMatches collects the matching cells of a set of rows and walks them in order, round the
 * ends. The grid searches in the background and reports by the searchChanged signal, so its tests
 * wait for a total before they step through the matches.
 */
#include "grid/GridTest.h"
#include "grid/search/CellMatches.h"

#include <QSignalSpy>

using V = DatabaseValue;
using testing::ElementsAre;

TEST(CellMatches, LookIntoValuesWhateverTheirCase)
{
    const QueryResult result = QueryResult::fromValues({ { "value" } },
                                                       { { V::text("Émile ZOLA") },
                                                         { V::null() },
                                                         { V::boolean(true) },
                                                         { V::double_(12.5) },
                                                         { V::integer(125) },
                                                         { V::json('"' + QString(300, ' ') + "deep\"") },
                                                         { V::data("zola") },
                                                         { V::date(*parseISO8601("2024-01-02T03:04:05Z")) } });
    // A NULL is not found by its name, and a boolean is found as true, not as yes. Binary data is
    // found by its description, "4 bytes", and not by its content, which is why "zola" gives row 0
    // alone. A date is searched in its ISO form, and "deep" lies behind 300 spaces.
    const std::pair<QString, QList<int>> cases[] {
        { "zola", { 0 } },  { "éMILE", { 0 } }, { "null", {} },       { "yes", {} },      { "TRUE", { 2 } },
        { "12", { 3, 4 } }, { "deep", { 5 } },  { "4 bytes", { 6 } }, { "02t03", { 7 } },
    };
    for (const auto &[query, expected] : cases) {
        WorkProgress progress;
        const CellMatches matches = CellMatches::find({ query, result.rows }, progress);
        QList<int> rows;
        for (int row = 0; row < result.rowCount; ++row) {
            if (matches.contains({ row, 0 }))
                rows.append(row);
        }
        EXPECT_EQ(rows, expected) << query;
    }
}

TEST(CellMatches, AreWalkedInOrderAcrossBatches)
{
    QList<QList<V>> rows(5000, QList<V>(3, V::text("hay")));
    // In order of row, then column. The last cell of row 1023 and the first of row 1024 are direct
    // neighbours, so a seam between batches there must neither lose nor swap them.
    const QList<CellLocation> needles { { 21, 0 }, { 21, 1 }, { 1023, 2 }, { 1024, 0 }, { 4999, 2 } };
    // The rows begin as shared copies of one list; writing to one detaches it, so the others keep
    // their hay.
    for (const auto &[row, column] : needles)
        rows[row][column] = V::text("a needle");
    WorkProgress progress;
    const auto matches = CellMatches::find({ "needle", QueryResult::fromValues({ {}, {}, {} }, rows).rows }, progress);

    EXPECT_EQ(matches.count(), needles.size());
    EXPECT_EQ(matches.first(), needles.first());
    for (qsizetype index = 0; index < needles.size(); ++index) {
        // The remainder leads from the last needle back to the first, so the loop also checks the
        // wrap in both directions.
        const CellLocation next = needles[(index + 1) % needles.size()];
        EXPECT_EQ(matches.after(needles[index]), next);
        EXPECT_EQ(matches.before(next), needles[index]);
    }
}

class GridSearchTest : public GridTest {
protected:
    bool comesToCount(qsizetype total)
    {
        // Each answer carries the total first and the current match, counted from 1, second. Only
        // the latest counts, and last() must not be called on an empty list.
        return eventually([&] { return !answers.isEmpty() && answers.last()[0] == total; });
    }

    QSignalSpy answers { &grid, &DataGridViewController::searchChanged };
};

TEST_F(GridSearchTest, StepsThroughMarkedMatchesAndWrapsAround)
{
    // Taken before the search. Row 2 matches but is not selected at first, so a change of its
    // colour comes from the mark alone.
    const QColor plain = groundOf(2, 2);
    grid.search("AD");
    ASSERT_TRUE(comesToCount(3));
    EXPECT_EQ(answers.last()[1], 1);
    EXPECT_THAT(grid.selectedRows(), ElementsAre(0));
    EXPECT_NE(groundOf(2, 2), plain);

    // From the first of glad, sad and glad in rows 0, 2 and 3, a step back wraps to the third.
    EXPECT_EQ(grid.previousSearchMatch(), 3);
    EXPECT_THAT(grid.selectedRows(), ElementsAre(3));
    EXPECT_EQ(grid.nextSearchMatch(), 1);
    EXPECT_EQ(grid.nextSearchMatch(), 2);
    EXPECT_THAT(grid.selectedRows(), ElementsAre(2));

    grid.search({});
    // Row 2 is still selected from the last step, and that would colour it too.
    grid.clearSelection();
    EXPECT_EQ(grid.nextSearchMatch(), 0);
    EXPECT_EQ(groundOf(2, 2), plain);
}

TEST_F(GridSearchTest, FollowsEditsOrderAndPagesWithoutSelecting)
{
    PendingChanges &changes = startEditing();
    grid.search("glad");
    ASSERT_TRUE(comesToCount(2));
    int selections = 0;
    // Set after the first search, whose own selection is therefore not counted.
    grid.onRowSelected = [&](qsizetype) { ++selections; };

    // Row 0 loses its match, rows 1 and 2 gain one each and row 3 keeps its own, which makes 3.
    // The added row shows in the grid, but its value does not raise the total.
    changes.setValue(0, 2, V::text("sad"));
    changes.setValue(1, 2, V::text("Glad"));
    changes.setValue(2, 1, V::text("Gladys"));
    changes.setValue(*changes.addRow(), 2, V::text("glad"));
    grid.reloadRows();
    ASSERT_TRUE(comesToCount(3));

    clickHeader(0);
    clickHeader(0);
    ASSERT_TRUE(comesToShow(0, "4,3,2,1,NULL"));
    ASSERT_TRUE(comesToCount(3));
    EXPECT_EQ(selections, 0);
    // Row 0, where the search began, now stands below the matches with ids 4, 3 and 2. The nearest
    // above it is id 2, which is row 1.
    grid.previousSearchMatch();
    EXPECT_THAT(grid.selectedRows(), ElementsAre(1));

    editor.reset();
    grid.showResult(QueryResult::fromValues({ { "mood" } }, { { V::text("sad") }, { V::text("glad") } }), {});
    EXPECT_TRUE(comesToCount(1));
    EXPECT_EQ(selections, 1);
}
