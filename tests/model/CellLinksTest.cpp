/*
 * Checks two things that a cell of a result can lead to: the row that its foreign key refers to,
 * given as a query, and the JSON text that it holds.
 */
#include "model/editing/ForeignKeyNavigation.h"
#include "model/result/CellJSON.h"
#include "support/Testing.h"

using Value = DatabaseValue;

TEST(ForeignKeyNavigation, FollowsTheFirstKeyOfTheColumn)
{
    // owner is in two keys, and the first wins. That key names no schema, so the schema of the
    // table itself, shop, is used, while the key of land brings its own.
    const TableInfo table { .schema = "shop",
                            .foreignKeys = { { "a", "owner", std::nullopt, "people", "id" },
                                             { "b", "owner", "other", "teams", "id" },
                                             { "c", "land", "geo", "lands", "code" } } };
    const auto queryFor = [&](const char *column, const Value &value) {
        const auto navigation = ForeignKeyNavigation::resolve(table, column, [&](const QString &) { return value; });
        // An empty string stands for no navigation, as for a name in different case or a null
        // value, which refers to no row.
        return navigation ? navigation->query(DatabaseType::mysql) : QString();
    };
    EXPECT_EQ(queryFor("owner", Value::integer(-3)), "SELECT * FROM `shop`.`people` WHERE `id` = -3");
    EXPECT_EQ(queryFor("land", Value::text("7")), "SELECT * FROM `geo`.`lands` WHERE `code` = '7'");
    EXPECT_EQ(queryFor("Owner", Value::integer(1)), "");
    EXPECT_EQ(queryFor("owner", Value::null()), "");
}

TEST(CellJSON, IsTheStoredTextOfCellsThatHoldJSON)
{
    // A JSON value counts whatever its declared type, and text in a JSON column counts even when
    // broken. In other columns text must be a complete object or list, so 42 and [1 are refused.
    // The text comes back as stored, with its spaces.
    for (const auto &[type, value, isJSON] : std::initializer_list<std::tuple<const char *, Value, bool>> {
             { "text", Value::json("42"), true },
             { " JSONB ", Value::text("broken {"), true },
             { "text", Value::text("  {\"a\": [1]}\n"), true },
             { "text", Value::text("[1"), false },
             { "text", Value::text("42"), false },
             { "json", Value::null(), false },
             { "json", Value::array("{}"), false },
         }) {
        EXPECT_EQ(jsonText({ "c", type }, value), isJSON ? std::optional(value.asText()) : std::nullopt)
            << value.description();
    }
}
