/*
 * Walks through tables and views page by page and checks that ties, NULLs and values without an
 * order neither lose a row nor bring it twice. tablesOf() builds relations that differ in what a
 * query could use to tell rows apart, and textsOf() turns a result into lines of text, so that a
 * walk can be compared with one plain SELECT. The later tests put TablePager before refused rights
 * and failing expressions, and TableQuery before scans that start or run in another order.
 */
#include "support/SQLTestDatabase.h"
#include "tablemode/paging/TablePager.h"

namespace {

using PageOrder = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(PageOrder);

/// 600 rows with few values for each column, NULLs among them, and every row twice.
QString manyTies()
{
    // The pair of name and doc repeats only after 350 rows, so the 300 rows all differ. n = 1 and
    // n = 301 both give (1, 'item 1', '{"n": 1}'), and no column tells these two apart.
    QStringList rows;
    for (int n = 0; n < 600; ++n) {
        const int row = n % 300;
        rows << QString("(%1, '%2 %3', '{\"n\": %4}')")
                    .arg(row % 10 ? QString::number(row % 3) : "NULL", row % 2 ? "item" : "Item")
                    .arg(row % 7)
                    .arg(row % 50);
    }
    return "INSERT INTO loose VALUES " + rows.join(',') + ';';
}

// The last statement ends without a semicolon, so a caller that appends another has to begin with
// one.
QString tablesOf(DatabaseType type)
{
    const QString common = "CREATE TABLE loose (lot INTEGER, name VARCHAR(40), doc JSON);" + manyTies()
        + "CREATE INDEX by_lot ON loose (lot); CREATE VIEW shown AS SELECT * FROM loose;";
    switch (type) {
    case DatabaseType::postgresql:
        // Row addresses can repeat between the partitions of parted. The types json, point and xml
        // have no sort order in PostgreSQL, and 1.0 and 1.00 compare as equal though they are
        // shown differently.
        return common + R"(
            CREATE TABLE parted (lot int, name text) PARTITION BY HASH (name);
            CREATE TABLE parted_0 PARTITION OF parted FOR VALUES WITH (MODULUS 2, REMAINDER 0);
            CREATE TABLE parted_1 PARTITION OF parted FOR VALUES WITH (MODULUS 2, REMAINDER 1);
            INSERT INTO parted SELECT lot, name || doc FROM loose;
            CREATE VIEW places AS SELECT lot, point(length(name), (doc ->> 'n')::int) AS place FROM loose;
            CREATE VIEW amounts AS SELECT lot, CASE WHEN name LIKE 'i%' THEN 1.0 ELSE 1.00 END AS amount FROM loose;
            CREATE VIEW pages AS SELECT lot, xmlelement(name page, name, doc) AS page FROM loose)";
    case DatabaseType::mysql:
        // The texts in long_texts share their first 2000 characters, more than MySQL looks at when
        // it sorts with its default max_sort_length, so they all tie.
        return common + R"(
            CREATE TABLE names AS SELECT lot, name FROM loose;
            CREATE VIEW long_texts AS SELECT lot, CONCAT(REPEAT('.', 2000), name, doc) AS body FROM loose;
            CREATE VIEW places AS SELECT lot, POINT(LENGTH(name), RIGHT(name, 1)) AS place FROM loose)";
    default:
        // In SQLite a TEXT primary key may hold NULL, as it does in every row of half_keyed, and a
        // column named rowid hides the built-in one. A table WITHOUT ROWID has no such address,
        // which leaves bare with its key.
        return common + R"(
            CREATE TABLE half_keyed (name TEXT PRIMARY KEY, lot INT, rowid INT);
            INSERT INTO half_keyed SELECT NULL, lot, rowid FROM loose;
            CREATE TABLE bare (id INT, lot INT, PRIMARY KEY (id)) WITHOUT ROWID;
            INSERT INTO bare SELECT rowid, lot FROM loose)";
    }
}

QStringList textsOf(const QueryResult &result)
{
    QStringList texts;
    for (qsizetype row = 0; row < result.rows->count(); ++row) {
        QStringList cells;
        for (const DatabaseValue &value : result.rows->values(row))
            cells << value.description();
        texts << cells.join('|');
    }
    return texts;
}

