/*
 * Checks the two sources of a Connection: its stored JSON, which must survive reading and writing,
 * and a connection URL typed in one of several schemes. The JSON tests start from one sound record
 * and replace pieces of its text. The URL test flattens each result into one line, so that a table
 * can hold the expected values.
 */
#include "model/connection/ConnectionJson.h"
#include "support/Testing.h"

namespace {

// The order of the keys matters, because a test compares the written bytes with this text.
const QByteArray smallest
    = R"({"id":"0A1B2C3D-0000-4000-8000-00000000000F","name":"Shop","type":"mysql","host":"db","port":3306,)"
      R"("user":"root","database":"shop","sqliteEncryptionEnabled":false,"sslMode":"verify-ca","environment":"production",)"
      R"("color":"red","isFavorite":true,"isReadOnly":false,"requiresTouchID":true,"createdAt":86400})";

Connection read(const QByteArray &text) { return parseJson(text).get<Connection>(); }

TEST(Connection, KeepsItsStoredForm)
{
    Connection connection = read(smallest);
    EXPECT_EQ(connection.sslMode, SSLMode::verifyCa);
    // Stored times count seconds from the start of 2001, so 86400 is one day later.
    EXPECT_EQ(iso8601Text(connection.createdAt), "2001-01-02T00:00:00Z");
    EXPECT_EQ(jsonBytes(connection), smallest);
    // A missing sqliteEncryptionEnabled reads as false, a null as absent, and an unknown key is
    // ignored.
    EXPECT_EQ(read(QByteArray(smallest).replace(R"("sqliteEncryptionEnabled":false)", R"("filePath":null,"later":1)")),
              connection);

    // The length is given because the first byte is zero and would end the string. Neither byte
    // may get lost on the way through JSON.
    connection.fileBookmark = QByteArray("\0\xff", 2);
    connection.sshConfig = SSHConfig { "jump", 2222, "me", SSHAuthMethod::keyFile, "~/.ssh/key" };
    connection.lastConnectedAt = currentTimestamp();
    connection.managedSnapshot = ManagedSnapshotMetadata { .snapshotID = QUuid::createUuid(), .rowCount = 12 };
    connection.mongoHosts = QStringList { "a", "b:1" };
    connection.mongoTLS = false;
    EXPECT_EQ(read(jsonBytes(connection)), connection);
}

TEST(Connection, IsNotReadFromADamagedRecord)
{
    // Each pair spoils one thing: an enum value, a required key, the type of the port, the id, and
    // a time far out of range.
    for (const auto &[sound, damaged] : { std::pair { "verify-ca", "verifyCa" },
                                          { "\"isFavorite\"", "\"other\"" },
                                          { "3306", "\"3306\"" },
                                          { "0A1B", "nope" },
                                          { "86400", "1e300" } })
        EXPECT_ANY_THROW(read(QByteArray(smallest).replace(sound, damaged))) << damaged;
    // Nesting this deep must end in an error and not exhaust the stack.
    EXPECT_THROW(parseJson(QByteArray(100'000, '[')), JsonError);
}

// The last part is the connection string or else the file path. An empty summary means that the
// URL was refused.
QString summaryOf(const std::optional<Connection> &connection)
{
    if (!connection)
        return "";
    return QStringList { rawValue(connection->type),
                         connection->name,
                         connection->user,
                         connection->host,
                         QString::number(connection->port),
                         connection->database,
                         rawValue(connection->sslMode),
                         connection->connectionString.value_or(connection->filePath.value_or("")) }
        .join('|');
}

TEST(Connection, IsReadFromAURLWithoutItsPassword)
{
    // The name comes from the database, else from the host, and for SQLite from the file without
    // its extension. Of two sslmode parameters the last wins, in any case of letters; one without
    // = is ignored, but one with an empty value is refused. For MongoDB the whole string is kept
    // without its password, which in p@ss@h1 reaches to the last @. The user is decoded to me
    // there, while the string keeps m%65.
    const std::pair<QString, QString> cases[] {
        { " POSTGRES://a%40b:pw@localhost:6543/my%20app\n", "postgresql|my app|a@b|localhost|6543|my app|prefer|" },
        { "postgresql://db?sslmode=require&SSLMODE=Verify-Full", "postgresql|db||db|5432||verify-full|" },
        { "mariadb://[::1]/?sslmode", "mysql|::1||::1|3306||prefer|" },
        { "mysql://db?ssl-mode=REQUIRED", "mysql|db||db|3306||require|" },
        { "mysql://db?sslMode=VERIFY_IDENTITY&x=1", "mysql|db||db|3306||verify-full|" },
        { "postgres://db?ssl=true", "postgresql|db||db|5432||require|" },
        { "SQLITE:///tmp/x.sqlite3", "sqlite|x|||0|x|prefer|/tmp/x.sqlite3" },
        { "mongodb://m%65:p@ss@h1:27018,h2/app?replicaSet=rs0",
          "mongodb|app|me|h1|27018|app|prefer|mongodb://m%65@h1:27018,h2/app?replicaSet=rs0" },
        { "mongodb://[::1]", "mongodb|[::1]||[::1]|27017||prefer|mongodb://[::1]" },
        { "mongodb+srv://cluster0/app", "mongodb|app||cluster0|0|app|prefer|mongodb+srv://cluster0/app" },
        { "mongodb://me:pa/ss@host/app", "" },
        { "mongodb:///app", "" },
        { "postgres://localhost:0/app", "" },
        { "postgres://localhost:70000/app", "" },
        { "postgres://localhost/app?sslmode=", "" },
        { "postgres:///app", "" },
        { "redis://localhost", "" },
        { "sqlite://", "" },
    };
    for (const auto &[url, summary] : cases)
        EXPECT_EQ(summaryOf(Connection::fromConnectionString(url)), summary) << url;
    // With several hosts each is kept as written, so h2 gets no port added.
    EXPECT_EQ(Connection::fromConnectionString("mongodb://h1:1,h2")->mongoHosts, (QStringList { "h1:1", "h2" }));
}

}
