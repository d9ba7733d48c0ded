#include "terminal/presets/TerminalLogin.h"

#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QRegularExpression>
#include <QSslKey>

TEST(TerminalLogin, MongoURINamesWhatTheConnectionHas)
{
    const std::pair<TerminalLogin, const char *> cases[] {
        { { { .host = "db.test", .port = 1, .user = "ann" }, "" }, "mongodb://ann@db.test:1" },
        { { { .host = "db.test", .port = 1, .user = "a @" }, "é:/$" }, "mongodb://a%20%40:%C3%A9%3A%2F%24@db.test:1" },
        { { { .host = "db.test", .port = 1 }, "alone" }, "mongodb://db.test:1" },
        { { { .host = "db.test", .mongoUseSrv = true } }, "mongodb+srv://db.test" },
        { { { .host = "db.test", .mongoUseSrv = true }, {}, 4000 }, "mongodb://127.0.0.1:4000" },
        { { { .host = "::1", .port = 1, .database = "a?tls=false" } }, "mongodb://[::1]:1/a%3Ftls%3Dfalse" },
        { { { .host = "db.test",
              .port = 1,
              .database = "shop",
              .mongoAuthSource = "admin",
              .mongoReplicaSet = "rs0",
              .mongoTLS = true } },
          "mongodb://db.test:1/shop?replicaSet=rs0&tls=true&authSource=admin" },
        { { { .host = "db.test", .mongoReplicaSet = "rs0" }, {}, 4000 },
          "mongodb://127.0.0.1:4000?replicaSet=rs0&directConnection=true" },
    };
    for (const auto &[login, expected] : cases)
        EXPECT_EQ(login.mongoURI(), expected);
}

TEST(TerminalLogin, MySQLsClientEncryptsForNoServerThatCouldBeAnybody)
{
    std::vector<ClientFile> files;
    const TerminalLogin login { .connection = { .type = DatabaseType::mysql, .host = "db.test", .port = 1 },
                                .password = "secret",
                                .mayBeOverheard = true };
    const QRegularExpression option("^loose-server-public-key-path=\"(.*)\"$", QRegularExpression::MultilineOption);
    const QString path = option.match(login.mySQLOptionFile(files).section("[client-mariadb]", 0, 0)).captured(1);
    const QSslKey key(readFile(path).value_or(""), QSsl::Rsa, QSsl::Pem, QSsl::PublicKey);
    EXPECT_EQ(key.length(), 2048);
}
