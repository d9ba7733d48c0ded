// Connecting to a distant MongoDB server and reading its schema, in round trips.

#include "DelayingRelay.h"
#include "Measuring.h"
#include "engines/mongo/MongoEngine.h"
#include "support/MongoServer.h"

#include <QCoreApplication>

static void measure(int databaseCount, int aim)
{
    constexpr int collectionCount = 100;
    MongoServer server({ .password = "secret" });
    for (int number = 0; number < collectionCount; ++number)
        server.insert(QString("c%1").arg(number), R"([{"a": 1}])", QString("d%1").arg(number % databaseCount));
    Connection connection = server.database().connection;
    const DelayingRelay relay(server.port());
    connection.port = relay.port();

    printHeading(QString("A MongoDB server far away, with %1 collections in %2 database(s)")
                     .arg(collectionCount)
                     .arg(databaseCount));
    const auto engine = std::make_shared<MongoEngine>(connection, server.database().password);
    engine->connect().waitForFinished();
    const SchemaInfo names = engine->fetchNames().result();
    printFigure("connecting, until the collections show", relay.trips(), "trips", Aim::atMost, aim);
    const SchemaInfo schema = engine->fetchSchema().result();
    printFigure("until their fields and indexes show too", relay.trips(), "trips", Aim::atMost, 50);
    if (names.tables().size() != collectionCount || schema.tables().size() != collectionCount)
        throw Error("Collections are missing");
}

int main(int argc, char **argv)
{
    TestRun::begin();
    QCoreApplication application(argc, argv);
    measure(1, 8);
    measure(10, 15);
}
