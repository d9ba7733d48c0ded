/*
 * Feeds statements and server messages to withoutSecrets and withoutExcerpts and compares the text
 * that comes back word for word. One table holds SQL in three dialects, the other error messages,
 * and each is run by a single loop. The SQL table has two halves: statements whose secret has to
 * give way to a mark, and statements that only look as if they held one and have to come back
 * untouched. The second half matters as much as the first, because a masked statement cannot be
 * run again as it stands.
 */
#include "model/sql/SQLSecrets.h"

#include "support/Testing.h"

// What is masked depends on where a value stands and not on what it looks like: in the second case
// abc goes from the setting, while 'abc' in the SELECT after it stays. The mark takes the place of
// the literal with its quotes, but a prefix such as U& or X remains in front of it. Where a secret
// may sit inside a longer text, as in a connection string, a command line or a statement given to
// EXECUTE, the whole literal goes.
TEST(SQLSecrets, AreWhatStatementsGiveToLoginsSettingsAndPrograms)
{
    using enum DatabaseType;
    // Nested and unfinished text counts too. The body of a DO block or a function is masked
    // statement by statement, so PERFORM 'me' survives between two masked ones, and MySQL's
    // executable comments are read as the SQL they contain. In PASSWORD 'abc without a closing
    // quote the mark covers the rest of the text. An empty third string means that the statement
    // has to come back as it went in.
    const std::tuple<DatabaseType, QString, QString> cases[] {
        { postgresql, "ALTER ROLE u PASSWORD 'a''b' VALID UNTIL '2030-01-01'",
          "ALTER ROLE u PASSWORD * VALID UNTIL '2030-01-01'" },
        { postgresql, "SET app.jwt_secret TO abc; SELECT 'abc'", "SET app.jwt_secret TO *; SELECT 'abc'" },
        { postgresql, "ALTER DATABASE d SET \"app.token\" = 'abc', 7", "ALTER DATABASE d SET \"app.token\" = *" },
        { postgresql, "ALTER SYSTEM SET primary_conninfo = 'host=h password=abc'",
          "ALTER SYSTEM SET primary_conninfo = *" },
        { postgresql, "ALTER DATABASE d SET app.all = '{\"jwt_secret\": \"abc\"}'",
          "ALTER DATABASE d SET app.all = *" },
        { postgresql, "ALTER SYSTEM SET archive_command = 'curl -u me:abc h'", "ALTER SYSTEM SET archive_command = *" },
        { postgresql, "COPY t FROM PROGRAM 'curl -u me:abc h' (FORMAT 'csv')", "COPY t FROM PROGRAM * (FORMAT 'csv')" },
        { postgresql, "CREATE SUBSCRIPTION s CONNECTION 'host=h' PUBLICATION p",
          "CREATE SUBSCRIPTION s CONNECTION * PUBLICATION p" },
        { postgresql, "ALTER USER MAPPING FOR u SERVER s OPTIONS (SET user 'me', SET password 'abc')",
          "ALTER USER MAPPING FOR u SERVER s OPTIONS (SET user 'me', SET password *)" },
        { postgresql, "CREATE USER MAPPING FOR u SERVER s OPTIONS (\"user\" 'me', \"password\" 'abc')",
          "CREATE USER MAPPING FOR u SERVER s OPTIONS (\"user\" 'me', \"password\" *)" },
        { postgresql, "ALTER ROLE loop PASSWORD $$abc$$", "ALTER ROLE loop PASSWORD *" },
        { postgresql,
          "DO $do$ BEGIN IF NOT EXISTS (SELECT 'me') THEN CREATE ROLE me PASSWORD 'abc'; END IF; "
          "EXECUTE 'ALTER ROLE me PASSWORD ''abc'''; PERFORM 'me'; SET a.token = 'abc'; END $do$; SELECT 'abc'",
          "DO $do$ BEGIN IF NOT EXISTS (SELECT 'me') THEN CREATE ROLE me PASSWORD *; END IF; "
          "EXECUTE *; PERFORM 'me'; SET a.token = *; END $do$; SELECT 'abc'" },
        { postgresql, "DO $$ BEGIN CREATE ROLE me PASSWORD 'abc", "DO $$ BEGIN CREATE ROLE me PASSWORD *" },
        { postgresql, "CREATE FUNCTION f() RETURNS void AS $$ ALTER ROLE me PASSWORD 'abc' $$ LANGUAGE sql",
          "CREATE FUNCTION f() RETURNS void AS $$ ALTER ROLE me PASSWORD * $$ LANGUAGE sql" },
        { postgresql, "SELECT 'a', t.* FROM dblink('host=h password=abc', 'SELECT 1') t(a int)",
          "SELECT 'a', t.* FROM dblink(*, 'SELECT 1') t(a int)" },
        { postgresql, "CREATE TABLE t AS SELECT * FROM dblink('postgres://me:abc@h/d', 'SELECT 1') t(a int)",
          "CREATE TABLE t AS SELECT * FROM dblink(*, 'SELECT 1') t(a int)" },
        { postgresql, "ALTER ROLE u PASSWORD U&'abc'", "ALTER ROLE u PASSWORD U&*" },
        { mysql, "/*!50000 CREATE USER me IDENTIFIED BY 'abc' */", "/*!50000 CREATE USER me IDENTIFIED BY * */" },
        { mysql, "CREATE USER me /*M!100100 IDENTIFIED BY */ 'abc'", "CREATE USER me /*M!100100 IDENTIFIED BY */ *" },
        { mysql, "PREPARE s FROM 'CREATE USER me IDENTIFIED BY \"abc\"'", "PREPARE s FROM *" },
        { mysql, "SET PASSWORD FOR 'me'@'h' = PASSWORD('abc'), @a = 'b'", "SET PASSWORD FOR 'me'@'h' = *, @a = 'b'" },
        { mysql, "CREATE USER 'me'@'h' IDENTIFIED WITH x BY 'abc'", "CREATE USER 'me'@'h' IDENTIFIED WITH x BY *" },
        { mysql, "CLONE INSTANCE FROM 'me'@'h':3306 IDENTIFIED BY 'abc'",
          "CLONE INSTANCE FROM 'me'@'h':3306 IDENTIFIED BY *" },
        { mysql, "CHANGE MASTER TO MASTER_HOST='h', MASTER_PASSWORD='abc'",
          "CHANGE MASTER TO MASTER_HOST='h', MASTER_PASSWORD=*" },
        { sqlite, "ATTACH 'f' AS g KEY \"abc\"; ATTACH 'f' AS g KEY X'2f'; PRAGMA key('abc')",
          "ATTACH 'f' AS g KEY *; ATTACH 'f' AS g KEY X*; PRAGMA key(*)" },
        { sqlite, "PRAGMA key(\"abc\"); PRAGMA g.hexrekey = 'abc'", "PRAGMA key(*); PRAGMA g.hexrekey = *" },
        { postgresql, "ALTER USER u SET PASSWORD 'abc'", "ALTER USER u SET PASSWORD *" },
        { postgresql,
          "CREATE ROLE u PASSWORD = 'abc'; CREATE ROLE u PASSWORD \"abc\"", // refused, but maybe the right one
          "CREATE ROLE u PASSWORD = *; CREATE ROLE u PASSWORD *" },
        { postgresql, "CREATE FOREIGN TABLE t (token \"Kind\") SERVER s OPTIONS (table 't', password 'abc')",
          "CREATE FOREIGN TABLE t (token \"Kind\") SERVER s OPTIONS (table 't', password *)" },
        { postgresql, "CREATE USER MAPPING FOR u SERVER s OPTIONS (user 'me', pass 'abc')",
          "CREATE USER MAPPING FOR u SERVER s OPTIONS (user 'me', pass *)" },
        { mysql, "SET @smtp_pass = 'abc', @pass = 'abc', @a = 'b', @mail = '{\"user\": \"me\", \"pass\": \"abc\"}'",
          "SET @smtp_pass = *, @pass = *, @a = 'b', @mail = *" },
        // worth running again
        { postgresql, "SET search_path TO a, b", {} },
        { postgresql, "COPY t FROM '/f' (FORMAT 'csv')", {} },
        { postgresql, "CREATE TABLE token (password text DEFAULT 'a', \"key\" \"char\")", {} },
        { postgresql, "ALTER TABLE t RENAME password TO secret", {} },
        { postgresql,
          "CREATE TABLE t (\"id\" int, token text CHECK (token <> '' AND token_type = 'a'), PRIMARY KEY (\"id\"))",
          {} },
        { postgresql, "ALTER TABLE t ADD token \"Kind\", ALTER token SET DEFAULT 'a', ADD CHECK (token = 'b')", {} },
        { postgresql, "CREATE VIEW v AS SELECT token, \"createdAt\" FROM t WHERE token_type = 'a'", {} },
        { postgresql, "CREATE INDEX ix ON user_tokens (\"userId\") WHERE secret ~ 'a'", {} },
        { postgresql, "COPY t (token, \"createdAt\") FROM '/f'; GRANT UPDATE (token, \"createdAt\") ON t TO me", {} },
        { postgresql, "SET password_encryption = 'scram-sha-256'", {} },
        { mysql,
          "CREATE TABLE t (token INT, KEY `a` (`a`), KEY \"b\" (\"b\")); ALTER TABLE t ADD secret SET('a')",
          {} },
        { mysql, "SET NEW.password = SHA2(NEW.password, 256); SET GLOBAL validate_password.policy = 'LOW'", {} },
        { mysql,
          "CREATE PROCEDURE p() BEGIN SET pass = 'no', new_pin = 'a', cvv = 'b'; "
          "IF pass = 'no' THEN SET note = 'wrong pin'; END IF; END",
          {} },
        { sqlite, "CREATE TABLE t (id, token, FOREIGN KEY (\"id\") REFERENCES tokens (\"id\"))", {} },
        { postgresql, "SELECT * FROM t WHERE password = 'abc' OR note = 'password=abc'", {} },
        { postgresql, "CREATE TABLE t (a text DEFAULT 'no password')", {} },
        { postgresql, "DO $$ BEGIN PERFORM 1 FROM t WHERE password = 'abc'; END $$", {} },
        { postgresql, "DO $$", {} },
        { postgresql, "DO $a$ x", {} },
    };
    // The input itself becomes the expected text where shown is empty, so a new case for an
    // untouched statement needs only {} in third place. The mark is an argument, and a single
    // character keeps the expected texts readable.
    for (const auto &[dialect, sql, shown] : cases)
        EXPECT_EQ(withoutSecrets(sql, dialect, "*"), shown.isEmpty() ? sql : shown);
}

