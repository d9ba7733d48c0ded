#include "ai/chat/conversation/WholeStatements.h"

#include "support/Testing.h"

namespace {

using enum DatabaseType;
using enum AIQueryLanguage;

struct Code {
    QString text;
    DatabaseType dialect = postgresql;
    AIQueryLanguage language = sql;
};

TEST(WholeStatements, AreToldByTheirTokensAlone)
{
    const Code whole[] {
        { "UPDATE film SET rate = 1 WHERE id = 7" },
        { "-- tidy up everywhere ...\nDELETE FROM film" },
        { "BEGIN;\nDELETE FROM film WHERE id = 7; -- the one\nCOMMIT;" },
        { "SELECT '...', f.* FROM film f WHERE a = ? ORDER BY 1" },
        { "SELECT a::timestamp without time zone FROM film" },
        { "CREATE TABLE t (a timestamp with time zone not null, b int REFERENCES f ON DELETE CASCADE)" },
        { "CREATE PROCEDURE p() BEGIN DECLARE a INT; IF a > 1 THEN SET a = 2; END IF; END", mysql },
        { "SET foreign_key_checks = ON", mysql },
        { "SELECT * FROM film WHERE id = :id", sqlite },
        { "INSERT INTO film DEFAULT VALUES" },
        { "db.film.find({ a: 1 }).limit(5); // where a is 1", mongodb, mongoShell },
    };
    for (const auto &[text, dialect, language] : whole)
        EXPECT_EQ(doubtAbout(text, language, dialect), "") << text;

    const Code doubtful[] {
        { "UPDATE film SET rate = 1 WHERE" },
        { "SELECT a, ... FROM film" },
        { "SELECT a, … FROM film" },
        { "SELECT (1" },
        { "SELECT 1)" },
        { "SELECT 'a" },
        { "SELECT 1 /* a" },
        { "SELECT 'hidden_text_1'" },
        { "SELECT 'HIDDEN_TEXT'" },
        { "WHERE id = 7" },
        { "psql -c 'DELETE FROM film'" },
        { "" },
        { "db.film.find({ ... })", mongodb, mongoShell },
        { "db.film.find({ a: 1 }", mongodb, mongoShell },
        { "db.film.find({ a: 'hidden_text_1' })", mongodb, mongoShell },
        { "db.film.find({}); db.film.find({})", mongodb, mongoShell },
        { "db.film.deleteMany({})", mongodb, mongoShell },
    };
    for (const auto &[text, dialect, language] : doubtful)
        EXPECT_NE(doubtAbout(text, language, dialect), "") << text;
}

TEST(WholeStatements, MayLackAWhereWhileTheirEndIsNotKnown)
{
    for (const char *text :
         { "UPDATE film SET rate = 1", "DELETE FROM film;", "WITH old AS (SELECT 1) DELETE FROM film",
           "UPDATE film SET rate = (SELECT 1 FROM t WHERE t.id = film.id);",
           "UPDATE film SET rate = 1 -- WHERE id = 7" }) {
        EXPECT_EQ(doubtAbout(text, sql, postgresql), "") << text;
        EXPECT_NE(doubtAbout(text, sql, postgresql, true), "") << text;
    }
    EXPECT_EQ(doubtAbout("SELECT * FROM film", sql, postgresql, true), "");
    EXPECT_EQ(doubtAbout("DELETE FROM film WHERE id = 7", sql, postgresql, true), "");
}

}
