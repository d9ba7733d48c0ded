/*
 * Feeds MySQL scripts to splitSQLStatements and compares the pieces with the expected ones. One
 * test takes short scripts in which quotes, comments or stray semicolons decide where to cut. The
 * other joins many whole statements into one script and expects each of them back, so a block that
 * is closed too early or opened by mistake shows up as a shifted list.
 */
#include "model/sql/SplitSQLStatements.h"

#include "support/Testing.h"

TEST(SplitSQLStatements, CutsWhereTheServerSeesASemicolon)
{
    // Each script stands beside its pieces, which come back trimmed and without the semicolon; a
    // piece that is empty or only a plain comment is dropped. A backslash escapes a quote inside
    // '…' but not a backtick inside `…`. Two dashes open a comment only before a space or the end,
    // so "--note;" is cut and "-- note;" is not. An unclosed quote runs to the end of the script.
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
        EXPECT_THAT(splitSQLStatements(script, DatabaseType::mysql), testing::ElementsAreArray(statements)) << script;
}

TEST(SplitSQLStatements, LeavesTheBodyOfARoutineWhole)
{
    // Words such as begin, end, if, case and repeat also occur here as columns, functions, labels
    // and a routine's name, where they must not count as blocks. The bare BEGIN opens a
    // transaction: taken for a block, it would swallow the SELECT after it.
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
        R"(CREATE TRIGGER IF NOT EXISTS t BEFORE INSERT ON s FOR EACH ROW
           IF NOT IF(NEW.a, 0, 1) THEN SET NEW.b = REPEAT('b', 2); SET NEW.c = 1;
           ELSEIF CASE NEW.a WHEN 1 THEN 0 END THEN SET NEW.b = IF(1, 2, 3);
           ELSE SET NEW.b = 4; END IF)",
        "CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO CASE DAY(NOW()) WHEN 1 THEN DO 1; DO 2; ELSE DO 3; END CASE",
        "CREATE PROCEDURE r() l: LOOP SET @a = 1; LEAVE l; END LOOP l",
        "CREATE PROCEDURE r(a INT) WHILE a > 0 DO SET a = a - 1; SET @b = a; END WHILE",
        "CREATE PROCEDURE r(a INT) REPEAT SET a = a - 1; UNTIL a < 0 END REPEAT",
        "CREATE PROCEDURE r() BEGIN FOR i IN 1..3 DO SET @a = i; END FOR; INSERT INTO s (begin, end) VALUES (1, 2); "
        "END",
        "CREATE FUNCTION shop.repeat(a INT) RETURNS INT RETURN a",
        "CREATE FUNCTION f(a INT) RETURNS INT RETURN IF(a, REPEAT('a', 2), CASE WHEN IF(a, 1, 2) THEN 3 END)",
        "BEGIN NOT ATOMIC SET @a = 1; SET @b = 2; END",
        "IF @a THEN SET @a = 1; SET @b = 2; END IF",
        "CREATE TABLE event (begin int, end int)",
        "BEGIN",
        "SELECT CASE 1 WHEN 1 THEN 2 END",
    };
    QStringList script;
    // The expected views point into these strings, so the list has to outlive the comparison.
    std::ranges::copy(statements, std::back_inserter(script));
    EXPECT_EQ(splitSQLStatements(script.join(";\n"), DatabaseType::mysql),
              QList<QStringView>(script.begin(), script.end()));
}
