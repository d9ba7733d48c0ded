#include "SidebarTest.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "model/editing/SQLMutationBuilder.h"
#include "support/MongoServer.h"
#include "support/PostgreSQLServer.h"
#include "support/SQLTestDatabase.h"

#include <QClipboard>
#include <QGuiApplication>

using testing::ElementsAre;

using ItemActions = SidebarTest;

TEST_F(ItemActions, ClickPreviewsDoubleClickStaysAndRightClickOpensNothing)
{
    connectTo(
        save(SQLTestDatabase(DatabaseType::sqlite, "CREATE TABLE orders (id); CREATE VIEW sales AS SELECT 1"), "Shop"));
    const auto &browsed = record(brindleBrowseTable);
    const auto &edited = record(brindleEditTableData);

    EXPECT_FALSE(openMenu("Tables (1)"));
    QMenu *menu = openMenu("sales");
    ASSERT_TRUE(menu);
    EXPECT_THAT(
        titles(menu),
        ElementsAre("Browse Table", "Edit Data", "SELECT * FROM sales LIMIT 100", "", "Copy Name", "Copy main.sales"));
    savePictures(&window, "sidebar-menu");
    choose(menu, "Copy main.sales");
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "main.sales");
    choose(openMenu("orders"), "Edit Data");
    ASSERT_EQ(edited.size(), 1);
    EXPECT_EQ(edited[0].name, "orders");

    click("sales");
    click("sales");
    doubleClick("orders");
    choose(openMenu("sales"), "Browse Table");
    QStringList requests;
    for (const BrowseTableRequest &request : browsed)
        requests << request.table.name + (request.isPreview ? " preview" : "");
    EXPECT_THAT(requests, ElementsAre("sales preview", "sales preview", "orders preview", "orders", "sales"));
}

class SelectItem : public SidebarTest, public testing::WithParamInterface<DatabaseType> { };
INSTANTIATE_FOR_SQL_ENGINES(SelectItem);

TEST_P(SelectItem, RunsWithQuotesInTheName)
{
    const QString name = "Q&A \"x\" `y`";
    const QString table = SQLMutationBuilder(GetParam()).quoteIdentifier(name);
    const SQLTestDatabase database(GetParam(),
                                   QString("CREATE TABLE %1 (n int); INSERT INTO %1 VALUES (7)").arg(table));
    connectTo(save(database, "Shop"));
    const auto &runs = record(brindleRunSQL);
    filter->setText("q&a");

    choose(openMenu(name), "SELECT * FROM " + name + " LIMIT 100");
    ASSERT_EQ(runs.size(), 1);
    EXPECT_TRUE(runs[0].run);
    EXPECT_EQ(database.query(runs[0].sql), "7");
}

TEST_F(ItemActions, SourceOfTheRightOverloadOpensWithoutRunning)
{
    const TestDatabase database = PostgreSQLServer::createDatabase(
        "CREATE TABLE orders ();"
        "CREATE FUNCTION total(a integer) RETURNS integer AS 'SELECT 111' LANGUAGE sql;"
        "CREATE FUNCTION total(a text) RETURNS integer AS 'SELECT 222' LANGUAGE sql;"
        "CREATE PROCEDURE \"gone\nDROP\"() AS 'SELECT 1' LANGUAGE sql");
    connectTo(save(database, "Shop"));
    tree->expand(row("Functions (2)"));
    tree->expand(row("Procedures (1)"));
    const auto &runs = record(brindleRunSQL);

    doubleClick("total(a text)");
    ASSERT_TRUE(eventually([&runs] { return runs.size() == 1; }));
    wait(manager.activeEngine()->disconnect());
    choose(openMenu("gone\nDROP"), "View Source");
    ASSERT_TRUE(eventually([&runs] { return runs.size() == 2; }));
    EXPECT_TRUE(runs[0].sql.contains("SELECT 222")) << runs[0].sql;
    EXPECT_EQ(runs[1].sql, "-- Could not load source for gone DROP");
    EXPECT_FALSE(runs[0].run || runs[1].run);
}

TEST_F(ItemActions, MongoCollectionsAndViewsLeadToTheirTabs)
{
    MongoServer server;
    server.insert("users", R"([{"name": "Mina"}])");
    server.insert("fs.files", "[]");
    server.createView("adults", "users");
    connectTo(save(server.database(), "Documents"));
    tree->expand(row("Collections (3)"));
    EXPECT_EQ(rows().value(1), " shop");
    const auto &browsed = record(brindleBrowseCollection);
    const auto &queries = record(brindleOpenMongoQuery);

    click("adults");
    ASSERT_EQ(browsed.size(), 1);
    EXPECT_EQ(browsed[0].database + '.' + browsed[0].name, "shop.adults");
    EXPECT_TRUE(browsed[0].isPreview);
    QMenu *menu = openMenu("adults");
    ASSERT_TRUE(menu);
    EXPECT_THAT(titles(menu),
                ElementsAre("Browse Collection", "db.adults.find({}).limit(100)", "", "Copy Name", "Copy shop.adults"));
    menu->close();

    choose(openMenu("fs.files"), R"(db.getCollection("fs.files").find({}).limit(100))");
    ASSERT_EQ(queries.size(), 1);
    EXPECT_EQ(queries[0].database, "shop");
    EXPECT_EQ(std::get<MongoRequest::Find>(MongoShellParser::parse(queries[0].text).operation).collection, "fs.files");
}
