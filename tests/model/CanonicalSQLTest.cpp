/*
 * Checks that different spellings of a column type or a default value come to one form, by which
 * they can be compared. Each expected form is also fed back in and must come out unchanged, so
 * applying the conversion twice does no harm.
 */
#include "model/sql/CanonicalSQL.h"

#include "support/Testing.h"

using enum DatabaseType;

TEST(CanonicalSQL, GivesEachTypeOneForm)
{
    // In order: dialect, ORM, type as written, expected form. The dialect decides much: TINYINT(1)
    // is a boolean in MySQL while tinyint(4) is not, and Prisma's String differs in each of the
    // three. A type without a rule is only put in lower case.
    const std::tuple<DatabaseType, QString, QString, QString> cases[] {
        { postgresql, "", " Character Varying(255)", "varchar(255)" },
        { postgresql, "", "timestamptz(6)", "timestamp with time zone(6)" },
        { postgresql, "", "numeric(10,2)", "numeric(10,2)" },
        { postgresql, "", "timestamp(3) without time zone", "timestamp(3) without time zone" },
        { mysql, "", "int(11)", "integer(11)" },
        { mysql, "", "TINYINT(1)", "boolean" },
        { mysql, "", "tinyint(4)", "tinyint(4)" },
        { sqlite, "", "INT4", "int4" },
        { postgresql, "Prisma", "String", "text" },
        { mysql, "Prisma", "String", "varchar(191)" },
        { sqlite, "Prisma", "String", "string" },
        { mysql, "Rails", "decimal(10,2)", "decimal" },
        { sqlite, "Django", "ArrayField", "arrayfield" },
    };
    for (const auto &[dialect, orm, type, expected] : cases) {
        EXPECT_EQ(sqlType(type, orm, dialect), expected);
        EXPECT_EQ(canonicalSQLType(expected, dialect), expected);
    }
}

TEST(CanonicalSQL, GivesEachDefaultOneForm)
{
    // Casts and quotes go, and letters become lower case. An empty string is a default of its own,
    // unlike nullopt, which stands for no known default.
    const std::pair<std::optional<QString>, std::optional<QString>> cases[] {
        { "now()", "current_timestamp" },
        { "CURRENT_TIMESTAMP(3)", "current_timestamp(3)" },
        { "'Active'::character varying", "active" },
        { "nextval('users_id_seq'::regclass)", "autoincrement" },
        { "'{}'::text[]", "empty_array" },
        { "ARRAY['a']", "empty_array" },
        { "gen_random_uuid()", "uuid" },
        { "0", "false" },
        { "''", "" },
        { "dbgenerated()", std::nullopt },
    };
    for (const auto &[expression, expected] : cases) {
        EXPECT_EQ(canonicalDefaultExpression(expression), expected);
        EXPECT_EQ(canonicalDefaultExpression(expected), expected);
    }
}
