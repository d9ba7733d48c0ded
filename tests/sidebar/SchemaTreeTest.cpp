#include "SidebarTest.h"
#include "model/engine/RequestOwner.h"
#include "model/engine/UserTransactionState.h"
#include "model/store/AppDatabase.h"
#include "platform/UUID.h"
#include "support/MariaDBServer.h"
#include "support/MongoServer.h"
#include "support/PostgreSQLServer.h"
#include "support/SQLTestDatabase.h"

#include <QLabel>
#include <QSignalSpy>

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class SchemaTree : public SidebarTest {
protected:
    Connection saveShop()
    {
        return save(SQLTestDatabase(DatabaseType::sqlite, R"(
            CREATE TABLE customers (id INTEGER NOT NULL PRIMARY KEY, password TEXT);
            CREATE TABLE orders (total REAL NOT NULL);
            CREATE TABLE stock (amount INTEGER))"),
                    "Shop");
    }

    void run(const QString &sql)
    {
        wait(manager.activeEngineAs<SQLDatabaseEngine>()->executeStatements(sql));
        wait(manager.refreshSchemaAfter(sql));
    }
};

}

TEST_F(SchemaTree, ShowsSchemasTablesAndOverloadsOfARealDatabase)
{
    TestDatabase database = PostgreSQLServer::createDatabase(R"(
        CREATE TABLE customers (id integer PRIMARY KEY, email text);
        CREATE TABLE orders (id integer PRIMARY KEY, customer_id integer REFERENCES customers);
        CREATE UNIQUE INDEX one_each ON orders (customer_id);
        CREATE VIEW sales AS SELECT 1 AS total;
        CREATE SCHEMA billing;
        CREATE TABLE billing.invoices ();
        CREATE FUNCTION billing.refund() RETURNS integer AS 'SELECT 1' LANGUAGE sql;
        CREATE FUNCTION billing.refund(id integer) RETURNS integer AS 'SELECT 2' LANGUAGE sql;
        CREATE PROCEDURE billing.settle() AS 'SELECT 1' LANGUAGE sql)");
    database.connection.environment = ConnectionEnvironment::production;
    connectTo(save(database, "Shop"));
    for (const char *text : { "Functions (2)", "Procedures (1)", "Tables (2)", "orders", "Columns (2)", "Indexes (1)",
                              "Foreign Keys (1)", "Views (1)" })
        tree->expand(row(text));
    click("orders");

    EXPECT_THAT(rows(),
                ElementsAre("SCHEMA", " billing", "  Tables (1)", "  Functions (2)", "   refund",
                            "   refund(id integer)", "  Procedures (1)", "   settle", " public", "  Tables (2)",
                            "   customers", "   orders", "    Columns (2)", "     id — integer PK",
                            "     customer_id — integer?", "    Indexes (1)", "     one_each UNIQUE",
                            "    Foreign Keys (1)", "     customer_id → customers.id", "  Views (1)", "   sales",
                            "SAVED QUERIES"));
    EXPECT_EQ(manager.currentSchema()->schemas.first().functions.size(), 2);
    savePictures(&window, "sidebar");
}

TEST_F(SchemaTree, ShowsCollectionsBeforeTheirFieldsAreKnown)
{
    MongoServer server;
    server.insert("users", R"([{"name": "Mina"}])");
    server.holdBack("find");
    connectTo(save(server.database(), "Documents"));
    tree->expand(row("Collections (1)"));
    EXPECT_TRUE(eventually([&] { return server.heldCount() > 0; }));
    EXPECT_THAT(rows(), ElementsAre("SCHEMA", " shop", "  Collections (1)", "   users", "SAVED QUERIES"));

    server.release();
    EXPECT_TRUE(eventually([&] { return tree->model()->hasChildren(row("users")); }));
    tree->expand(row("users"));
    EXPECT_THAT(rows(), Contains("    Columns (2)"));
}

TEST_F(SchemaTree, ShowsTheSchemaWhereSQLNeedsIt)
{
    connectTo(save(PostgreSQLServer::createDatabase("CREATE SCHEMA sales; CREATE TABLE sales.orders ()"), "Shop"));
    EXPECT_THAT(rows(), ElementsAre("SCHEMA", " sales", "  Tables (1)", "   orders", "SAVED QUERIES"));
    QMenu *menu = openMenu("orders");
    ASSERT_TRUE(menu);
    EXPECT_THAT(titles(menu), Contains("SELECT * FROM sales.orders LIMIT 100"));
    menu->close();

    run("SET search_path = sales");
    EXPECT_TRUE(
        eventually([this] { return rows() == QStringList { "SCHEMA", " Tables (1)", "  orders", "SAVED QUERIES" }; }));
}

