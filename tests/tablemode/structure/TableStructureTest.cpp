/*
 * Checks the DDL text made from a table description and the views that list its columns, indexes
 * and foreign keys. The sample from orders() feeds most tests, some of which change a copy first.
 * Text tests compare ddlText with a complete expected string, while list tests show a view and
 * read its table model back as joined rows. The copy tests go through the application's one
 * clipboard, so they depend on what was put there just before.
 */
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tablemode/structure/TableDDL.h"
#include "tablemode/structure/TableDDLView.h"
#include "tablemode/structure/TableForeignKeysView.h"
#include "tablemode/structure/TableIndexesView.h"
#include "tablemode/structure/TableStructureView.h"
#include "ui/controls/CopyButton.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPlainTextEdit>
#include <QTableView>

using enum DatabaseType;
using testing::Contains;
using testing::ElementsAre;

namespace {

// The last field of a column is its position, and the columns stand here as 3, 1, 2. This lets the
// tests tell code that sorts by position, such as ddlText, from code that keeps the given order,
// such as the column list. One foreign key stays within the table's schema and the other leaves
// it, which changes how the list names the target.
TableInfo orders()
{
    return {
        .name = "orders",
        .schema = "public",
        .columns = { { "status", "character varying(20)", true, "'new'::character varying", false, 3 },
                     { "id", "integer", false, "nextval('orders_id_seq'::regclass)", true, 1 },
                     { "customer_id", "integer", false, std::nullopt, true, 2 } },
        .indexes = { { "orders_pkey", { "id", "customer_id" }, true, "btree" },
                     { "orders_status_key", { "status" }, true, "btree" },
                     { "by_customer", { "customer_id", "status" }, false, "gin" } },
        .foreignKeys = { { "to_customer", "customer_id", "public", "customers", "id", "cascade", "no action" },
                         { "to_status", "status", "other", "statuses", "name", "SET NULL", "RESTRICT" } },
    };
}

/// Shows the view, and gives its rows with "|" between the cells.
QStringList shownRows(QWidget &&view, const QString &pictureName)
{
    showAndActivate(&view, 860, 160);
    savePictures(&view, pictureName);
    // Reads the model rather than the painted cells, so clipped or scrolled text still counts in
    // full. The view must contain a QTableView, since findChild gives null without one.
    const QAbstractItemModel *model = view.findChild<QTableView *>()->model();
    QStringList rows;
    for (int row = 0; row < model->rowCount(); ++row) {
        QStringList cells;
        // A cell without data becomes an empty string but keeps its separator:
        // "by_customer|customer_id, status|GIN|" ends with a bar because its last cell is empty.
        for (int column = 0; column < model->columnCount(); ++column)
            cells.append(model->index(row, column).data().toString());
        rows.append(cells.join('|'));
    }
    return rows;
}

// Takes a temporary widget, which lives until the calling expression ends; the strings are
// returned by value and may outlive it.
QStringList shownTexts(QWidget &&view)
{
    showAndActivate(&view);
    return visibleTexts(&view);
}

}

TEST(TableDDL, OutlinesATable)
{
    TableInfo table = orders();
    // Only the definition is filled in here, and ddlText prints it as given with a semicolon
    // added.
    table.indexes = { { .definition = "CREATE UNIQUE INDEX orders_status_key ON public.orders (status)" },
                      { .definition = "CREATE INDEX by_customer ON public.orders (customer_id, status)" } };
    // Columns come out by position and types in capitals. The primary key is gathered from the
    // flagged columns id and customer_id. A "no action" rule is left out, so to_customer gets just
    // ON DELETE CASCADE, whereas to_status gets both of its rules.
    EXPECT_EQ(ddlText(table, postgresql), R"(CREATE TABLE public.orders (
    id INTEGER NOT NULL DEFAULT nextval('orders_id_seq'::regclass),
    customer_id INTEGER NOT NULL,
    status CHARACTER VARYING(20) DEFAULT 'new'::character varying,
    PRIMARY KEY (id, customer_id),
    CONSTRAINT to_customer FOREIGN KEY (customer_id) REFERENCES public.customers (id) ON DELETE CASCADE,
    CONSTRAINT to_status FOREIGN KEY (status) REFERENCES other.statuses (name) ON DELETE SET NULL ON UPDATE RESTRICT
);

CREATE UNIQUE INDEX orders_status_key ON public.orders (status);
CREATE INDEX by_customer ON public.orders (customer_id, status);)");
}

TEST(TableDDL, OutlinesAView)
{
    TableInfo view = orders();
    view.kind = SchemaTableKind::view;
    // This column has no data type, so its line in the outline is the bare name, without the
    // trailing type note.
    view.columns.append({ .name = "sum", .position = 4 });
    EXPECT_EQ(ddlText(view, postgresql), R"(-- View definition (columns only, query not available)
-- Use: SELECT pg_get_viewdef('public.orders') for full definition

CREATE OR REPLACE VIEW public.orders AS
SELECT
    id -- integer,
    customer_id -- integer,
    status -- character varying(20),
    sum
FROM ...;)");
}

