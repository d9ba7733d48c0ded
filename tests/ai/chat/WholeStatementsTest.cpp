#include "ai/chat/conversation/WholeStatements.h"

#include "support/Testing.h"

namespace {

using enum DatabaseType;
using enum AIQueryLanguage;

struct Code {
    QString text;
    QString besides {};
    DatabaseType dialect = postgresql;
    AIQueryLanguage language = sql;
};

TEST(WholeStatements, AreOnlyWhatNothingCanBeMissingFrom)
{
    const Code whole[] {
        { "UPDATE film SET rate = 1 WHERE id = 7", "This changes film 7, where it matters." },
        { "UPDATE film SET rate = 1;", "This changes all films." },
        { "-- tidy up\nDELETE FROM film" },
        { "SELECT * FROM film", "Here you are. Where else may I help?" },
        { "SELECT * FROM film;", "Or only some:\nWHERE id = 7" },
        { "BEGIN;\nDELETE FROM film WHERE id = 7; -- the one\nCOMMIT;" },
        { "SELECT 'Loading...', f.* FROM film f WHERE a = ? ORDER BY 1" },
        { "CREATE TABLE t (a timestamp with time zone not null, b int REFERENCES f ON DELETE CASCADE)" },
        { "CREATE PROCEDURE p() BEGIN DECLARE a INT; IF a > 1 THEN SET a = 2; END IF; END", {}, mysql },
        { "SET foreign_key_checks = ON", {}, mysql },
        { "INSERT INTO film DEFAULT VALUES" },
        { "db.film.find({ a: 1 }).limit(5); // where a is 1", {}, mongodb, mongoShell },
    };
    for (const auto &[text, besides, dialect, language] : whole)
        EXPECT_TRUE(areSurelyWhole(text, language, dialect, besides)) << text;

    const Code doubtful[] {
        { "UPDATE film SET rate = 1", "But only for one film: WHERE id = 7" },
        { "UPDATE film SET rate = 1;", "where id = 7" },
        { "UPDATE film SET rate = 1", "With the condition id = 7" },
        { "UPDATE film SET rate = (SELECT 1 FROM t WHERE t.id = film.id);", "Mind the WHERE." },
        { "WITH old AS (SELECT 1) DELETE FROM film", "For which film?" },
        { "UPDATE film SET rate = 1 -- WHERE id = 7" },
        { "UPDATE film SET rate = 1 WHERE a = 1", "And to be sure:\nAND id = 7" },
        { "UPDATE film SET rate = 1 only for film 7: WHERE id = 7" },
        { "update film set rate = 1 only for film 7: where id = 7" },
        { "UPDATE film SET rate = 1; WHERE id = 7" },
        { "UPDATE film SET rate = 1 WHERE" },
        { "UPDATE film SET rate = 1 WHERE title = '...'" },
        { "DELETE FROM film /* ... */" },
        { "SELECT a, ... FROM film" },
        { "SELECT a, … FROM film" },
        { "SELECT * FROM film", "Or only some:\nWHERE id = 7" },
        { "SELECT (1" },
        { "SELECT 'a" },
        { "WHERE id = 7" },
        { "psql -c 'DELETE FROM film'" },
        { "" },
        { "db.film.find({ ... })", {}, mongodb, mongoShell },
        { "db.film.find({ a: 1 }", {}, mongodb, mongoShell },
        { "db.film.find({}); db.film.find({})", {}, mongodb, mongoShell },
        { "db.film.deleteMany({})", {}, mongodb, mongoShell },
    };
    for (const auto &[text, besides, dialect, language] : doubtful)
        EXPECT_FALSE(areSurelyWhole(text, language, dialect, besides)) << text << besides;
}

}
