/*
 * Compares what splitSQLStatements cuts out of a script with the statements expected. One test
 * covers semicolons in quotes and comments, the other puts whole routines behind one another and
 * expects the same list back.
 */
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

TEST(SplitSQLStatements, LeavesTheBodyOfARoutineWhole)
{
    const QString statements[] {
        "CREATE PROCEDURE p() BEGIN END",
        R"(create definer = `a b`@localhost function f(a int) returns int
           begin
               declare continue handler for not found begin end;
               if a then return case a when 1 then 2 else 3 end; end if;
               again: while a > 0 do set a = a - 1; end while again;
               case a when 1 then if a then return 1; end if; else begin return 2; end; end case;
               repeat set a = 1; until a end repeat;
               return 3;
           end)",
        "CREATE OR REPLACE TRIGGER t BEFORE INSERT ON s FOR EACH ROW l: BEGIN SET NEW.end = 1, NEW.begin = 2; END l",
        "ALTER EVENT e DO BEGIN DELETE FROM s; /* END; */ END",
        "CREATE PROCEDURE q() DELETE FROM s",
        "CREATE TABLE event (begin int, end int)",
        "BEGIN",
        "SELECT CASE 1 WHEN 1 THEN 2 END",
    };
    QStringList script;
    std::ranges::copy(statements, std::back_inserter(script));
    // Each routine has a neighbour, so an END counted wrongly would show: one too few glues two
    // together, one too many cuts inside.
    EXPECT_EQ(splitSQLStatements(script.join(";\n")), QList<QStringView>(script.begin(), script.end()));
}
