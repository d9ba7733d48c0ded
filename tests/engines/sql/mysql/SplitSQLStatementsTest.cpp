#include "engines/sql/mysql/SplitSQLStatements.h"

#include "support/Testing.h"

TEST(SplitSQLStatements, CutsWhereTheServerSeesASemicolon)
{
    const std::pair<QString, QStringList> cases[] {
        { " SELECT 1 ;;;\nSELECT 2; ", { "SELECT 1", "SELECT 2" } },
        { "SELECT 'a;b', \"c;d\", `e;f` /* ; */", { "SELECT 'a;b', \"c;d\", `e;f` /* ; */" } },
        { R"(SELECT 'it''s'; SELECT 'it\'s'; SELECT 2)", { "SELECT 'it''s'", R"(SELECT 'it\'s')", "SELECT 2" } },
        { R"(SELECT 1 AS `a\`; SELECT 2)", { R"(SELECT 1 AS `a\`)", "SELECT 2" } },
        { "SELECT 1 -- note; SELECT 2", { "SELECT 1 -- note; SELECT 2" } },
        { "SELECT 1 --note; SELECT 2", { "SELECT 1 --note", "SELECT 2" } },
        { "# first;\nSELECT 1; # last", { "# first;\nSELECT 1" } },
        { "-- only\n; /* comments */ --", {} },
        { "/*!40101 SET NAMES utf8 */; /*M! DO 1 */", { "/*!40101 SET NAMES utf8 */", "/*M! DO 1 */" } },
        { "SELECT 'a; SELECT 2", { "SELECT 'a; SELECT 2" } },
    };
    for (const auto &[script, statements] : cases)
        EXPECT_THAT(splitSQLStatements(script), testing::ElementsAreArray(statements)) << script;
}
