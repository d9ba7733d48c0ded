/*
 * Runs query plans through the plan view and checks what it shows as a tree, as text and in the
 * details of a chosen node. ShownPlan builds the view for one engine, hands it the plan and brings
 * it on screen, and the tests then read the widgets back through its helpers. A plan comes either
 * from a real database through explain, whose second argument asks for a measured run, or from a
 * JSON literal where exact costs and times matter. The row marked as costliest is told by its red
 * text alone.
 */
#include "inspectors/plan/QueryPlanViewController.h"

#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "ui/controls/SegmentedPicker.h"

#include <QApplication>
#include <QClipboard>
#include <QPlainTextEdit>
#include <QTreeWidget>

using namespace DesignTokens;
using testing::Contains;
using testing::ElementsAre;

namespace {

const QString shop = "CREATE TABLE customers (id int PRIMARY KEY, name varchar(20));"
                     "CREATE TABLE orders (id int PRIMARY KEY, customer_id int, total int);"
                     "INSERT INTO customers VALUES (1, 'Ada'), (2, 'Bo');"
                     "INSERT INTO orders VALUES (1, 1, 5), (2, 2, 7), (3, 2, 9)";
// The totals are 5, 7 and 9, so the condition leaves orders 2 and 3, both of customer 2. A plan
// for it has to touch both tables, which the tests count on.
const QString join = "SELECT * FROM orders o JOIN customers c ON c.id = o.customer_id WHERE total > 5";

// The order of the members matters: view is built first, and the pointers below it are then looked
// up among its children, which must exist by the end of its constructor. The view owns those
// widgets, so the pointers are good only as long as this object lives.
struct ShownPlan {
    ShownPlan(DatabaseType type, const QueryPlanResult &plan) : view(type)
    {
        view.setPlan(plan);
        // In Qt a child counts as visible only while its window is shown, so without this each
        // isVisible() in the tests would be false.
        showAndActivate(&view, 900, 480);
    }

    QStringList columns() const
    {
        QStringList titles;
        for (int column = 0; column < tree->columnCount(); ++column) {
            // Hidden columns are left out here but keep their index, so text(4) on an item means
            // the same column whichever of them are hidden.
            if (!tree->isColumnHidden(column))
                titles << tree->headerItem()->text(column);
        }
        return titles;
    }

    /// Those that the filter takes.
    QStringList rows(const std::function<bool(const QTreeWidgetItem &)> &filter
                     = [](const auto &) { return true; }) const
    {
        QStringList titles;
        // itemBelow goes down the rows as they are displayed, children after their parent, and
        // passes over what is collapsed. An empty tree has no first item, and the list stays
        // empty.
        for (QTreeWidgetItem *item = tree->topLevelItem(0); item; item = tree->itemBelow(item)) {
            if (filter(*item))
                titles << item->text(0);
        }
        return titles;
    }

    /// As the costliest.
    QStringList markedRows() const
    {
        // Looks at the first column only. The cost column has colours of its own, which a test
        // reads separately.
        return rows([](const auto &item) { return item.foreground(0).color() == Color::systemRed; });
    }

    QueryPlanViewController view;
    QTreeWidget *tree = view.findChild<QTreeWidget *>();
    QPlainTextEdit *text = view.findChild<QPlainTextEdit *>("planText");
    QPlainTextEdit *details = view.findChild<QPlainTextEdit *>("planNodeDetails");
    SegmentedPicker *picker = view.findChild<SegmentedPicker *>();
};

}

using PlanOfEngine = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(PlanOfEngine);

// Explains the same join unmeasured and measured. The kind of the plan decides what to expect:
// JSON brings the tree and the picker, anything else the text alone.
TEST_P(PlanOfEngine, ShowsAsTreeWhereThereIsOneAndAlwaysAsText)
{
    SQLTestDatabase database(GetParam(), shop);
    for (const bool analyze : { false, true }) {
        const QueryPlanResult plan = wait(database.engine->explain(join, analyze));
        ShownPlan shown(GetParam(), plan);
        const bool hasTree = plan.kind == QueryPlanResult::Kind::json; // MySQL measures in words, unlike MariaDB
        // A plan without a tree is accepted only from SQLite or from a measured run, so the other
        // engines must give JSON when nothing is measured.
        EXPECT_TRUE(hasTree || analyze || GetParam() == DatabaseType::sqlite);
        EXPECT_EQ(shown.tree->isVisible(), hasTree);
        EXPECT_EQ(shown.picker->isVisible(), hasTree);
        savePictures(&shown.view, "plan-" + rawValue(GetParam()) + (analyze ? "-analyzed" : ""));
        if (hasTree) {
            EXPECT_EQ(shown.columns().contains("Time (ms)"), analyze);
            // One node for each of the two joined tables. The recursive flag is needed because
            // they lie below other nodes.
            EXPECT_EQ(shown.tree->findItems(" on ", Qt::MatchContains | Qt::MatchRecursive).size(), 2);
            // Moves the picker from the tree to the text. Without a tree the text is in view
            // already, so the checks below hold for both cases.
            QTest::keyClick(shown.picker, Qt::Key_Right);
        }
        EXPECT_TRUE(shown.text->isVisible());
        EXPECT_FALSE(shown.text->toPlainText().isEmpty());
        clickButton(&shown.view, "Copy");
        // Compared with the content that the engine gave, not with the text on display.
        EXPECT_EQ(QApplication::clipboard()->text(), plan.content);
    }
}

