/*
 * Checks how a database schema becomes a diagram of table boxes and link lines. The first tests
 * look only at the Diagram model: which rows a table lists, how types are worded and which columns
 * a link joins. The others show a schema in the tab and measure the items of its graphics view, in
 * scene coordinates for overlaps and in viewport pixels for places and mouse events. Zoom, scroll
 * position and the chosen table are state of the view, so the steps inside a test build on one
 * another.
 */
#include "inspectors/diagram/DiagramView.h"
#include "inspectors/diagram/ERDViewController.h"
#include "inspectors/diagram/LinkItem.h"
#include "inspectors/diagram/TableBoxItem.h"
#include "support/SQLTestDatabase.h"
#include "support/SampleSchema.h"
#include "support/Widgets.h"
#include "ui/Labels.h"

using testing::Contains;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

// Holds the cases that links must get right: a key of two columns, a table that refers to itself,
// two keys from one table to another, a table without keys, and a view, which must not count as a
// table.
const QString company = R"(
    CREATE TABLE offices (country char(2), code int, city varchar(40), PRIMARY KEY (country, code));
    CREATE TABLE staff (id int PRIMARY KEY, name varchar(80), boss_id int, country char(2), office int,
        FOREIGN KEY (boss_id) REFERENCES staff (id), FOREIGN KEY (country, office) REFERENCES offices (country, code));
    CREATE TABLE trips (id int PRIMARY KEY, traveller_id int, approver_id int,
        FOREIGN KEY (traveller_id) REFERENCES staff (id), FOREIGN KEY (approver_id) REFERENCES staff (id));
    CREATE TABLE notes (body text);
    CREATE VIEW bosses AS SELECT boss_id FROM staff)";

// Writes each link as "table.column > table.column", from the referring end to the referenced one.
// Both ends index into the diagram's tables and need a row, since value() is called
// unconditionally.
QStringList linksOf(const Diagram &diagram)
{
    const auto nameOf = [&diagram](const Diagram::LinkEnd &end) {
        const Diagram::Table &table = diagram.tables[end.table];
        return table.title + '.' + table.rows[end.row.value()].name;
    };
    QStringList links;
    for (const auto &[source, target] : diagram.links)
        links << nameOf(source) + " > " + nameOf(target);
    return links;
}

// Gives the table an id as primary key and, for each target, a column and a foreign key to the
// target's id. For example, table("orders", { "customers" }) has the columns id and customers_id.
// A target need not exist in the schema.
TableInfo table(const QString &name, const QStringList &targets = {})
{
    TableInfo table { name, "public", { { .name = "id", .dataType = "integer", .isPrimaryKey = true } } };
    for (const QString &target : targets) {
        table.columns.append({ target + "_id", "integer" });
        table.foreignKeys.append({ "to_" + target, target + "_id", {}, target, "id" });
    }
    return table;
}

class DiagramTab : public testing::Test {
protected:
    DiagramTab() { showAndActivate(&tab, 1100, 700); }

    void show(const QList<TableInfo> &tables) { tab.setSchema(SchemaInfo { { { "public", tables } } }); }

    template <typename Item> QList<Item *> items() const
    {
        QList<Item *> found;
        // The view returns items of every kind as base pointers, so the cast picks out the wanted
        // ones. The pointers belong to the scene and are stale once another schema is laid out.
        for (QGraphicsItem *item : view->items()) {
            if (auto *wanted = dynamic_cast<Item *>(item))
                found << wanted;
        }
        return found;
    }

    // Boxes are told apart by their tooltip. The name must belong to a box on display, because the
    // search result is dereferenced directly.
    TableBoxItem *box(const QString &name) const
    {
        const auto boxes = items<TableBoxItem>();
        return *std::ranges::find(boxes, plainToolTip(name), &QGraphicsItem::toolTip);
    }

    // In whole viewport pixels, so the result follows zoom and scrolling and can be used directly
    // as a mouse position.
    QRect rectOf(const QGraphicsItem *item) const
    {
        return view->mapFromScene(item->sceneBoundingRect()).boundingRect();
    }
    double zoom() const { return view->transform().m11(); }