TEST_P(PageOrder, BringsEveryRowAsOftenAsThereIsOne)
{
    const SQLTestDatabase database(GetParam(), tablesOf(GetParam()));
    const SchemaInfo schema = wait(database.engine->fetchSchema());
    using enum SortDirection;
    const QList<ColumnSort> orders[] { {},
                                       { { "lot", ascending } },
                                       { { "lot", ascending, NullOrder::last } },
                                       { { "lot", descending, NullOrder::last } },
                                       { { "name", descending, NullOrder::last }, { "lot", ascending } } };
    for (const TableInfo &table : schema.tables() + schema.views()) {
        // Both lists are sorted as text before they are compared, so what counts is how often each
        // row came, not where. A row missing from one page and doubled on another fails.
        QStringList expected = textsOf(wait(database.engine->execute("SELECT * FROM " + table.name)));
        expected.sort();
        for (const QList<ColumnSort> &sorts : orders) {
            // Only the first sort column is looked up, so a table that has name must have lot as
            // well.
            if (!sorts.isEmpty() && !table.column(sorts.first().columnName))
                continue;
            const TableQuery query { .table = table, .databaseType = GetParam(), .sorts = sorts };
            QStringList walked;
            for (PaginationState page { .pageSize = 40 }; page.offset() < expected.size(); ++page.currentPage)
                walked += textsOf(wait(query.fetchPage(*database.engine, { page })).rows);
            walked.sort();
            EXPECT_TRUE(walked == expected) << query.pageSQL({});
        }
    }
}

TEST(PageOrderOnPostgreSQL, DoesWithoutRowAddressesWhereTheServerRefusesThem)
{
    // With rights to single columns only, the role can't read system columns such as ctid.
    const SQLTestDatabase database(DatabaseType::postgresql,
                                   tablesOf(DatabaseType::postgresql)
                                       + ";CREATE ROLE reader; GRANT SELECT (lot, name, doc) ON loose TO reader");
    const TableInfo table = *wait(database.engine->fetchSchema()).find("public", "loose");
    wait(database.engine->execute("SET ROLE reader"));
    TablePager pager;
    QStringList walked;
    QObject::connect(&pager, &TablePager::pageArrived, [&](const QueryResult &page) { walked += textsOf(page); });
    const auto settle = [&] { ASSERT_TRUE(eventually([&] { return !pager.isBusy(); })); };
    pager.load(table, database.engine, {});
    settle();
    // The page that load() brings is not sorted yet. The walk starts with the first sorted page,
    // and three pages of 200 make the 600 rows.
    walked.clear();
    pager.setSorts({ { "lot" } });
    settle();
    for (qint64 page = 2; page <= 3; ++page) {
        pager.goToPage(page);
        settle();
    }
    walked.sort();
    QStringList expected = textsOf(wait(database.engine->execute("SELECT lot, name, doc FROM loose")));
    expected.sort();
    EXPECT_TRUE(walked == expected) << walked.size();
    // Roles belong to the whole server and would outlast the database. DROP OWNED takes back the
    // grants first, since a role that still holds some can't be dropped.
    wait(database.engine->execute("RESET ROLE; DROP OWNED BY reader; DROP ROLE reader"));
}

