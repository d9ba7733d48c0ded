#include "SnapshotSource.h"

using namespace PostgreSQLServer;
using Policy = SnapshotRelationshipPolicy;
using Warning = SnapshotPlanWarning;

namespace {

constexpr auto shop = R"(
    CREATE TABLE customers (id int PRIMARY KEY, code text UNIQUE, referrer int REFERENCES customers);
    CREATE TABLE products (maker text, weight real, PRIMARY KEY (maker, weight));
    CREATE TABLE orders (id int PRIMARY KEY, customer int REFERENCES customers);
    CREATE TABLE lines (id int PRIMARY KEY, "order" int REFERENCES orders, maker text, weight real,
                        FOREIGN KEY (maker, weight) REFERENCES products);
    CREATE TABLE coupons (id int PRIMARY KEY, code text REFERENCES customers (code));
    INSERT INTO customers VALUES (1, NULL, NULL), (2, 'two', NULL), (3, 'three', 2), (4, 'four', 3);
    INSERT INTO products VALUES ('O''Neill\', 0.1), ('O''Neill\', 0.2), ('other', 0.1);
    INSERT INTO orders VALUES (1, 1), (2, 1), (3, 1), (4, 2), (5, 4), (6, NULL);
    INSERT INTO lines VALUES (1, 1, 'O''Neill\', 0.1), (2, 1, 'other', NULL), (3, 3, 'other', 0.1), (4, 3, 'other', 0.1),
                             (5, 3, 'O''Neill\', 0.1), (6, 4, 'O''Neill\', 0.2), (7, NULL, NULL, NULL);
    INSERT INTO coupons VALUES (1, NULL), (2, 'two'), (3, 'four');)";

const QString linesOfOrders = "public.lines:lines_order_fkey:order";
const QString ordersOfCustomers = "public.orders:orders_customer_fkey:customer";

/// "customers 1, orders 3"
QString counts(const LocalSnapshotPlan &plan)
{
    QStringList texts;
    for (const auto &[table, rowCount] : plan.tables)
        texts.append(table.name + ' ' + QString::number(rowCount));
    return texts.join(", ");
}

}

TEST(LocalSnapshotPlanner, TakesWhatBelongsToTheRootAndWhatThatNeeds)
{
    const LocalSnapshotPlanner planner = plannerFor(createDatabase(shop));
    const struct {
        const char *name;
        QList<SnapshotRoot> roots;
        QString counts;
    } cases[] {
        { "an order brings its customer, not the customer's other orders",
          { rowOf("orders") },
          "customers 1, lines 2, orders 1, products 1" },
        { "a NULL finds no strangers", { rowOf("customers") }, "customers 1, lines 5, orders 3, products 2" },
        { "a row without ties", { rowOf("lines", 7) }, "lines 1" },
        { "a tree is followed down, and up without its branches",
          { rowOf("customers", 3) },
          "coupons 1, customers 3, orders 1" },
        { "a parent that is a child too goes down",
          { rowOf("lines", 3), rowOf("customers") },
          "customers 1, lines 5, orders 3, products 2" },
    };
    for (const auto &[name, roots, expected] : cases) {
        const LocalSnapshotPlan plan = wait(planner.plan(roots));
        EXPECT_EQ(counts(plan), expected) << name;
        EXPECT_TRUE(plan.warnings.isEmpty()) << name;
    }
}

TEST(LocalSnapshotPlanner, ReportsWhatLimitsAndBudgetLeaveOut)
{
    const TestDatabase database = createDatabase(shop);
    const QString all = "customers 1, lines 5, orders 3, products 2";
    const struct {
        SnapshotPlanningLimits limits;
        SnapshotRelationshipPolicies policies;
        QString counts;
        QList<Warning> warnings;
    } cases[] {
        { { 11, 3 }, {}, all, {} },
        { { 10, 3 }, {}, "customers 1, lines 5, orders 3, products 1", { Warning::rowBudgetReached(10) } },
        { { 2, 100 }, {}, "customers 1, orders 1", { Warning::rowBudgetReached(2) } },
        { { 100, 1 },
          {},
          "customers 1, lines 1, orders 1, products 1",
          { Warning::relationshipTruncated(linesOfOrders, 1), Warning::relationshipTruncated(ordersOfCustomers, 1) } },
        { { 100, 2 },
          { { ordersOfCustomers, { Policy::Kind::include } } },
          "customers 1, lines 4, orders 3, products 2",
          { Warning::relationshipTruncated(linesOfOrders, 2) } },
        { {}, { { linesOfOrders, { Policy::Kind::exclude } } }, "customers 1, orders 3", {} },
        { {},
          { { ordersOfCustomers, { Policy::Kind::limit, 2 } } },
          "customers 1, lines 2, orders 2, products 1",
          { Warning::relationshipTruncated(ordersOfCustomers, 2) } },
    };
    for (const auto &[limits, policies, expected, warnings] : cases) {
        const LocalSnapshotPlan plan = wait(plannerFor(database, limits).plan({ rowOf("customers") }, policies));
        EXPECT_EQ(counts(plan), expected);
        EXPECT_EQ(plan.warnings, warnings) << expected;
    }
}

TEST(LocalSnapshotPlanner, WarnsWherePoliciesMayHideRowsFromTheLogin)
{
    TestDatabase database = createDatabase(shop);
    const QString login = database.connection.database;
    query(database,
          QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; GRANT SELECT ON ALL TABLES IN SCHEMA public TO %1;"
                  "ALTER TABLE orders ENABLE ROW LEVEL SECURITY; CREATE POLICY few ON orders USING (id < 3);"
                  "ALTER TABLE lines ENABLE ROW LEVEL SECURITY;"
                  "ALTER TABLE coupons ENABLE ROW LEVEL SECURITY;"
                  "ALTER TABLE products ENABLE ROW LEVEL SECURITY; CREATE POLICY every ON products TO %1 USING (true)")
              .arg(login));
    EXPECT_TRUE(wait(plannerFor(database).plan({ rowOf("customers") })).warnings.isEmpty()) << "the owner sees all";

    database.connection.user = login;
    const LocalSnapshotPlan plan = wait(plannerFor(database).plan({ rowOf("customers") }));

    EXPECT_EQ(counts(plan), "customers 1, orders 2");
    EXPECT_EQ(plan.warnings,
              (QList<Warning> { Warning::rowsMayBeHidden({ "public", "lines" }),
                                Warning::rowsMayBeHidden({ "public", "orders" }) }))
        << "coupons are not looked for, since the customer has no code";
}

TEST(LocalSnapshotPlanner, SaysWhatTheLoginMayNotReadAndWhetherTheRowNeedsIt)
{
    TestDatabase database = createDatabase(shop);
    const QString login = database.connection.database;
    query(database,
          QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; CREATE SCHEMA hidden; ALTER TABLE lines SET SCHEMA hidden;"
                  "GRANT SELECT ON ALL TABLES IN SCHEMA hidden TO %1; GRANT SELECT ON orders, customers TO %1;"
                  "GRANT INSERT ON coupons TO %1; CREATE TABLE unrelated (id int PRIMARY KEY);"
                  "ALTER TABLE customers ENABLE ROW LEVEL SECURITY; CREATE POLICY few ON customers USING (id <> 4)")
              .arg(login));
    database.connection.user = login;
    const SnapshotTableID customers { "public", "customers" }, lines { "hidden", "lines" };
    const Warning policies = Warning::rowsMayBeHidden(customers);
    const struct {
        SnapshotRoot root;
        QString counts;
        QList<Warning> warnings;
    } cases[] {
        { rowOf("customers"), "customers 1, orders 3", { policies, Warning::tableUnreadable(lines) } },
        { rowOf("customers", 3), "customers 2", { policies, Warning::tableUnreadable({ "public", "coupons" }) } },
        { rowOf("orders", 5),
          "orders 1",
          { policies, Warning::tableUnreadable(lines), Warning::parentsHidden(customers) } },
    };
    for (const auto &[root, expected, warnings] : cases) {
        const LocalSnapshotPlan plan = wait(plannerFor(database).plan({ root }));
        EXPECT_EQ(counts(plan), expected);
        EXPECT_EQ(plan.warnings, warnings) << expected;
        EXPECT_EQ(plan.canBeCopied(), root.table == customers);
    }

