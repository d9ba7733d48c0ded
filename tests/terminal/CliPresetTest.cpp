#include "terminal/presets/CliPreset.h"

#include "support/Testing.h"

#include <QRegularExpression>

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
        { { { .type = DatabaseType::mongodb, .host = "localhost", .port = 1, .user = "ann", .sshConfig = SSHConfig() },
            "secret" },
          "mongodb://ann@ssh-tunnel-was-not-open.invalid:1" },
    };
    for (const auto &[login, expected] : cases)
        EXPECT_EQ(login.mongoURI(), expected);
}

TEST(CliPreset, CommandsHoldNoSecret)
{
    using enum CliPreset;
    const struct {
        CliPreset preset;
        DatabaseType type;
        const char *container;
        const char *expected;
    } cases[] {
        { psql, DatabaseType::postgresql, "", "sh -c '. /tmp/brindle-psql-U; exec psql'" },
        { psql, DatabaseType::postgresql, "db-1",
          "sh -c '. /tmp/brindle-psql-U; exec docker exec -e PGDATABASE -e PGPASSWORD -e PGUSER -e BRINDLE_TERMINAL "
          "-it db-1 psql'" },
        { psql, DatabaseType::mongodb, "", "psql" },
        { psql, DatabaseType::sqlite, "it's", R"(docker exec -e BRINDLE_TERMINAL -it 'it'\''s' psql)" },
        { mysql, DatabaseType::mysql, "db",
          "docker exec -u root -e BRINDLE_TERMINAL -it db mysql --defaults-file=/tmp/bn-mysql-U.cnf" },
        { mysql, DatabaseType::postgresql, "", "mysql" },
        { mongosh, DatabaseType::mongodb, "",
          R"(sh -c 'BRINDLE_MONGO_URI=$(cat /tmp/brindle-mongosh-U) && exec mongosh "$BRINDLE_MONGO_URI"')" },
        { mongosh, DatabaseType::postgresql, "", "mongosh" },
        { mongosh, DatabaseType::mongodb, "db",
          R"(docker exec -u root -e BRINDLE_TERMINAL -it db sh -c 'BRINDLE_MONGO_URI=$(cat /tmp/bn-mongosh-U) && exec mongosh "$BRINDLE_MONGO_URI"')" },
        { redisCli, DatabaseType::postgresql, "", "redis-cli" },
        { redisCli, DatabaseType::postgresql, "a b", "docker exec -e BRINDLE_TERMINAL -it 'a b' redis-cli" },
    };
    for (const auto &[preset, type, container, expected] : cases) {
        const TerminalLogin login { { .type = type, .user = "ann", .dockerContainer = container }, "secret" };
        QString command = makeCommand(preset, login).command;
        EXPECT_EQ(command.replace(QRegularExpression("[0-9A-F]{8}-[0-9A-F-]{27}-[0-9]+"), "U"), expected);
    }
}
