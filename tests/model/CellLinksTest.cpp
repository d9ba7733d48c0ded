#include "model/CellJSON.h"
#include "model/ForeignKeyNavigation.h"
#include "support/Testing.h"

#include <cmath>

using Value = DatabaseValue;

TEST(ForeignKeyNavigation, FollowsTheFirstKeyOfTheColumn)
{
    const TableInfo table { .schema = "shop",
                            .foreignKeys = { { "a", "owner", std::nullopt, "people", "id" },
                                             { "b", "owner", "other", "teams", "id" },
                                             { "c", "land", "geo", "lands", "code" } } };
    const auto resolve
        = [&](const char *column, const Value &value) { return ForeignKeyNavigation::resolve(table, column, value); };
    EXPECT_EQ(resolve("owner", Value::integer(-3)), (ForeignKeyNavigation { "people", "shop", "id", "-3", true }));
    EXPECT_EQ(resolve("land", Value::text("7")), (ForeignKeyNavigation { "lands", "geo", "code", "7", false }));
    EXPECT_TRUE(resolve("owner", Value::double_(3)).value().filterIsNumeric);
    EXPECT_FALSE(resolve("owner", Value::double_(NAN)).value().filterIsNumeric);
    EXPECT_EQ(resolve("Owner", Value::integer(1)), std::nullopt);
    for (const Value &value : { Value::null(), Value::date({}), Value::data("x"), Value::array("{1}") })
        EXPECT_EQ(resolve("owner", value), std::nullopt);
}

TEST(CellJSON, IsTheStoredTextOfCellsThatHoldJSON)
{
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
