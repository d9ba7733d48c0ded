#include "ai/service/context/HiddenTexts.h"

#include "support/Testing.h"

namespace {

using enum DatabaseType;

const SchemaInfo shop {
    { { "public",
        { { "login", "public", { { "id" }, { "logIn" }, { "password" } } },
          { "orders",
            "public",
            { { "userId" }, { "state", "state", true, {}, false, 0, QStringList { "paid" } } } } } } }
};

/// With "<1>" for the mark hidden_text_1.
QString shortened(QString text)
{
    static const QRegularExpression mark("hidden_text_(\\d+)");
    return text.replace(mark, "<\\1>");
}

}

TEST(HiddenTexts, AreAllThatMayBeSecrets)
{
    const std::tuple<DatabaseType, QString, QString> cases[] {
        { mysql, "SELECT * FROM card WHERE pin = '1234' OR pin IN (\"eve\", 4711) LIMIT 1000",
          "SELECT * FROM card WHERE pin = '<1>' OR pin IN (\"<2>\", <3>) LIMIT 1000" },
        { sqlite,
          "SELECT \"userId\", u.\"x\" AS \"X\" FROM u WHERE a <> \"b\" AND a == \"c\" OR pin LIKE `d` ORDER BY \"X\"",
          "SELECT \"userId\", u.\"x\" AS \"X\" FROM u WHERE a <> \"<1>\" AND a == \"<2>\" OR pin LIKE `<3>` ORDER BY "
          "\"X\"" },
        { postgresql, "SELECT crypt('hunter7', gen_salt('bf')), ROW(\"eve\", $$x$$), E'\\n', X'41'",
          "SELECT crypt('<1>', gen_salt('<2>')), ROW(\"<3>\", $$<4>$$), E'<5>', X'<6>'" },
        { mongodb, "db.login.find({ \"name\": \"eve\", pin: /^12\\/3'/i, n: { $in: [/a/, 7] } }) // it's",
          "db.login.find({ \"name\": \"<1>\", pin: /<2>/i, n: { $in: [/<3>/, 7] } }) //<4>" },
        { postgresql, "SELECT 1 -- all\n/* WHERE pin = '12' */", "SELECT 1 -- <1>\n/*<2>*/" },

        { sqlite, "SELECT 1 WHERE pin = 'ключ' -- https://me:abc@host", "SELECT 1 WHERE pin = '<1>' -- <2>" },

        // Where passwords are spoken of, a text that looks harmless may be one, and so may one without quotes.
        { postgresql, "UPDATE login SET (\"logIn\", password) = ('orders', hunter7) WHERE id = 2 -- all",
          "UPDATE login SET (\"logIn\", password) = ('<1>', <2>) WHERE id = 2 -- <3>" },
        { postgresql,
          "INSERT INTO login (id, \"logIn\", password) VALUES (DEFAULT, \"eve\", hunter7), (lower('Z'), NULL, '')",
          "INSERT INTO login (id, \"logIn\", password) VALUES (DEFAULT, \"<1>\", <2>), (lower('<3>'), NULL, '')" },
        { mongodb, "db.login.find({ password: /hunter7/, id: eve })", "db.login.find({ password: /<1>/, id: <2> })" },
        { postgresql, "CREATE FUNCTION f() AS $$ SELECT token FROM t WHERE a = 'b' $$LANGUAGE sql",
          "CREATE FUNCTION f() AS $$ SELECT token FROM t WHERE a = '<1>' $$LANGUAGE sql" },
        { postgresql, "ALTER USER u PASSWORD $$my own$$; SET app.secret TO abc",
          "ALTER USER u PASSWORD '<1>'; SET app.secret TO '<2>'" },

        // The quotes were forgotten, or are those of a letter.
        { postgresql, "INSERT INTO login (nme, password) VALUES (eve, P@ssw0rd!-x)",
          "INSERT INTO login (nme, password) VALUES (<1>, <2>)" },
        { postgresql, "CREATE USER eve WITH PASSWORD hunter7! LOGIN", "CREATE USER eve WITH PASSWORD <1> LOGIN" },
        { mysql, "INSERT INTO staff VALUES (3, 'a', NULL), (3, eve, 7abc!)",
          "INSERT INTO staff VALUES (3, '<1>', NULL), (3, <2>, <3>)" },
        { postgresql, "INSERT INTO password_resets (emial) VALUES (NULL)", {} },
        { postgresql, "CREATE ROLE eve PSSWORD 'hunter7'", "CREATE ROLE eve PSSWORD '<1>'" },
        { mysql, "UPDATE staff SET pasword = 'a', passowrd = 'b'",
          "UPDATE staff SET pasword = '<1>', passowrd = '<2>'" },
        { mysql, "CREATE USER eve IDENTIFIED BY hunter7", "CREATE USER eve IDENTIFIED BY <1>" },
        { postgresql, "UPDATE login SET password = hunter7' WHERE id = 2",
          "UPDATE login SET password = <1>' WHERE id = <2>" },
        { mysql, "UPDATE login SET password = MD5(hunter7), a = concat(b)",
          "UPDATE login SET password = MD5(<1>), a = concat(b)" },
        { postgresql, "UPDATE login SET password = ‘my hunter7’", "UPDATE login SET password = ‘<1> <2>’" },

        { sqlite, "PRAGMA key = 'hunter7'", "PRAGMA key = '<1>'" },
        { mysql, "SELECT 1 WHERE pin = 4711 AND password LIKE hunter7",
          "SELECT 1 WHERE pin = <1> AND password LIKE <2>" },

        // A quotation mark too many turns the texts inside out.
        { postgresql, "INSERT INTO login VALUES ('O'Brien', 'hunter!7')",
          "INSERT INTO login VALUES ('<1>'<2>', '<3>')" },
        { postgresql, "SELECT pin FROM t WHERE a = 'O'Brien' AND b = 'hunter7' ORDER BY a",
          "SELECT pin FROM t WHERE a = '<1>'<2>' AND <3> = '<4>' ORDER BY <5>" },
        { mysql, "UPDATE login SET pin = 'b', note = 'it's', c = 'd'",
          "UPDATE login SET pin = '<1>', <2> = '<3>'<4>', <5> = '<6>'" },

        // Other queries go out as they are.
        { postgresql, "SELECT to_char(day, 'YYYY-MM') FROM orders WHERE name = \"Ann\" OR note = 'it's' -- 'all'", {} },
        { mongodb, "db.orders.find({ name: /^a/, day: { $gt: \"2024\" } }) // it's", {} },
    };
    for (const auto &[dialect, query, told] : cases)
        EXPECT_EQ(shortened(HiddenTexts().hideIn(query, dialect, shop)), told.isEmpty() ? query : told);
}

