#include "connections/ConnectionManager.h"

#include "support/ContainerEngine.h"

using ContainerEngine::docker;

TEST(Container, ItsPostgreSQLIsReachedThroughThePublishedPort)
{
    SKIP_WITHOUT_CONTAINERS();
    const int port = TestRun::freePort();
    const QString container
        = docker({ "run", "--detach", "--publish", QString("127.0.0.1:%1:5432").arg(port), "--env",
                   "POSTGRES_PASSWORD=secret", "--env", "POSTGRES_DB=shop", ContainerEngine::image() });

    ConnectionManager manager;
    const Connection connection { .host = "127.0.0.1", .port = port, .user = "postgres", .database = "shop" };
    QString failure;
    EXPECT_TRUE(eventually([&] {
        failure = failureOf([&] { wait(manager.connect(connection, { { "secret" } })); });
        return failure.isEmpty();
    })) << failure
        << docker({ "logs", container });
    EXPECT_EQ(docker({ "exec", container, "psql", "-U", "postgres", "-Atc", "SELECT current_database()", "shop" }),
              "shop");
}