// Two things happen to a message. Parts that repeat the statement, here those from LINE, QUERY or
// CONTEXT on, are cut off together with the line break before them. A DETAIL line is kept, with
// the quoted value in it replaced by '***'.
TEST(SQLSecrets, AreNotInWhatIsKeptOfAnError)
{
    // Which quoted word survives depends on the words around it: "vald", "u" and the "=" after
    // missing stay, while what follows near, after or invalid connection option may be a piece of
    // a password. In the last case the excerpt has quotes of its own, so the mask must reach the
    // last quote; stopping at the next one would leave a b in the message.
    const std::pair<QString, QString> cases[] {
        { "unrecognized role option \"vald\"\nLINE 1: create user u password 'abc' vald\n      ^\n"
          "QUERY:  create user u password 'abc' vald\nCONTEXT:  PL/pgSQL function f() line 1 at EXECUTE",
          "unrecognized role option \"vald\"" },
        { "role \"u\" does not exist\nCONTEXT:  SQL statement \"ALTER ROLE \"u\" PASSWORD $$abc$$\"\nPL/pgSQL function",
          "role \"u\" does not exist" },
        { "could not establish connection\nDETAIL:  missing \"=\" after \"abc\" in connection info string",
          "could not establish connection\nDETAIL:  missing \"=\" after '***' in connection info string" },
        { "invalid connection option \"abc\"", "invalid connection option '***'" },
        { "syntax error at or near \"\"a b\"\"", "syntax error at or near '***'" },
    };
    // withoutExcerpts is told neither the dialect nor the statement, so it has to recognise an
    // excerpt from the wording of the message alone.
    for (const auto &[message, kept] : cases)
        EXPECT_EQ(withoutExcerpts(message), kept);
}
