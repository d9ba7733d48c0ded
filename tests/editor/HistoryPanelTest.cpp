#include "EditorTesting.h"
#include "editor/history/HistoryPanelViewController.h"
#include "model/store/HistoryStore.h"
#include "support/Widgets.h"

#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QHeaderView>
#include <QLineEdit>
#include <QMenu>
#include <QSignalSpy>
#include <QTableView>

using testing::ElementsAre;

namespace {

class HistoryPanel : public testing::Test {
protected:
    void SetUp() override
    {
        wait(store.clear());
        const Timestamp now = currentTimestamp();
        wait(store.add({ .sql = "select *\n    from users\n",
                         .executedAt = now - std::chrono::hours(2),
                         .durationMs = 1234,
                         .rowsAffected = 500 }));
        wait(store.add({ .sql = "select 1",
                         .connectionId = "shop",
                         .executedAt = now - std::chrono::hours(1),
                         .status = HistoryEntry::Status::cancelled }));
        wait(store.add(
            { .sql = "drop table users", .status = HistoryEntry::Status::error, .errorMessage = "permission denied" }));
        panel.resize(900, 220);
        panel.show();
        ASSERT_TRUE(shows({ "drop table users", "select 1", "select * from users" }));
    }

    bool shows(const QStringList &queries)
    {
        return eventually([&] { return textsIn(table, HistoryTableModel::sql) == queries; });
    }

    void answerClearWith(const QString &answer)
    {
        clickButton(&panel, "Clear");
        const QPointer question = waitForSheet();
        clickButton(question, answer);
        ASSERT_TRUE(eventually([&] { return !question; }));
    }

    HistoryStore store = HistoryStore::shared();
    HistoryPanelViewController panel { [](const QString &id) { return id == "shop" ? "Shop" : QString(); } };
    QLineEdit *search = panel.findChild<QLineEdit *>("historySearch");
    QTableView *table = panel.findChild<QTableView *>("historyTable");
};

}

TEST_F(HistoryPanel, SearchesChoosesAndDeletesByKeys)
{
    const QSignalSpy chosen(&panel, &HistoryPanelViewController::querySelected);
    QTest::keyClicks(search, "users");
    ASSERT_TRUE(shows({ "drop table users", "select * from users" }));
    QTest::keyClick(search, Qt::Key_Down);
    QTest::keyClick(table, Qt::Key_Delete);
    ASSERT_TRUE(shows({ "select * from users" }));
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(chosen, (QList<QVariantList> { { "select *\n    from users\n" } }));
    EXPECT_EQ(wait(store.count()), 2);
}

TEST_F(HistoryPanel, OnlyFinishedQueriesHaveADurationAndRows)
{
    EXPECT_THAT(textsIn(table, HistoryTableModel::duration), ElementsAre("", "", "1.23 s"));
    EXPECT_THAT(textsIn(table, HistoryTableModel::rows), ElementsAre("", "", "500"));
}

TEST_F(HistoryPanel, TellsWhereAQueryRanAndAllOfItWithItsError)
{
    EXPECT_THAT(textsIn(table, HistoryTableModel::connection), ElementsAre("", "Shop", ""));
    const auto toolTip = [this](int row) { return table->model()->index(row, 0).data(Qt::ToolTipRole).toString(); };
    EXPECT_EQ(toolTip(0), "drop table users\n\npermission denied");
    EXPECT_EQ(toolTip(2), "select *\n    from users");
}

TEST_F(HistoryPanel, KeepsTheQueriesReadableInTheSmallestWindow)
{
    const auto queryWidth = [this] { return table->columnWidth(HistoryTableModel::sql); };
    const QHeaderView *columns = table->horizontalHeader();
    EXPECT_TRUE(eventually([&] { return columns->length() == table->viewport()->width(); }));
    const int wide = queryWidth();
    panel.resize(378, 220);
    EXPECT_TRUE(eventually([&] { return queryWidth() == 200; }));
    panel.resize(900, 220);
    EXPECT_TRUE(eventually([&] { return queryWidth() == wide; }));
}

TEST_F(HistoryPanel, TheMenuOfAFailedQueryTellsWhy)
{
    table->selectRow(0);
    savePictures(&panel, "history");
    QContextMenuEvent request(QContextMenuEvent::Mouse, { 100, 10 }, table->viewport()->mapToGlobal(QPoint(100, 10)));
    QApplication::sendEvent(table->viewport(), &request);
    auto *menu = panel.findChild<QMenu *>();
    ASSERT_TRUE(menu);
    QStringList titles;
    for (const QAction *action : menu->actions())
        titles << action->text();
    EXPECT_THAT(titles, ElementsAre("Insert in Editor", "Copy SQL", "", "Delete", "", "permission denied"));
    menu->actions().at(1)->trigger();
    EXPECT_EQ(QApplication::clipboard()->text(), "drop table users");
}

TEST_F(HistoryPanel, ClearsOnlyAfterAYesAndLoadsAnewWhenShown)
{
    answerClearWith("Cancel");
    EXPECT_EQ(wait(store.count()), 3);
    answerClearWith("Clear");
    ASSERT_TRUE(shows({}));
    savePictures(&panel, "history-empty");

    panel.hide();
    wait(store.add({ .sql = QString(121, 'x') }));
    panel.show();
    EXPECT_TRUE(shows({ QString(120, 'x') + "..." }));
}