TEST(TableDDL, CopiesWhatItShowsAndSaysSoForAMoment)
{
    TableInfo table = orders();
    // The no-break space must reach the clipboard unchanged. Text taken from a QPlainTextEdit with
    // toPlainText would have an ordinary space there, and the endsWith check below would fail.
    table.columns[0].defaultValue = "'brand\u00a0new'";
    TableDDLView view(table, postgresql, nullptr);
    showAndActivate(&view, 860, 300);
    savePictures(&view, "table-ddl");
    clickButton(&view, "Copy");
    const QString copied = QGuiApplication::clipboard()->text();
    EXPECT_TRUE(copied.startsWith("-- A summary only") && copied.endsWith(ddlText(table, postgresql))) << copied;
    EXPECT_TRUE(findButton(&view, "Copied"));
    // The "Copied" label must be there right after the click, but the old label returns later,
    // hence the waiting.
    EXPECT_TRUE(eventually([&] { return findButton(&view, "Copy"); }));
}

TEST(TableDDL, CopiesNothingBeforeItIsThere)
{
    QString shown;
    // The button asks for its text at the moment of the click, so a later change of shown takes
    // effect without a new button.
    CopyButton copy("Copy", [&] { return shown; });
    QGuiApplication::clipboard()->setText("mine");
    copy.click();
    // With an empty text the click leaves both the clipboard and the label alone, so "mine"
    // survives.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "mine");
    EXPECT_EQ(copy.text(), "Copy");
    shown = "CREATE TABLE t";
    copy.click();
    EXPECT_EQ(QGuiApplication::clipboard()->text(), shown);
}

TEST(SchemaLists, ListWhatTheDescriptionHoldsInItsOrder)
{
    EXPECT_THAT(shownRows(TableStructureView(orders().columns), "table-structure"),
                ElementsAre("3|status|character varying(20)|NULL|'new'::character varying|",
                            "1|id|integer|NOT NULL|nextval('orders_id_seq'::regclass)|Primary key",
                            "2|customer_id|integer|NOT NULL|—|Primary key"));
    EXPECT_THAT(shownRows(TableIndexesView(orders().indexes), "table-indexes"),
                ElementsAre("orders_pkey|id, customer_id|BTREE|Unique", "orders_status_key|status|BTREE|Unique",
                            "by_customer|customer_id, status|GIN|"));
    // A target in the table's own schema is shown as customers.id, one elsewhere with its schema,
    // as other.statuses.name. The rules keep their given case, unlike in the DDL.
    EXPECT_THAT(shownRows(TableForeignKeysView(orders()), "table-foreign-keys"),
                ElementsAre("to_customer|customer_id|customers.id|cascade|no action",
                            "to_status|status|other.statuses.name|SET NULL|RESTRICT"));
}

TEST(SchemaLists, TellWhatIsDeclared)
{
    // The declared type wins over dataType even when it is empty: "made" shows a blank type, not
    // TEXT. Likewise valueClause wins over defaultValue. A leading DEFAULT is cut off, while
    // AUTO_INCREMENT stays whole.
    EXPECT_THAT(shownRows(TableStructureView({ { .name = "id",
                                                 .dataType = "int",
                                                 .declaredType = "int(10) unsigned",
                                                 .valueClause = "AUTO_INCREMENT" },
                                               { .name = "made",
                                                 .dataType = "TEXT",
                                                 .defaultValue = "datetime('now')",
                                                 .declaredType = "",
                                                 .valueClause = "DEFAULT (datetime('now'))" } }),
                          "table-structure-declared"),
                ElementsAre("0|id|int(10) unsigned|NULL|AUTO_INCREMENT|", "0|made||NULL|(datetime('now'))|"));
    // Included columns and the condition of a partial index share the cell of the key columns.
    EXPECT_THAT(
        shownRows(TableIndexesView({ { "half", { "a" }, true, "btree", { "c" }, "b > 0" } }), "table-indexes-partial"),
        ElementsAre("half|a INCLUDE (c) WHERE b > 0|BTREE|Unique"));
}

TEST(SchemaLists, SayWhenThereIsNothingToList)
{
    EXPECT_THAT(shownTexts(TableStructureView(QList<ColumnDefinition>())), Contains("No columns found"));
    EXPECT_THAT(shownTexts(TableIndexesView(QList<IndexInfo>())), Contains("No indexes found"));
    EXPECT_THAT(shownTexts(TableForeignKeysView(TableInfo())), Contains("No foreign keys found"));
}