// The two tables lie in different branches of the plan: customers below the sort and the grouping,
// orders in the subquery of the select list. Finding both shows that the tree follows each of
// these branches.
TEST(QueryPlanView, HoldsTheTablesBelowASortAGroupingAndASubquery)
{
    SQLTestDatabase database(DatabaseType::mysql, shop);
    const QString sql = "SELECT name, (SELECT sum(total) FROM orders WHERE customer_id = c.id), count(*) "
                        "FROM customers c GROUP BY name ORDER BY 3 DESC";
    ShownPlan shown(DatabaseType::mysql, wait(database.engine->explain(sql, false)));
    EXPECT_TRUE(shown.tree->isVisible());
    EXPECT_EQ(shown.tree->findItems(" on ", Qt::MatchContains | Qt::MatchRecursive).size(), 2);
    savePictures(&shown.view, "plan-grouping");
}

TEST(QueryPlanView, MarksCostsAndListsTheFieldsOfTheChosenNode)
{
    ShownPlan shown(DatabaseType::postgresql, { QueryPlanResult::Kind::json, R"([{"Plan": {
        "Node Type": "Hash Join", "Total Cost": 10000.5, "Plans": [
            {"Node Type": "Seq Scan", "Relation Name": "orders", "Alias": "orders", "Total Cost": 10000},
            {"Node Type": "Index Scan", "Relation Name": "customers", "Alias": "c", "Index Name": "by_name",
             "Total Cost": 1000, "Plan Rows": 1200, "Filter": "a > 1", "Workers": 2}]}}])" });
    // Nothing in this plan was measured, so there is no column for time.
    EXPECT_THAT(shown.columns(), ElementsAre("Operation", "Cost", "Rows"));
    QList<std::pair<QString, QColor>> rows;
    for (QTreeWidgetItem *item = shown.tree->topLevelItem(0); item; item = shown.tree->itemBelow(item)) {
        rows.append({ item->text(0), item->foreground(1).color() });
        // Each row is chosen in turn, so the last one, the index scan, is still chosen when the
        // details are read.
        shown.tree->setCurrentItem(item);
    }
    // Costs of 10000.5, 10000 and 1000 come out red, orange and in the plain label colour. The
    // names also show that an alias equal to its table is left out, while c is added after
    // customers.
    EXPECT_THAT(rows,
                ElementsAre(std::pair("Hash Join", Color::systemRed),
                            std::pair("Seq Scan on orders", Color::systemOrange),
                            std::pair("Index Scan on customers c using by_name", Color::label)));
    // The fields have an order of their own: Filter comes before Cost although the JSON has it
    // later. A field without special treatment, such as Workers, is still listed. simplified()
    // turns line breaks and runs of spaces into single spaces.
    EXPECT_EQ(shown.details->toPlainText().simplified(),
              "Operation Index Scan Relation customers Alias c Index by_name Filter a > 1 Cost 1,000.00 Rows 1,200 "
              "Workers 2");
    savePictures(&shown.view, "plan-costs");
}

TEST(QueryPlanView, MarksWhatTookMostTimeAlsoOutsideThePlan)
{
    // All children refer to parent 1, which the statement keeps, so the delete succeeds. It
    // removes parents 2 to 300, and for each of these 299 rows PostgreSQL looks for children. No
    // index on parent_id exists, so each look goes through 20000 rows, and the foreign key takes
    // most of the time.
    const SQLTestDatabase database(DatabaseType::postgresql,
                                   "CREATE TABLE parent (id int PRIMARY KEY);"
                                   "CREATE TABLE child (parent_id int REFERENCES parent);"
                                   "INSERT INTO parent SELECT generate_series(1, 300);"
                                   "INSERT INTO child SELECT 1 FROM generate_series(1, 20000)");
    const QString sql = "WITH late AS MATERIALIZED (SELECT id FROM parent WHERE id > 1) "
                        "DELETE FROM parent WHERE id IN (SELECT id FROM late)";
    ShownPlan shown(DatabaseType::postgresql, wait(database.engine->explain(sql, true)));
    const QStringList rows = shown.rows();
    // Planning and the triggers are reported beside the plan and not in it, so the tree has a
    // Statement row as well as the plan's own nodes.
    EXPECT_THAT(rows, testing::IsSupersetOf({ "Statement", "Planning", "Delete on parent" }));
    EXPECT_EQ(rows.filter("CTE late: ").size(), 1) << rows.join('\n');
    EXPECT_THAT(shown.markedRows(), ElementsAre("Foreign Key on parent child_parent_id_fkey"));
    savePictures(&shown.view, "plan-trigger");
}