    void expectAllBoxesInViewAndApart() const
    {
        const auto boxes = items<TableBoxItem>();
        for (const TableBoxItem *one : boxes) {
            EXPECT_TRUE(view->viewport()->rect().contains(rectOf(one)));
            const auto overlaps
                = [one](auto *other) { return one->sceneBoundingRect().intersects(other->sceneBoundingRect()); };
            // A box always intersects itself, so a count of 1 means that no other box touches it.
            EXPECT_EQ(std::ranges::count_if(boxes, overlaps), 1) << one->toolTip();
        }
    }

    void expectNoLineBehindABox() const
    {
        const auto boxes = items<TableBoxItem>();
        for (const LinkItem *line : items<LinkItem>()) {
            // To and fro, the outline is the line itself.
            QPolygonF points = line->path().toSubpathPolygons().first();
            // An intersection test treats a path as a filled area. Without the way back, the area
            // between a bent line and the straight line joining its ends would count as well, and
            // boxes beside the line would seem to be hit.
            points += line->path().toReversed().toSubpathPolygons().first();
            QPainterPath outline;
            outline.addPolygon(points);
            for (const TableBoxItem *box : boxes)
                ASSERT_FALSE(outline.intersects(box->sceneBoundingRect().adjusted(1, 1, -1, -1))) << box->toolTip();
        }
    }

    ERDViewController tab;
    // Found inside the tab and owned by it, so it has to be declared after the tab.
    DiagramView *view = tab.findChild<DiagramView *>();
};

}

using DiagramOfEngine = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(DiagramOfEngine);

TEST(Diagram, NamesTypesAsDeclaredAndWhatFillsAColumn)
{
    // The data type is "text" throughout, so a row that shows it would reveal that the declared
    // type was not used.
    const auto column = [](const QString &type, const QString &value) {
        return ColumnDefinition { .name = "a", .dataType = "text", .declaredType = type, .valueClause = value };
    };
    const TableInfo table {
        .name = "t",
        .columns = { column("varchar(40)", "DEFAULT 'x'"), column("int", "GENERATED ALWAYS AS IDENTITY"),
                     column("int", "GENERATED ALWAYS AS (b + 1) STORED"), column("int(10) unsigned", "AUTO_INCREMENT") }
    };
    QStringList types;
    const Diagram diagram = Diagram::of({ { { "public", { table } } } });
    for (const Diagram::Row &row : diagram.tables.first().rows)
        types << row.type;
    // Identity, generated and auto_increment columns say so after their type, while a default
    // value leaves no trace.
    EXPECT_EQ(types,
              (QStringList { "varchar(40)", "int identity", "int generated", "int(10) unsigned auto_increment" }));
}

TEST_P(DiagramOfEngine, HasOneLineForEachKey)
{
    SQLTestDatabase database(GetParam(), company);
    SchemaInfo schema = wait(database.engine->fetchSchema());
    // An engine may report other schemas too, whose tables would upset the counts.
    schema.schemas.removeIf([&](const SchemaEntry &entry) { return entry.name != database.schema(); });
    const Diagram diagram = Diagram::of(schema);
    EXPECT_EQ(diagram.tables.size(), 4);
    // The four foreign keys span five column pairs. The key of two columns still gives a single
    // line, drawn at its first pair. The order is left open.
    EXPECT_THAT(linksOf(diagram),
                UnorderedElementsAre("staff.boss_id > staff.id", "staff.country > offices.country",
                                     "trips.traveller_id > staff.id", "trips.approver_id > staff.id"));
}