TEST_F(SchemaTree, SaysWhyAConnectionWithoutADatabaseShowsNoTables)
{
    const auto shownNotes = [this] {
        QStringList texts;
        for (const auto *label : sidebar->findChildren<QLabel *>()) {
            if (label->isVisible() && label->text().contains("tables here"))
                texts << label->text();
        }
        return texts;
    };
    TestDatabase server = MariaDBServer::createDatabase();
    connectTo(save(server, "Shop"));
    EXPECT_THAT(shownNotes(), IsEmpty());
    server.connection.id = QUuid::createUuid();
    server.connection.database.clear();
    connectTo(save(server, "Server"));
    EXPECT_THAT(shownNotes(),
                ElementsAre("This connection names no database. Edit it and name one to see its tables here."));
    savePictures(&window, "sidebar-no-database");
}

TEST_F(SchemaTree, FilterKeepsAncestorsAndGivesBackWhatWasOpen)
{
    connectTo(saveShop());
    tree->expand(row("stock"));
    click("stock");
    const QStringList before = rows();
    EXPECT_THAT(
        before,
        ElementsAre("SCHEMA", " Tables (3)", "  customers", "  orders", "  stock", "   Columns (1)", "SAVED QUERIES"));
    const auto &browsed = record(brindleBrowseTable);

    QTest::keyClicks(filter, "ORD");
    EXPECT_THAT(rows(),
                ElementsAre("SCHEMA", " Tables (3)", "  customers", "   Columns (2)", "    password — TEXT?",
                            "  orders", "   Columns (1)", "    total — REAL", "SAVED QUERIES"));
    QTest::keyClicks(filter, "x");
    EXPECT_THAT(rows(), ElementsAre("SCHEMA", "SAVED QUERIES"));
    QTest::keyClick(filter, Qt::Key_Escape);
    EXPECT_EQ(rows(), before);
    EXPECT_TRUE(tree->selectionModel()->isSelected(row("stock")));
    EXPECT_EQ(browsed.size(), 0);
}

TEST_F(SchemaTree, FilterOutlastsTheRoutinesButNotTheConnection)
{
    const Connection connection = save(PostgreSQLServer::createDatabase(R"(
        CREATE TABLE stock (); CREATE TABLE refunds ();
        CREATE FUNCTION refund() RETURNS integer AS 'SELECT 1' LANGUAGE sql)"),
                                       "Billing");
    const auto typing = notifications().observe(brindleConnected, &window, [this] { filter->setText("refund"); });
    connectTo(connection);
    QObject::disconnect(typing);
    row("refund");
    EXPECT_THAT(rows(),
                ElementsAre("SCHEMA", " Tables (2)", "  refunds", " Functions (1)", "  refund", "SAVED QUERIES"));

    filter->setFocus();
    connectTo(saveShop());
    EXPECT_EQ(filter->text(), "");
    EXPECT_THAT(rows(), Contains("  stock"));
}

TEST_F(SchemaTree, AChangeOfTheSchemaLeavesOpenWhatWasOpen)
{
    connectTo(saveShop());
    tree->expand(row("stock"));
    tree->expand(row("Columns (1)"));
    click("stock");
    const auto &browsed = record(brindleBrowseTable);

    run("DROP TABLE orders; ALTER TABLE stock ADD place TEXT");
    row("Tables (2)");
    EXPECT_THAT(rows(),
                ElementsAre("SCHEMA", " Tables (2)", "  customers", "  stock", "   Columns (2)",
                            "    amount — INTEGER?", "    place — TEXT?", "SAVED QUERIES"));
    EXPECT_TRUE(tree->selectionModel()->isSelected(row("stock")));

    tree->collapse(row("Tables (2)"));
    run("CREATE TABLE places (name TEXT)");
    EXPECT_FALSE(tree->isExpanded(row("Tables (3)")));
    EXPECT_EQ(browsed.size(), 0);
}

TEST_F(SchemaTree, FollowsATransactionToItsEndAndKeepsTheFilter)
{
    connectTo(save(PostgreSQLServer::createDatabase("CREATE TABLE stock (id int); CREATE TABLE refunds ()"), "Shop"));
    filter->setText("refund");
    run("BEGIN; CREATE TABLE refund_reasons ()");
    row("refund_reasons");
    run("INSERT INTO stock VALUES (1)");
    EXPECT_TRUE(manager.activeEngineAs<UserTransactionState>()->hasOpenTransaction());

    EXPECT_THROW(run("SELECT 1 / 0"), Error);
    EXPECT_THROW(run("COMMIT"), Error); // rolls back, because the transaction has failed
    wait(manager.refreshSchemaAfter("COMMIT"));
    row("Tables (2)");
    EXPECT_THAT(rows(), ElementsAre("SCHEMA", " Tables (2)", "  refunds", "SAVED QUERIES"));
}