TEST(HiddenTexts, AreTheUsersAgainInWhatTheModelMakesOfTheQuery)
{
    const std::tuple<DatabaseType, QString, QString, QString> cases[] {
        { postgresql, "SELECT pin, 'it''s', E'\\n', $$a$$, 4711, \"eve\", 'it''s' /* '1' */", {}, {} },
        { mysql, "SELECT pin, \"O'Brien\", 'it\\'s', '%50%%', 'a\n' # 'a'", {}, {} },
        { mysql, "SELECT id, -- it's\n token FROM login WHERE id = 4711/* a */", {}, {} },
        { postgresql, "SELECT pin, 'EUR'", "SELECT ' <1>'", "SELECT ' EUR'" },
        { mongodb, "db.t.find({ pin: /^b\\/'/i, c: \"d\" })", {}, {} },
        { postgresql, "SELECT 1 WHERE pin = 'it''s' -- it's", "SELECT 1 WHERE s ILIKE '%<1>%' -- <2>",
          "SELECT 1 WHERE s ILIKE '%it''s%' -- it's" },
        { postgresql, "SELECT pin, 'it''s'", "CREATE FUNCTION f() AS $$ SELECT '<1>' $$",
          "CREATE FUNCTION f() AS $$ SELECT 'it''s' $$" },
        // The model mends the quotes.
        { postgresql, "SELECT 1 WHERE pin = \"eve\"", "SELECT 1 WHERE s = '<1>'", "SELECT 1 WHERE s = 'eve'" },
        { postgresql, "SELECT 1 WHERE pin = 'O'Brien'", "SELECT 1 WHERE s = '<1>''<2>'",
          "SELECT 1 WHERE s = 'O''Brien'" },
        { postgresql, "SELECT 1 WHERE pin = 'a b AND c > 5", "SELECT 1 WHERE s = '<1> <2>' AND <3> > <4>",
          "SELECT 1 WHERE s = 'a b' AND c > 5" },
        { mysql, "INSERT INTO t VALUES ('O'Brien') -- a b", {}, {} },
        { mysql, "SELECT pin, \"O'Brien\"", "SELECT '<1>'", "SELECT \"O'Brien\"" },
        { postgresql, "SELECT 1 WHERE password = a!b", "SELECT 1 WHERE password = '<1>'",
          "SELECT 1 WHERE password = 'a!b'" },
        { postgresql, "SELECT 1 WHERE pin = ‘b c’", "SELECT 1 WHERE a = '<1> <2>'", "SELECT 1 WHERE a = 'b c'" },
        // It does not fit, was never hidden, or is a secret.
        { postgresql, "SELECT pin, E'\\n'", "SELECT 'a <1>', '<9>'", "SELECT 'a hidden_text_1', 'hidden_text_9'" },
        { mongodb, "db.t.find({ pin: \"b+\" })", "db.t.find({ a: /<1>/i })", "db.t.find({ a: /hidden_text_1/i })" },
        { postgresql, "ALTER ROLE me PASSWORD 'hunter7'", "<1>", "hidden_text_1" },
    };
    static const QRegularExpression number("<(\\d)>");
    for (auto [dialect, query, answer, shown] : cases) {
        HiddenTexts texts;
        const QString told = texts.hideIn(query, dialect);
        EXPECT_TRUE(HiddenTexts::areIn(told));
        EXPECT_EQ(texts.putBackInQuery(answer.isEmpty() ? told : answer.replace(number, "hidden_text_\\1"), dialect),
                  answer.isEmpty() ? query : shown);
    }
    HiddenTexts texts;
    texts.hideIn("SELECT pin, 'it''s'", postgresql);
    EXPECT_EQ(texts.putBackIn("Where it is 'hidden_text_1':\n```sql\nSELECT 'hidden_text_1'\n```", postgresql),
              "Where it is 'it''s':\n```sql\nSELECT 'it''s'\n```");
    // It stays hidden, but the next query is told its numbers and names.
    texts.hideIn("INSERT INTO login VALUES (4711, Ann, 'O'Brien')", postgresql);
    EXPECT_EQ(texts.hideIn("SELECT 4711, Ann, Brien, 'it''s'", postgresql), "SELECT 4711, Ann, Brien, 'hidden_text_1'");
}
