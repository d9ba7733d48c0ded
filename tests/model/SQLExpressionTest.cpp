#include "model/sql/SQLExpression.h"

#include "support/Testing.h"

TEST(SQLExpression, HasOneSpelling)
{
    const std::tuple<QString (*)(const QString &), QString, QString> cases[] {
        { normalizeSQLExpression, "  lower( \"email\" )  ", "lower(email)" },
        { normalizeSQLExpression, "f( 'a'  ::\ntext , ( \"userId\" ) )", "f('a'::text,(\"userId\"))" },
        { normalizeSQLExpression, R"("a""b")", R"("a""b")" },
        { normalizeSQLExpression, R"(j  @> '{"on": [1,  "it''s"]}' :: json)", R"(j @> '{"on": [1,  "it''s"]}'::json)" },
        { normalizeSQLExpression, R"("it's  , a" || ' ( "b" ) ' || "c")", R"("it's  , a" || ' ( "b" ) ' || c)" },
        { normalizeSQLExpressionLowercased, "NUMERIC ( 10 , 2 )", "numeric(10,2)" },
        { normalizeSQLExpressionLowercased, "TIME(3)  WITH TIME ZONE", "time(3) with time zone" },
        { normalizeSQLExpressionLowercased, R"('A' :: "My""Type"[])", R"('a' :: "My""Type"[])" },
        { lowercasedOutsideQuotes, R"( LOWER('A"''B', "C'") OR D)", R"( lower('A"''B', "C'") or d)" },
    };
    for (const auto &[normalize, text, expected] : cases)
        EXPECT_EQ(normalize(text), expected);
}
