/*
 * Builds a table of ten rows on each SQL engine and checks which ids a filtered TableQuery brings
 * back. The fixture fills the table before each test; idsWhere() turns a FilterSet into page SQL,
 * runs it and joins the ids with blanks, so that an expectation reads like "7 8". Row 10 is NULL
 * in all but its id, which shows how the operators treat NULL.
 */
#include "model/editing/SQLMutationBuilder.h"
#include "support/SQLTestDatabase.h"
#include "tablemode/paging/TableQuery.h"

namespace {

using enum FilterOperator;

class FilterSQL : public testing::TestWithParam<DatabaseType> {
protected:
    /// Table and column have names that end their quotes.
    static inline const QString odd = "o\"d`d %1";

    FilterSQL()
    {
        const SQLMutationBuilder sql(GetParam());
        const QString name = sql.quoteIdentifier(odd);
        const QStringList texts {
            "a\\b", "ab", "first_name", "firstXname", "50%", "500", "\\' OR 1=1 -- ", "it's", ""
        };
        QStringList rows { "(10, NULL, NULL, NULL, NULL)" };
        // Row id has n = (id - 1) * 5, so id 4 gives (4, 15, false, '2024-01-04', 'firstXname').
        // arg() fills both places of %1 at once. The text is appended afterwards, so that a
        // percent sign in it is never taken for a place to fill.
        for (int id = 1; id <= texts.size(); ++id) {
            rows << QString("(%1, %2, %3, '2024-01-0%1', ").arg(id).arg((id - 1) * 5).arg(id < 3 ? "true" : "false")
                    + sql.literal(DatabaseValue::text(texts[id - 1])) + ')';
        }
        m_database.query("CREATE TABLE " + name + " (id INTEGER PRIMARY KEY, n INTEGER, flag BOOLEAN, due DATE, " + name
                         + " VARCHAR(40)); INSERT INTO " + name + " VALUES " + rows.join(','));
    }

    QString idsWhere(FilterSet filters, const QString &initialFilter = {}) const
    {
        filters.initialFilter = initialFilter;
        const TableQuery query { { odd, m_database.schema() }, GetParam(), filters, { { "id" } } };
        const QueryResult page = wait(m_database.engine->execute(query.pageSQL({})));
        QStringList ids;
        for (qsizetype row = 0; row < page.rows->count(); ++row)
            ids << page.value(row, 0).description();
        return ids.join(' ');
    }

    static FilterCondition applied(const QString &column, FilterOperator op, const QString &value)
    {
        return { .column = column, .op = op, .value = value, .state = FilterState::applied };
    }

    // Initialized before the constructor's body, which already queries through it.
    SQLTestDatabase m_database { GetParam() };
};
INSTANTIATE_FOR_SQL_ENGINES(FilterSQL);

TEST_P(FilterSQL, EveryOperatorReturnsTheRowsThatItNames)
{
    const char *all = "1 2 3 4 5 6 7 8 9 10";
    // Wildcards of LIKE count as plain characters: "T_N" finds first_name in spite of its case,
    // but not firstXname. A comparison with NULL is not true, so notEquals drops row 10 as well as
    // row 8. Between skips empty pieces and trims the others, so the stray comma still leaves 5 to
    // 15, the ids 2 to 4, while a single bound filters nothing.
    const std::tuple<QString, FilterOperator, QString, const char *> cases[] {
        { odd, equals, "a\\b", "1" },
        { odd, equals, "\\' OR 1=1 -- ", "7" },
        { odd, equals, "' OR '1'='1", "" },
        { odd, equals, "50%", "5" },
        { odd, equals, QString("a") + QChar::Null + "b", "2" },
        { odd, equals, "", "9" },
        { odd, notEquals, "it's", "1 2 3 4 5 6 7 9" },
        { odd, contains, "T_N", "3" },
        { odd, contains, "%", "5" },
        { odd, contains, "\\", "1 7" },
        { odd, contains, "'", "7 8" },
        { odd, startsWith, "50%", "5" },
        { odd, startsWith, "\\'", "7" },
        { odd, startsWith, "b", "" },
        { odd, isEmpty, "", "9 10" },
        { odd, isNotEmpty, "", "1 2 3 4 5 6 7 8" },
        { odd, between, "it's,it's", "8" },
        { "n", contains, "5", "2 4 6 8" },
        { "n", startsWith, "1", "3 4" },
        { "n", isEmpty, "", "10" },
        { "n", isNotEmpty, "", "1 2 3 4 5 6 7 8 9" },
        { "n", greaterThan, "30", "8 9" },
        { "n", lessThan, "10", "1 2" },
        { "n", greaterOrEqual, "30", "7 8 9" },
        { "n", lessOrEqual, "10", "1 2 3" },
        { "n", between, ", 5 ,\t15 ", "2 3 4" },
        { "n", between, "5", all },
        { "n", between, "5,", all },
        { "n", isNull, "ignored", "10" },
        { "n", isNotNull, "", "1 2 3 4 5 6 7 8 9" },
        { "flag", isTrue, "", "1 2" },
        { "flag", isFalse, "", "3 4 5 6 7 8 9" },
        { "due", before, "2024-01-03", "1 2" },
        { "due", after, "2024-01-07", "8 9" },
    };
    for (const auto &[column, op, value, ids] : cases)
        EXPECT_EQ(idsWhere({ { applied(column, op, value) } }), ids) << column << ' ' << rawValue(op) << ' ' << value;

    // What a backslash means in a quoted text depends on the session. Both servers are switched to
    // the opposite of their default, and the same rows must be found.
    if (GetParam() == DatabaseType::postgresql) {
        wait(m_database.engine->execute("SET standard_conforming_strings = off"));
        EXPECT_EQ(idsWhere({ { applied(odd, contains, "\\' OR 1=1 -- ") } }), "7");
    } else if (GetParam() == DatabaseType::mysql) {
        wait(m_database.engine->execute("SET sql_mode = 'NO_BACKSLASH_ESCAPES'"));
        EXPECT_EQ(idsWhere({ { applied(odd, equals, "a\\b") } }), "1");
        EXPECT_EQ(idsWhere({ { applied(odd, contains, "T_N") } }), "3");
    }
}

TEST_P(FilterSQL, JoinsTheAppliedConditionsAndNarrowsThemByTheInitialFilter)
{
    // The last condition is not in the applied state. Joined by AND it would leave no row, since
    // no id is NULL.
    const QList conditions { applied("id", lessThan, "4"), applied("n", contains, "5"),
                             FilterCondition { .column = "id", .op = isNull } };
    EXPECT_EQ(idsWhere({ conditions }, " \n"), "2");
    EXPECT_EQ(idsWhere({ conditions, FilterCombinator::or_ }), "1 2 3 4 6 8");
    // Both sides need brackets: {1 2 3 4 6 8} and {3 9} share only 3, but AND binds tighter than
    // OR and would let 9 through.
    EXPECT_EQ(idsWhere({ conditions, FilterCombinator::or_ }, "id = 3 OR id = 9"), "3");
    EXPECT_EQ(idsWhere({}, "id = 9\n"), "9");
}

}
