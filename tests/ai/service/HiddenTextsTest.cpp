#include "ai/service/context/HiddenTexts.h"

#include "support/Testing.h"

namespace {

using enum DatabaseType;

/// With "1" for the mark 'hidden_text_1'.
QString shortened(QString text)
{
    static const QRegularExpression mark("'hidden_text_(\\d+)'");
    return text.replace(mark, "<\\1>");
}

}

TEST(HiddenTexts, AreSecretsAndAllThatMayBeOne)
{
    const std::tuple<DatabaseType, QString, QString> cases[] {
        { postgresql,
          "ALTER USER u PASSWORD $$my own$$; UPDATE staff SET \"password\" = 'it''s', note = md5('a') -- 'b'",
          "ALTER USER u PASSWORD <1>; UPDATE staff SET \"password\" = <2>, note = md5(<3>) " },
        { mysql, "INSERT INTO login (login, password) VALUES ('mike', \"secret\")",
          "INSERT INTO login (login, password) VALUES (<1>, <2>)" },
        { sqlite, "SELECT 1 WHERE password = \"a b\" OR password = 12",
          "SELECT 1 WHERE password = <1> OR password = <2>" },
        { mongodb, "db.login.find({ \"password\": { $eq: \"secret\" } })",
          "db.login.find({ \"password\": { $eq: <1> } })" },
        { postgresql, "INSERT INTO staff_login VALUES (3, 'eve', 'hunter7')",
          "INSERT INTO staff_login VALUES (3, <1>, <2>)" },
        { postgresql,
          "INSERT INTO login (id, \"logIn\", password) VALUES (DEFAULT, \"eve\", hunter7), (lower('Z'), NULL, 'b')",
          "INSERT INTO login (id, \"logIn\", password) VALUES (DEFAULT, <1>, <2>), (lower(<3>), NULL, <4>)" },
        // A quotation mark too many turns the texts inside out.
        { postgresql, "INSERT INTO login (login, password) VALUES ('O'Brien', 'hunter7')",
          "INSERT INTO login (login, password) VALUES (<1>" },
        { mysql, "UPDATE login SET a = 'b', note = 'it's', password = 'hunter7', c = 'it's'",
          "UPDATE login SET a = <1>, note = <2>" },
        { postgresql, "UPDATE login SET note = '5' wide', password = '!x'", "UPDATE login SET note = <1>" },
        { mongodb, "db.login.insertOne({ name: 'O'Brien', password: 'hunter7' })", "db.login.insertOne({ name: <1>" },
        { mysql, "UPDATE wp_users SET user_pass = 'hunter7'", "UPDATE wp_users SET user_pass = <1>" },
        { mongodb, "db.auth('eve', 'hunter7')", "db.auth(<1>, <2>)" },
        { mysql, "SELECT 'mike' FROM passengers", {} },
        { mysql, "INSERT staff SELECT 3, 'eve', 'hunter7'", "INSERT staff SELECT 3, <1>, <2>" },
        { postgresql, "SELECT crypt('hunter7', gen_salt('bf'))", "SELECT crypt(<1>, gen_salt(<2>))" },
        { mysql, "SELECT SHA2('hunter7', 256)", "SELECT SHA2(<1>, 256)" },
        { postgresql, "SET app.secret TO abc", "SET app.secret TO <1>" },
        { postgresql, "COPY t FROM PROGRAM 'curl -u me:abc x'", "COPY t FROM PROGRAM <1>" },
        { postgresql, "SELECT 'https://me:abc@host', 'open' -- sk-0123456789", "SELECT <1>, 'open' -- [REDACTED]" },
        { postgresql, "SELECT 'a' WHERE token_type = 'a' AND b = ''", "SELECT <1> WHERE token_type = <1> AND b = ''" },
        { mysql, "SELECT 1 WHERE token = X'41'", "SELECT 1 WHERE token = X<1>" },
        { postgresql, "CREATE FUNCTION f() AS $$ SELECT token $$LANGUAGE sql",
          "CREATE FUNCTION f() AS <1>LANGUAGE sql" },
        { mysql, "SELECT 1 WHERE token = null", {} },
        { mysql, "SELECT 'mike' -- as ever", {} },
        { postgresql, "INSERT INTO staff (id, name) VALUES (3, 'eve')", {} },
    };
    for (const auto &[dialect, query, told] : cases)
        EXPECT_EQ(shortened(HiddenTexts().hideIn(query, dialect)), told.isEmpty() ? query : told);
}

TEST(HiddenTexts, AreTheUsersAgainInWhatTheModelMakesOfTheQuery)
{
    HiddenTexts texts;
    const QString query = "SELECT token FROM t WHERE status = 'it''s' AND n = E'\\n' AND password = 12";
    const QString told = texts.hideIn(query, postgresql);
    EXPECT_EQ(texts.putBackInQuery(told, postgresql), query);
    EXPECT_EQ(shortened(texts.hideIn("SELECT 'it''s', 'new'", postgresql)), "SELECT <1>, 'new'")
        << "once hidden, for ever";

    const std::pair<QString, QString> cases[] {
        { "SELECT 1 WHERE s ILIKE '%hidden_text_1%'", "SELECT 1 WHERE s ILIKE '%it''s%'" },
        { "SELECT hidden_text_3, \"hidden_text_1\"", "SELECT 12, 'it''s'" },
        { "CREATE FUNCTION f() AS $$ SELECT 'hidden_text_1' $$", "CREATE FUNCTION f() AS $$ SELECT 'it''s' $$" },
        // does not fit, or was never hidden
        { "SELECT 'a hidden_text_2', 'hidden_text_9'", {} },
    };
    for (const auto &[answer, shown] : cases)
        EXPECT_EQ(texts.putBackInQuery(answer, postgresql), shown.isEmpty() ? answer : shown);
    EXPECT_EQ(texts.putBackIn("Where it is 'hidden_text_1':\n```sql\nSELECT 'hidden_text_1'\n```", postgresql),
              "Where it is 'it''s':\n```sql\nSELECT 'it''s'\n```");

    const QString secret = texts.hideIn("ALTER ROLE me PASSWORD 'hunter7'", postgresql);
    EXPECT_EQ(texts.putBackInQuery(secret, postgresql), secret);
    EXPECT_TRUE(HiddenTexts::areIn(secret));
}