    const QString all = "REVOKE ALL ON customers FROM " + login;
    database.connection.user = "tester";
    query(database, all);
    database.connection.user = login;
    EXPECT_TRUE(wait(plannerFor(database).plan({ rowOf("orders", 6) })).canBeCopied()) << "it has no customer";
    EXPECT_FALSE(wait(plannerFor(database).plan({ rowOf("orders", 1) })).canBeCopied());
}

TEST(LocalSnapshotPlanner, CountsTheRowsOfPartitionsOnceAndMissesNone)
{
    const LocalSnapshotPlanner planner = plannerFor(createDatabase(R"(
        CREATE TABLE customers (id int PRIMARY KEY);
        CREATE TABLE payments (id int PRIMARY KEY, customer int) PARTITION BY RANGE (id);
        CREATE TABLE early PARTITION OF payments (FOREIGN KEY (customer) REFERENCES customers) FOR VALUES FROM (0) TO (2);
        CREATE TABLE later PARTITION OF payments FOR VALUES FROM (2) TO (9) PARTITION BY RANGE (id);
        CREATE TABLE middle PARTITION OF later (FOREIGN KEY (customer) REFERENCES customers) FOR VALUES FROM (2) TO (3);
        CREATE TABLE keyless PARTITION OF later DEFAULT;
        CREATE TABLE refunds (id int PRIMARY KEY, payment int REFERENCES payments) PARTITION BY RANGE (id);
        CREATE TABLE all_refunds PARTITION OF refunds DEFAULT;
        INSERT INTO customers VALUES (1), (2);
        INSERT INTO payments VALUES (1, 1), (2, 1), (3, 1), (4, 2);
        INSERT INTO refunds VALUES (1, 1), (2, 3))"));

    EXPECT_EQ(planner.graph.relationships.size(), 2);
    EXPECT_EQ(counts(wait(planner.plan({ rowOf("customers") }))), "customers 1, payments 3, refunds 2");
    EXPECT_EQ(counts(wait(planner.plan({ rowOf("keyless", 3) }))), "customers 1, payments 1, refunds 1");
}

TEST(LocalSnapshotPlanner, SaysWhyItCannotPlan)
{
    LocalSnapshotPlanner planner = plannerFor(createDatabase(shop));
    const auto failure = [&](const SnapshotRoot &root, const SnapshotRelationshipPolicies &policies = {}) {
        return failureOf([&] { wait(planner.plan({ root }, policies)); });
    };

    EXPECT_EQ(failure(rowOf("gone")), "Snapshot root table public.gone is not present in the current schema.");
    EXPECT_EQ(failure({ { "public", "orders" }, {} }),
              "Snapshot root public.orders needs at least one stable predicate.");
    EXPECT_EQ(failure(rowOf("orders"), { { "key", { Policy::Kind::limit, 0 } } }),
              "Snapshot relationship key has an invalid row limit.");
    EXPECT_EQ(failure(rowOf("orders", 99)),
              "The chosen row is no longer in the source. Refresh the table and choose again.");

    planner.graph.tables[{ "public", "orders" }].columns.removeLast();
    EXPECT_EQ(failure(rowOf("orders")),
              "Snapshot source did not return public.orders.customer, which is required to follow a relationship.");
}

TEST(LocalSnapshotPlanner, SparesTheSourceAndSaysWhatHelps)
{
    TestDatabase database = createDatabase(shop);
    const QString login = database.connection.database;
    query(database,
          QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; GRANT SELECT ON ALL TABLES IN SCHEMA public TO %1;"
                  "ALTER TABLE orders ENABLE ROW LEVEL SECURITY; CREATE POLICY slow ON orders USING "
                  "(pg_sleep(60) IS NOT NULL)")
              .arg(login));
    database.connection.user = login;
    EXPECT_EQ(failureOf([&] { wait(plannerFor(database).plan({ rowOf("customers") })); }),
              "Finding the rows of public.orders takes the source longer than the 5 seconds after which Brindle spares "
              "it. An index on the columns of its foreign key helps.");
}

TEST(LocalSnapshotPlanner, AStopEndsTheQueryOnTheServer)
{
    const TestDatabase database = createDatabase(shop);
    const LocalSnapshotPlanner planner = plannerFor(database);
    const auto blocker = connectedEngine(database);
    wait(blocker->execute("BEGIN; LOCK lines"));
    std::stop_source stop;

    const auto planning = planner.plan({ rowOf("orders") }, {}, stop.get_token());
    ASSERT_TRUE(eventually([&] { return waitsForLock(database); }));
    stop.request_stop();

    EXPECT_EQ(failureOf([&] { wait(planning); }), DatabaseError::queryCancelled().message());
    EXPECT_FALSE(waitsForLock(database));
}