TEST(Diagram, KeepsKeysAmongTwelveRowsAndNamesSchemasWhenThereAreSeveral)
{
    TableInfo wide = table("wide", { "unlisted" });
    // Puts c1 to c13 in front of id and unlisted_id, which makes 15 columns, with the key columns
    // at the end where a plain cut after twelve would lose them.
    for (int number = 1; number <= 13; ++number)
        wide.columns.insert(number - 1, { "c" + QString::number(number), "text" });
    TableInfo other = table("wide", { "wide" });
    other.schema = "archive";
    // Both tables are called "wide", so only the schema says which one is meant. Pointing the key
    // at c13 makes that column one that must stay.
    other.foreignKeys[0].referencedSchema = "public";
    other.foreignKeys[0].referencedColumn = "c13";

    const Diagram diagram = Diagram::of({ { { "public", { wide } }, { "archive", { other } } } });
    QStringList names;
    for (const Diagram::Row &row : diagram.tables[0].rows)
        names << row.name;
    // c13, id and unlisted_id take three of the twelve rows, and the first nine other columns fill
    // the rest. So c10, c11 and c12 are left out. The key to the absent table draws no line, yet
    // its column is kept.
    EXPECT_EQ(names.join(' '), "c1 c2 c3 c4 c5 c6 c7 c8 c9 c13 id unlisted_id");
    EXPECT_EQ(diagram.tables[0].omittedColumns, 3);
    EXPECT_THAT(linksOf(diagram), ElementsAre("archive.wide.wide_id > public.wide.c13"));
}

TEST_F(DiagramTab, PutsReferencedTablesLeftAndLoneOnesBelow)
{
    // The customers table refers to itself, and hen and egg refer to each other, so the layout by
    // reference has to cope with cycles.
    show({ table("lone"), table("items", { "orders", "products" }), table("orders", { "customers" }),
           table("customers", { "customers" }), table("products"), table("hen", { "egg" }), table("egg", { "hen" }) });
    expectAllBoxesInViewAndApart();
    expectNoLineBehindABox();
    EXPECT_EQ(items<LinkItem>().size(), 6);
    EXPECT_EQ(zoom(), 1);
    EXPECT_LT(rectOf(box("customers")).right(), rectOf(box("orders")).left());
    EXPECT_LT(rectOf(box("orders")).right(), rectOf(box("items")).left());
    EXPECT_GT(rectOf(box("lone")).top(), rectOf(box("hen")).bottom());

    QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, rectOf(box("orders")).center());
    savePictures(&tab, "diagram-chosen");
    // Choosing orders fades the tables that have no link with it. The items table stays because it
    // refers to orders, customers because orders refers to it.
    for (const QString name : { "orders", "customers", "items", "products", "lone" })
        EXPECT_EQ(box(name)->opacity() < 1, name == "products" || name == "lone") << name;
    // The two lines are those from orders to customers and from items to orders. The line from
    // customers to itself fades although its table does not.
    EXPECT_EQ(std::ranges::count(items<LinkItem>(), 1, &QGraphicsItem::opacity), 2);
    // This point lies outside the boxes, so the click clears the choice.
    QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, { 2, 2 });
    EXPECT_EQ(box("lone")->opacity(), 1);
}

TEST_F(DiagramTab, FitsTwoHundredTablesWithoutOverlaps)
{
    tab.resize(1400, 900);
    tab.setSchema(sampleSchema(200));
    savePictures(&tab, "diagram-200");
    EXPECT_EQ(items<TableBoxItem>().size(), 200);
    expectAllBoxesInViewAndApart();
    expectNoLineBehindABox();
    // zoomBy() takes a factor, so dividing by the current zoom leads to 0.7 whatever the fit came
    // to.
    view->zoomBy(0.7 / zoom());
    savePictures(&tab, "diagram-200-near");
}

