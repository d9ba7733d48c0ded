// Loading a large result beside a bare PQexec and psql, and reading a large schema.

#include "DelayingRelay.h"
#include "LargeResult.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <QCoreApplication>

using namespace PostgreSQLServer;

namespace {

constexpr int tableCount = 5000;
constexpr int schemaCount = 300;

void measureLargeResult()
{
    const TestDatabase database = createDatabase(QString(R"(
        CREATE TABLE orders AS
        SELECT n AS id, n::bigint * 7919 AS reference, 'Customer ' || n AS name, 'user' || n || '@example.com' AS email,
               (n % 100000 / 100.0)::numeric(10, 2) AS total, n / 8.0::float8 AS weight, n % 3 = 0 AS is_paid,
               timestamp '2024-01-01' + n * interval '1 second' AS ordered_at
        FROM generate_series(1, %0) AS n)")
                                                     .replace("%0", QString::number(LargeResult::rowCount)));
    query(database, "VACUUM ANALYZE orders");

    const PostgreSQLHandle bare(PQconnectdb(conninfo(database)));
    const auto loadBare = [&bare] {
        const std::shared_ptr<PGresult> result(PQexec(bare.get(), LargeResult::statement), PQclear);
        return LargeResult::Loaded { result, PQntuples(result.get()) };
    };
    const QStringList shell { "psql", "-X", "-c", LargeResult::statement, conninfo(database) };
    const LargeResult comparison {
        .bareName = "PQexec", .loadBare = loadBare, .shell = shell, .timeAim = 1, .memoryAim = 0.6
    };
    comparison.measure(*connectedEngine(database));
}

void measureLargeSchema()
{
    const TestDatabase database
        = createDatabase("CREATE TYPE state AS ENUM ('new', 'done'); CREATE TABLE t1 (id int PRIMARY KEY)");
    query(database,
          QString(R"(
        DO $$ BEGIN FOR n IN 2..%0 LOOP
            EXECUTE format('CREATE TABLE t%s (id int PRIMARY KEY, parent int REFERENCES t%s, name varchar(80) UNIQUE,
                state state, total numeric(10, 2) DEFAULT 0, day date, is_open bool, at timestamptz)', n, n - 1);
            COMMIT;
        END LOOP; END $$)")
              .replace("%0", QString::number(tableCount)));

    const auto engine = connectedEngine(database);
    const auto readSchema = [&] {
        if (engine->fetchSchema().result().tables().size() != tableCount)
            throw Error("Not all tables were read");
    };
    printHeading("PostgreSQL: a schema of 5,000 tables with keys and indexes");
    printFigure("just after they were made", millisecondsOf(readSchema), "ms", Aim::atMost, 3000);
    query(database, "ANALYZE");
    printFigure("once the server has statistics", millisecondsOf(readSchema), "ms", Aim::atMost, 3000);
}

void measureDistantSchemas()
{
    TestDatabase database = createDatabase(QString(R"(
        DO $$ BEGIN FOR n IN 1..%0 LOOP
            EXECUTE format('CREATE SCHEMA s%s', n);
            EXECUTE format('SET LOCAL search_path = s%s', n);
            CREATE TABLE t (id int PRIMARY KEY, name text);
            CREATE FUNCTION f(id int) RETURNS int LANGUAGE sql AS 'SELECT 1';
            CREATE PROCEDURE p() LANGUAGE sql AS 'SELECT 1';
        END LOOP; END $$)")
                                               .replace("%0", QString::number(schemaCount)));
    database.connection.port = delayedPort(database.connection.port);
    const auto engine = connectedEngine(database);
    const auto isWhole = [](const SchemaEntry &entry) {
        return entry.tables.size() == 1 && entry.functions.size() == 1 && entry.procedures.size() == 1;
    };
    const double time = millisecondsOf([&] {
        const SchemaInfo schema = engine->fetchRoutines(engine->fetchSchema().result()).result();
        if (std::ranges::count_if(schema.schemas, isWhole) != schemaCount)
            throw Error("Not all schemas were read");
    });
    printHeading("PostgreSQL: 300 schemas, 40 ms away");
    printFigure("reading their tables and routines", time, "ms", Aim::atMost, 1000);
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    measureLargeResult();
    measureLargeSchema();
    measureDistantSchemas();
}