TEST(PageOrderOfViews, DoesWithoutHelpersWhereTheServerRefusesThemOrAllRowsAreOnThePage)
{
    // Both views have 400 rows. In the first, value::numeric fails on 'none' if it is computed
    // before the join has dropped the even n. In the second, the columns differ in collation, so
    // the concatenated text has none of its own.
    const std::pair<DatabaseType, QString> cases[] {
        // Their condition comes before that of the join.
        { DatabaseType::postgresql,
          "CREATE TABLE questions AS SELECT 1 AS id, 'number' AS kind UNION SELECT 0, 'text';"
          "CREATE TABLE answers AS SELECT n % 2 AS question, CASE WHEN n % 2 = 1 THEN n::text ELSE 'none' END AS value "
          "FROM generate_series(1, 800) n;"
          "CREATE VIEW shown AS SELECT value::numeric AS amount FROM answers a JOIN questions q ON q.id = a.question "
          "WHERE q.kind = 'number'" },
        { DatabaseType::mysql,
          "CREATE TABLE parts (a VARCHAR(9) COLLATE utf8mb4_unicode_ci, b VARCHAR(9) COLLATE utf8mb4_general_ci);"
          "INSERT INTO parts WITH RECURSIVE n (id) AS (SELECT 100 UNION ALL SELECT id + 1 FROM n WHERE id < 499) "
          "SELECT id, 'x' FROM n; CREATE VIEW shown AS SELECT CONCAT(a, b) AS amount FROM parts" },
    };
    for (const auto &[type, setUp] : cases) {
        const SQLTestDatabase database(type, setUp);
        TablePager pager;
        QStringList shown;
        QObject::connect(&pager, &TablePager::pageArrived, [&](const QueryResult &page) { shown = textsOf(page); });
        const auto settle = [&] { ASSERT_TRUE(eventually([&] { return !pager.isBusy(); })); };
        pager.load(*wait(database.engine->fetchSchema()).find(database.schema(), "shown"), database.engine, {});
        settle();
        // At 500 all 400 rows fit on one page; at 200 they take two, and there isReadInParts has
        // to be false in the end.
        for (const int pageSize : { 500, 200 }) {
            pager.setPageSize(pageSize);
            settle();
            for (const auto direction : { SortDirection::ascending, SortDirection::descending }) {
                pager.setSorts({ { "amount", direction, NullOrder::last } });
                settle();
                const QString first = database.query(QString("SELECT amount FROM shown ORDER BY amount %1 LIMIT 1")
                                                         .arg(direction == SortDirection::ascending ? "" : "DESC"));
                EXPECT_EQ(shown.value(0), first);
                EXPECT_EQ(shown.size(), std::min(pageSize, 400));
            }
            EXPECT_EQ(pager.query().isReadInParts, pageSize == 500) << int(type);
        }
    }
}

TEST(PageOrderOnPostgreSQL, IsThatOfTheTableWhereverAnotherScanHasStoppedAndWhicheverIndexFits)
{
    // The server lets scans join each other only in tables of a quarter of its buffers.
    const SQLTestDatabase database(
        DatabaseType::postgresql,
        "CREATE TABLE logged AS SELECT n AS id, md5(n::text) AS code, repeat('.', 900) AS body "
        "FROM generate_series(1, 60000) n; CREATE INDEX ON logged (code); ANALYZE logged; "
        "CREATE VIEW shown AS SELECT * FROM logged WHERE code > 'f'");
    const SchemaInfo schema = wait(database.engine->fetchSchema());
    const TableInfo table = *schema.find("public", "logged");
    const auto firstId = [&](const TableQuery &query, const PaginationState &page) {
        return wait(query.fetchPage(*database.engine, { page })).rows.value(0, 0).description();
    };
    // The table has about 55 MB, more than a quarter of the default 128 MB of shared buffers. This
    // query stops after 40,001 rows, and a plain scan after it may begin near there instead of at
    // id 1.
    wait(database.engine->execute("SET random_page_cost = 1.1; SELECT id FROM logged OFFSET 40000 LIMIT 1"));
    EXPECT_EQ(firstId({ .table = table }, {}), "1");

    // The server would read an index for the first page, and the table for the other.
    const TableQuery filtered { .table = table, .filters = { .initialFilter = "code > 'f'" } };
    // Page 11 starts at offset 2000. About one code in sixteen begins with f, so some 3,700 rows
    // match and the page exists.
    for (const PaginationState page : { PaginationState(), PaginationState { .currentPage = 11 } }) {
        EXPECT_EQ(
            firstId(filtered, page),
            database.query(
                QString("SELECT id FROM logged WHERE code > 'f' ORDER BY id LIMIT 1 OFFSET %1").arg(page.offset())));
    }

    // Several workers would share the view's scan.
    wait(database.engine->execute(
        "SET parallel_setup_cost = 0; SET parallel_tuple_cost = 0; SET enable_indexscan = off; "
        "SET enable_bitmapscan = off"));
    const PaginationState late { .currentPage = 11 };
    // The view and the filter select the same rows, so page 11 must start with the same id for
    // both, even where workers could mix up the order.
    EXPECT_EQ(firstId({ .table = *schema.find("public", "shown") }, late), firstId(filtered, late));
}

}
