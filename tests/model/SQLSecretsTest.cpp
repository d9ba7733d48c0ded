#include "model/sql/SQLSecrets.h"

#include "support/Testing.h"

TEST(SQLSecrets, AreWhatStatementsGiveToLoginsSettingsAndPrograms)
{
    using enum DatabaseType;
    const std::tuple<DatabaseType, QString, QString> cases[] {
        { postgresql, "ALTER ROLE u PASSWORD 'a''b' VALID UNTIL '2030-01-01'",
          "ALTER ROLE u PASSWORD * VALID UNTIL '2030-01-01'" },
        { postgresql, "SET app.jwt_secret TO abc; SELECT 'abc'", "SET app.jwt_secret TO *; SELECT 'abc'" },
        { postgresql, "ALTER DATABASE d SET \"app.token\" = 'abc', 7", "ALTER DATABASE d SET \"app.token\" = *" },
        { postgresql, "ALTER SYSTEM SET primary_conninfo = 'host=h password=abc'",
          "ALTER SYSTEM SET primary_conninfo = *" },
        { postgresql, "ALTER SYSTEM SET archive_command = 'curl -u me:abc h'", "ALTER SYSTEM SET archive_command = *" },
        { postgresql, "COPY t FROM PROGRAM 'curl -u me:abc h' (FORMAT 'csv')", "COPY t FROM PROGRAM * (FORMAT 'csv')" },
        { postgresql, "CREATE SUBSCRIPTION s CONNECTION 'host=h' PUBLICATION p",
          "CREATE SUBSCRIPTION s CONNECTION * PUBLICATION p" },
        { postgresql, "ALTER USER MAPPING FOR u SERVER s OPTIONS (SET user 'me', SET password 'abc')",
          "ALTER USER MAPPING FOR u SERVER s OPTIONS (SET user 'me', SET password *)" },
        { mysql, "SET PASSWORD FOR 'me'@'h' = PASSWORD('abc'), @a = 'b'", "SET PASSWORD FOR 'me'@'h' = *, @a = 'b'" },
        { mysql, "CREATE USER 'me'@'h' IDENTIFIED WITH x BY 'abc'", "CREATE USER 'me'@'h' IDENTIFIED WITH x BY *" },
        { mysql, "CHANGE MASTER TO MASTER_HOST='h', MASTER_PASSWORD='abc'",
          "CHANGE MASTER TO MASTER_HOST='h', MASTER_PASSWORD=*" },
        { sqlite, "ATTACH 'f' AS g KEY \"abc\"; PRAGMA key('abc')", "ATTACH 'f' AS g KEY *; PRAGMA key(*)" },
        // worth running again
        { postgresql, "SET search_path TO a, b", {} },
        { postgresql, "COPY t FROM '/f' (FORMAT 'csv')", {} },
        { postgresql, "CREATE TABLE token (password text DEFAULT 'a', \"key\" \"char\")", {} },
        { postgresql, "ALTER TABLE t RENAME password TO secret", {} },
        { postgresql, "SELECT * FROM t WHERE password = 'abc'", {} },
    };
    for (const auto &[dialect, sql, shown] : cases)
        EXPECT_EQ(withoutSecrets(sql, dialect, "*"), shown.isEmpty() ? sql : shown);
}
