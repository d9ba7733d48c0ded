/*
 * Checks that GivingWay ends the session it was given by name once that one blocks a migration,
 * although it merely idles in an open transaction.
 */
#include "snapshot/copy/GivingWay.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

TEST(GivingWay, EndsASessionAlsoWhileThatIdlesBetweenTwoStatements)
{
    const TestDatabase source = PostgreSQLServer::createDatabase("CREATE TABLE orders ()");
    const auto reader = PostgreSQLServer::connectedEngine(source);
    const auto migration = PostgreSQLServer::connectedEngine(source);
    wait(reader->execute("BEGIN; SELECT FROM orders"));
    GivingWay givingWay(PostgreSQLServer::connectedEngine(source), reader->sessionName());

    EXPECT_EQ(failureOf([&] { wait(migration->execute("SET lock_timeout = '2s'; ALTER TABLE orders ADD late int")); }),
              "");
    // The first call reports the ended session, the second finds nothing new.
    EXPECT_TRUE(wait(givingWay.callsForNewAttempt({})));
    EXPECT_FALSE(wait(givingWay.callsForNewAttempt({})));
}