TEST_F(SchemaTree, FollowsAChangeWithoutStoppingAnAgent)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    connectTo(save(database, "Shop"));
    const auto asAgent = [this](const char *sql) {
        const auto engine = manager.activeEngineAs<SQLDatabaseEngine>();
        return requestFor(RequestOwner::agent, [&] { return engine->execute(sql); });
    };
    QSignalSpy refreshes(&manager, &ConnectionManager::schemaRefreshed);
    wait(database.engine->execute("SELECT pg_advisory_lock(1)"));
    QList agents { asAgent("SELECT pg_sleep(0.1)"), asAgent("SELECT 1") };
    const auto refresh = manager.refreshSchemaAfter("CREATE TABLE stock ()");
    agents << asAgent("SELECT pg_advisory_lock(1)") << asAgent("SELECT 1");
    EXPECT_TRUE(refreshes.wait());
    wait(database.engine->execute("SELECT pg_advisory_unlock(1)"));
    for (const auto &answer : agents)
        EXPECT_EQ(wait(answer).rowCount, 1);
}

TEST_F(SchemaTree, ALargeResultListsEveryTableAndOpensOnlyTheFirst)
{
    SchemaEntry entry { .name = "main" };
    for (int number = 0; number < 1000; ++number)
        entry.tables.append({ .name = QString("t%1").arg(number), .columns = { { "id", "int" }, { "note", "text" } } });
    notifications().post(brindleConnected, { {}, { { entry } } });

    filter->setText("note");
    EXPECT_TRUE(tree->isExpanded(row("t0")));
    EXPECT_FALSE(tree->isExpanded(row("t999")));
    tree->expand(row("t999"));
    tree->expand(tree->indexBelow(row("t999")));
    EXPECT_THAT(rows().last(4), ElementsAre("  t999", "   Columns (2)", "    note — text?", "SAVED QUERIES"));

    filter->setText("t");
    EXPECT_EQ(rows().size(), 1003);
}

TEST_F(SchemaTree, SavedQueriesArriveInFoldersAndDisturbNothing)
{
    const Connection connection = saveShop();
    connectTo(connection);
    tree->expand(row("orders"));
    wait(AppDatabase::open().write([id = uuidText(connection.id)](SQLiteConnection &db) {
        db.execute(QString(R"(INSERT INTO saved_queries (name, sql, folderPath, connectionId) VALUES
            ('Late', '', NULL, '%1'), ('Old', '', 'archive', '%1'), ('Sales', '', 'Reports', '%1'),
            ('Foreign', '', NULL, 'another'))")
                       .arg(id));
    }));
    notifications().post(brindleSavedQueriesChanged);
    doubleClick("Reports");
    EXPECT_THAT(rows().last(5), ElementsAre("SAVED QUERIES", " Reports", "  Sales", " archive", " Late"));
    EXPECT_TRUE(tree->isExpanded(row("orders")));
}

TEST_F(SchemaTree, SectionsNeitherCloseNorGetSelected)
{
    connectTo(saveShop());
    doubleClick("SCHEMA");
    EXPECT_FALSE(tree->selectionModel()->hasSelection());
    click("Tables (3)");
    for (const Qt::Key key : { Qt::Key_Left, Qt::Key_Left, Qt::Key_Up, Qt::Key_Home, Qt::Key_Minus, Qt::Key_Left })
        QTest::keyClick(tree, key);
    EXPECT_THAT(rows(), ElementsAre("SCHEMA", " Tables (3)", "SAVED QUERIES"));
}

TEST_F(SchemaTree, DownLeadsFromTheFilterToTheFirstRow)
{
    connectTo(saveShop());
    QTest::keyClicks(filter, "cust");
    QTest::keyClick(filter, Qt::Key_Down);
    EXPECT_TRUE(tree->hasFocus());
    EXPECT_TRUE(tree->selectionModel()->hasSelection());
}

TEST_F(SchemaTree, CollapsesAndComesBackWithTheKeyboard)
{
    connectTo(saveShop());
    sidebar->collapseSchemaPanel();
    EXPECT_TRUE(eventually([this] { return !tree->isVisible(); }));
    sidebar->expandSchemaPanel();
    EXPECT_TRUE(eventually([this] { return tree->isVisible() && tree->height() > 600; }));

    const auto &browsed = record(brindleBrowseTable);
    QTest::keyClick(filter, Qt::Key_Down);
    EXPECT_TRUE(tree->hasFocus());
    EXPECT_EQ(browsed.size(), 0);
    QTest::keyClick(tree, Qt::Key_Down);
    QTest::keyClick(tree, Qt::Key_Return);
    ASSERT_EQ(browsed.size(), 2);
    EXPECT_EQ(browsed[1].table.name, "customers");
    EXPECT_FALSE(browsed[1].isPreview);
}