TEST(QueryPlanView, MarksWhatRanWithinAnotherStepAndNotThatStep)
{
    // The trigger late sleeps 0.05 seconds for each row, while quick does next to nothing. Both
    // are needed to see that a trigger is marked for its time and not for being one.
    const SQLTestDatabase database(DatabaseType::postgresql, R"sql(
        CREATE TABLE t (id int); INSERT INTO t VALUES (1), (2);
        CREATE TABLE guarded (id int); CREATE TABLE watched (id int);
        CREATE FUNCTION wait() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN PERFORM pg_sleep(0.05); RETURN new; END';
        CREATE FUNCTION pass() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN new; END';
        CREATE TRIGGER late BEFORE INSERT ON guarded FOR EACH ROW EXECUTE FUNCTION wait();
        CREATE TRIGGER quick AFTER INSERT ON watched FOR EACH ROW EXECUTE FUNCTION pass())sql");
    // In each case pg_sleep makes one step slow, and the time of the steps around it includes that
    // sleep. Two rows inserted into guarded wait 2 × 0.05 = 0.1 seconds in the trigger, within the
    // insert. For watched, 2000 quick trigger calls must not outweigh the sleep of 0.2 seconds in
    // the scan.
    const std::pair<const char *, const char *> cases[] {
        { "WITH x AS MATERIALIZED (SELECT 1 AS id FROM pg_sleep(0.1)) SELECT * FROM t JOIN x USING (id) ORDER BY 1",
          "CTE x: Function Scan pg_sleep" },
        { "WITH x AS MATERIALIZED (SELECT 1 AS id FROM pg_sleep(0.1)), y AS MATERIALIZED (SELECT * FROM x) "
          "SELECT * FROM y JOIN x USING (id)",
          "CTE x: Function Scan pg_sleep" },
        { "SELECT * FROM t WHERE id > (SELECT 1 FROM pg_sleep(0.1))", "InitPlan 1: Function Scan pg_sleep" },
        { "INSERT INTO guarded SELECT id FROM t", "Trigger on guarded late" },
        { "INSERT INTO watched SELECT n FROM generate_series(1, 2000) n, pg_sleep(0.2)", "Function Scan pg_sleep" },
    };
    for (const auto &[sql, costliest] : cases) {
        ShownPlan shown(DatabaseType::postgresql, wait(database.engine->explain(sql, true)));
        // PostgreSQL 17 names no parameter there.
        EXPECT_THAT(shown.markedRows().replaceInStrings(" (returns $0)", ""), ElementsAre(costliest))
            << shown.rows().join('\n');
    }
}

TEST(QueryPlanView, MarksOnlyWhatMariaDBHasMeasuredThroughout)
{
    // The %1 stands inside table b, so the same plan can be used with and without a materialized
    // subquery there. Without it, b has 30 + 6 = 36 ms against 9 ms for a.
    const QString plan = R"({"query_block": {"r_loops": 1, "r_total_time_ms": 50, "nested_loop": [
        {"table": {"table_name": "a", "access_type": "ALL", "r_loops": 1, "r_rows": 3, "r_table_time_ms": 9}},
        {"table": {"table_name": "b", "access_type": "ref", "r_loops": 3, "r_rows": 1.5, "r_table_time_ms": 30,
                   "r_other_time_ms": 6 %1}}]}})";
    const QString materialized = R"(, "materialized": {"query_block": {"r_loops": 1, "r_total_time_ms": 4}, "table":
        {"table_name": "c", "access_type": "ALL", "r_loops": 1, "r_table_time_ms": 4}})";
    ShownPlan joined(DatabaseType::mysql, { QueryPlanResult::Kind::json, plan.arg("") });
    EXPECT_THAT(joined.markedRows(), ElementsAre("ref on b"));
    // The 36 ms of b are spread over its 3 loops, which gives 12.
    EXPECT_EQ(joined.tree->topLevelItem(0)->child(1)->text(4), "12.000") << "the time of each loop";
    ShownPlan nested(DatabaseType::mysql, { QueryPlanResult::Kind::json, plan.arg(materialized) });
    EXPECT_THAT(nested.rows(), Contains("ALL on c"));
    // With the subquery inside b no row is marked at all, though c is still shown.
    EXPECT_THAT(nested.markedRows(), ElementsAre());
}

TEST(QueryPlanView, ShowsOnlyTheTextOfAPlanWithoutTables)
{
    // A sort without any table below it gives no tree, even though the plan is JSON.
    ShownPlan shown(DatabaseType::mysql, { QueryPlanResult::Kind::json, R"({"query_block": {"filesort": {}}})" });
    EXPECT_TRUE(shown.text->isVisible());
    EXPECT_FALSE(shown.picker->isVisible());
    savePictures(&shown.view, "plan-text");

    // The same view takes a second plan, here an empty one, and must replace the earlier text with
    // a message.
    shown.view.setPlan({});
    EXPECT_THAT(visibleTexts(&shown.view), Contains("No query plan available."));
}