TEST_F(DiagramTab, OpensTwoDozenTablesWithReadableNames)
{
    QList<TableInfo> tables;
    const auto nameOf = [](int number) { return "payment_" + QString::number(number); };
    for (int number = 0; number < 24; ++number) {
        // The first three tables refer to names such as payment_-3 that do not exist. Table 0 also
        // refers to itself, and tables 3 and 4 refer twice to the same table, since 3 - 3 = 3 / 4
        // and 4 - 3 = 4 / 4 in whole numbers.
        tables << table(nameOf(number), { nameOf(number - 3), nameOf(number / 4) });
        tables.last().columns << ColumnDefinition { "last_update", "timestamp with time zone" };
    }
    show(tables);
    expectAllBoxesInViewAndApart();
    expectNoLineBehindABox();
    EXPECT_LT(zoom(), 0.5);
    // The title scale makes up for a small zoom. A title of 13 pixels at zoom 0.4 would be 5.2
    // pixels high on screen, so its scale would have to be at least 1.74 to reach 9.
    const int titlePixels = QFontInfo(DesignTokens::Font::headerSemibold()).pixelSize();
    for (const TableBoxItem *box : items<TableBoxItem>())
        EXPECT_GE(titlePixels * box->titleScale(zoom()) * zoom(), 9) << box->toolTip();
}

TEST_F(DiagramTab, ZoomsAtThePointerAndMovesByDragging)
{
    tab.setSchema(sampleSchema(12));
    savePictures(&tab, "diagram-12");
    const TableBoxItem *watched = box("business_table_3");
    const QRect fitted = rectOf(watched);

    turnWheel(view->viewport(), fitted.center(), 3, Qt::ControlModifier);
    EXPECT_GT(rectOf(watched).width(), fitted.width() * 1.5);
    // The box was under the pointer and must stay there, give or take rounding to pixels.
    EXPECT_LE((rectOf(watched).center() - fitted.center()).manhattanLength(), 4);

    const QRect zoomed = rectOf(watched);
    dragMouse(view->viewport(), zoomed.center(), zoomed.center() + QPoint(40, -30));
    EXPECT_EQ(rectOf(watched), zoomed.translated(40, -30));
    // A drag that begins on a box must not choose it, or unrelated tables would fade.
    EXPECT_EQ(box("business_table_9")->opacity(), 1);
    turnWheel(view->viewport(), zoomed.center(), -1);
    // Without Ctrl the wheel scrolls. The drag had already moved the box up by 30, so it must now
    // be higher than that.
    EXPECT_LT(rectOf(watched).top(), zoomed.top() - 30);

    turnWheel(view->viewport(), zoomed.center(), 40, Qt::ControlModifier);
    // Forty steps run into the upper limit of 3. The button then divides by 1.5, and forty steps
    // back end at the lower limit of 0.1.
    EXPECT_EQ(zoom(), 3);
    clickButton(&tab, "Zoom Out");
    EXPECT_DOUBLE_EQ(zoom(), 2);
    turnWheel(view->viewport(), zoomed.center(), -40, Qt::ControlModifier);
    EXPECT_EQ(zoom(), 0.1);
    clickButton(&tab, "Fit");
    EXPECT_EQ(rectOf(watched), fitted);
}

TEST_F(DiagramTab, FollowsTheSchemaButKeepsItsPlaceWhenOnlyRoutinesArrive)
{
    // A schema with nothing in it means no connection, whereas one that has a schema entry without
    // tables says "No tables".
    EXPECT_THAT(visibleTexts(&tab), Contains("Not connected"));
    show({});
    EXPECT_THAT(visibleTexts(&tab), Contains("No tables"));
    show({ table("orders") });
    clickButton(&tab, "Zoom In");
    const QRect zoomed = rectOf(box("orders"));

    SchemaInfo withRoutines = { { { "public", { table("orders") } } } };
    withRoutines.schemas[0].functions.append({ "total" });
    // Neither a routine nor a new row estimate alters what is drawn, so the zoomed view must not
    // be laid out again. The added table further down does cause a fresh fit.
    withRoutines.schemas[0].tables[0].estimatedRowCount = 5;
    tab.setSchema(withRoutines);
    EXPECT_EQ(rectOf(box("orders")), zoomed);

    show({ table("orders"), table("items", { "orders" }) });
    EXPECT_EQ(items<TableBoxItem>().size(), 2);
    EXPECT_EQ(zoom(), 1);
    tab.setSchema({});
    EXPECT_THAT(visibleTexts(&tab), Contains("Not connected"));
}
