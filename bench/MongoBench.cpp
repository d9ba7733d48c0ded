// Connecting to a distant MongoDB server and reading its schema, in round trips.

#include "DelayingRelay.h"
#include "Measuring.h"
#include "engines/mongo/MongoEngine.h"
#include "support/MongoServer.h"

#include <QCoreApplication>

static void measure(int databaseCount)
{
    constexpr int collectionCount = 100;
    MongoServer server({ .password = "secret" });
    for (int number = 0; number < collectionCount; ++number)
        server.insert(QString("c%1").arg(number), R"([{"a": 1}])", QString("d%1").arg(number % databaseCount));
    Connection connection = server.database().connection;
    connection.port = delayedPort(server.port());

    const auto connectAndRead = [&] {
        const auto engine = std::make_shared<MongoEngine>(connection, server.database().password);
        return millisecondsOf([&] {
            engine->connect().waitForFinished();
            if (engine->fetchSchema().result().tables().size() != collectionCount)
                throw Error("Collections are missing");
        });
    };
    const double milliseconds = mediansInTurn({ connectAndRead }, 3).first();
    printHeading(QString("Logging in and reading %1 collections of %2 database(s) over a link of %3 ms")
                     .arg(collectionCount)
                     .arg(databaseCount)
                     .arg(relayRoundTripMilliseconds));
    printFigure("time", milliseconds, "ms");
    printFigure("in round trips", milliseconds / relayRoundTripMilliseconds, "", Aim::atMost, 40);
}

int main(int argc, char **argv)
{
    TestRun::begin();
    QCoreApplication application(argc, argv);
    measure(1);
    measure(10);
}
