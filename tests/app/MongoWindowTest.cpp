// A day with MongoDB in the whole window, from the sidebar to a restart.

#include "AppTest.h"
#include "grid/DataGridViewController.h"
#include "inspectors/plan/QueryPlanViewController.h"
#include "model/store/SnippetStore.h"
#include "support/KeyRing.h"
#include "support/MongoServer.h"
#include "tabcontent/frame/TabViewController.h"
#include "tabcontent/mongo/SchemaMapCardView.h"
#include "ui/controls/SegmentedPicker.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>

namespace {

class MongoWindow : public AppTest {
protected:
    MongoWindow()
    {
        KeyRing::use();
        server.insertOrders("orders", 250);
        server.insert("stock", R"([{"shelf": 4}])", "warehouse");
        server.explainAsCollectionScan();
        Connection connection = server.database().connection;
        connection.name = "Shop";
        ConnectionManager().saveConnection(connection);
    }

    template <typename View> View *inTab() const { return visibleTab()->findChild<View *>(); }

    void quit()
    {
        activate();
        press("Ctrl+Q");
        waitForEnd();
    }

    MongoServer server;
};

TEST_F(MongoWindow, LeadsFromACollectionToAQueryThatIsStillThereAfterARestart)
{
    start();
    connectTo("Shop");
    tree->expand(row("Collections (1)"));
    doubleClick("orders");
    ASSERT_TRUE(shows("Showing 1–100"));
    for (const auto &[button, range, firstId] : { std::tuple { "Next page", "Showing 101–200", "101" },
                                                  { "Next page", "Showing 201–250", "201" },
                                                  { "Previous page", "Showing 101–200", "101" },
                                                  { "Previous page", "Showing 1–100", "1" } }) {
        clickButton(window, button);
        waitUntilIdle();
        ASSERT_TRUE(shows(range));
        EXPECT_EQ(cell(0, 0), firstId);
    }

    const int customer = *inTab<DataGridViewController>()->queryResult()->columnIndex("customer");
    const QPoint place = grid()->visualRect(grid()->model()->index(6, customer)).center();
    QTest::mouseClick(grid()->viewport(), Qt::LeftButton, {}, place);
    QTest::mouseDClick(grid()->viewport(), Qt::LeftButton, {}, place);
    QWidget *inspector = QApplication::activePopupWidget();
    ASSERT_TRUE(inspector);
    EXPECT_TRUE(eventually(
        [inspector] { return inspector->findChild<QPlainTextEdit *>()->toPlainText().contains("\"Town 7\""); }));
    savePictures(window, "window-mongo-collection");
    QTest::keyClick(inspector, Qt::Key_Escape);

    activate();
    clickButton(window, "Open as Query");
    EXPECT_EQ(editor()->toPlainText(), "db.orders.find({})");
    press("Left");
    press("Left");
    type("total: 70");
    clickButton(window, "Format Query");
    const QString formatted = editor()->toPlainText();
    EXPECT_EQ(formatted.simplified(), R"(db.orders.find({ "total" : 70 }))");
    press("Ctrl+Return");
    ASSERT_TRUE(shows("1 row"));
    EXPECT_EQ(cell(0, 0), "7");
    savePictures(window, "window-mongo-query");

    server.holdBack("find");
    clickButton(window, "Run Query");
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    clickButton(window, "Stop Query");
    EXPECT_TRUE(shows("Query was cancelled"));
    EXPECT_TRUE(eventually([this] { return server.heldCount() == 0; }));
    server.release();

    press("Ctrl+E");
    ASSERT_TRUE(eventually([this] { return inTab<QueryPlanViewController>(); }));

    QTest::keyClick(inTab<QComboBox>(), Qt::Key_Down);
    ASSERT_EQ(inTab<QComboBox>()->currentText(), "warehouse");
    quit();

    start();
    EXPECT_EQ(editor()->toPlainText(), formatted);
    EXPECT_EQ(inTab<QComboBox>()->currentText(), "warehouse");
    connectTo("Shop");
    ASSERT_TRUE(eventually([this] { return inTab<QComboBox>()->count() == 2; }));
    EXPECT_THAT(visibleTexts(window), testing::Not(testing::Contains("Not connected")));
    clickButton(window, "Run Query");
    EXPECT_TRUE(shows("0 rows"));
    quit();
}

TEST_F(MongoWindow, EachWayToANewTabOpensOneThatRunsMongoQueries)
{
    start();
    connectTo("Shop");
    const std::function<void()> ways[] {
        [] {},
        [] { press("Ctrl+T"); },
        [this] { window->findChild<QAbstractButton *>("newTab")->click(); },
    };
    for (const auto &open : ways) {
        open();
        ASSERT_TRUE(eventually([this] { return inTab<QComboBox>() && inTab<QComboBox>()->count() == 2; }));
        write("db.orders.find({ total: 70 })");
        press("Ctrl+Return");
        EXPECT_TRUE(shows("1 row"));
    }
    EXPECT_EQ(tabTitles().size(), std::size(ways));

    const Snippet snippet = wait(SnippetStore::shared().save({ .name = "One", .keyword = "one", .sql = "SELECT 1" }));
    tree->expand(row("Collections (1)"));
    doubleClick("orders");
    press("Ctrl+Shift+K");
    const auto *snippets = window->findChild<QAbstractItemView *>("snippetList");
    ASSERT_TRUE(eventually([snippets] { return snippets->model()->rowCount() > 0; }));
    press("Return");
    EXPECT_EQ(tabTitles().size(), std::size(ways) + 1) << "what is written for SQL opens nothing";
    wait(SnippetStore::shared().remove(snippet)); // the store outlives the test
}

TEST_F(MongoWindow, TheToolbarOpensAQueryForTheConnectionThatHasJustOpened)
{
    saveOrchard("North");
    start();
    connectTo("North");
    clickButton(window, "Choose connection");
    clickButton(QApplication::activePopupWidget(), "Shop");
    press("Space"); // so that its tabs wait for a pause
    const QObject hand;
    notifications().observe(brindleConnected, &hand,
                            [this] { emit window->findChild<SegmentedPicker *>()->picked(0); });
    waitUntilConnectedTo("Shop");
    EXPECT_EQ(visibleTab()->kind(), TabKind::mongoQuery());
}

TEST_F(MongoWindow, TheDiagramIsAMapWhoseCardsOpenTheirCollections)
{
    start();
    connectTo("Shop");
    constexpr int diagramSegment = 1;
    emit window->findChild<SegmentedPicker *>()->picked(diagramSegment);
    ASSERT_TRUE(shows("warehouse (1)"));
    savePictures(window, "window-schema-map");

    QTest::mouseDClick(visibleTab()->findChildren<SchemaMapCardView *>().last(), Qt::LeftButton);
    EXPECT_TRUE(shows("Showing 1–1"));
    quit();
}

}
