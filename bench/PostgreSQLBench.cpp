// Loading a large result beside a bare PQexec and psql, and reading a large schema.

#include "Measuring.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <QCoreApplication>
#include <QProcess>
#include <QThreadPool>
#include <malloc.h>

using namespace PostgreSQLServer;

namespace {

constexpr int rowCount = 1'000'000;
constexpr int tableCount = 5000;
constexpr auto statement = "SELECT * FROM orders";

void require(bool holds, const char *what)
{
    if (!holds)
        throw Error(QString("Not as expected: ") + what);
}

/// Without an event loop, whose polling would be measured too.
template <typename T> T answer(QFuture<T> future) { return future.result(); }

/// How long `load` takes. What it gives is held until the memory that it costs is noted.
template <typename Load> double millisecondsOfLoading(Load load, QList<double> &megabytes)
{
    QThreadPool::globalInstance()->waitForDone();
    malloc_trim(0);
    const double before = memoryMegabytes();
    std::optional<std::invoke_result_t<Load>> held;
    const double milliseconds = millisecondsOf([&] { held.emplace(load()); });
    megabytes << memoryMegabytes() - before;
    return milliseconds;
}

void measureLargeResult()
{
    const TestDatabase database = createDatabase(QString(R"(
        CREATE TABLE orders AS
        SELECT n AS id, n::bigint * 7919 AS reference, 'Customer ' || n AS name, 'user' || n || '@example.com' AS email,
               (n % 100000 / 100.0)::numeric(10, 2) AS total, n / 8.0::float8 AS weight, n % 3 = 0 AS is_paid,
               timestamp '2024-01-01' + n * interval '1 second' AS ordered_at
        FROM generate_series(1, %0) AS n)")
                                                     .replace("%0", QString::number(rowCount)));
    query(database, "VACUUM ANALYZE orders");

    const auto engine = connectedEngine(database);
    const auto loadOurs = [&] {
        QueryResult result = answer(engine->execute(statement));
        require(result.rowCount == rowCount, "our rows");
        return result;
    };
    const PostgreSQLHandle bare(PQconnectdb(conninfo(database)));
    const auto loadBare = [&] {
        std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(bare.get(), statement), PQclear);
        require(PQntuples(result.get()) == rowCount, "libpq's rows");
        return result;
    };
    const auto runPsql = [&] {
        require(QProcess::execute("psql", { "-X", "-o", "/dev/null", "-c", statement, conninfo(database) }) == 0,
                "psql");
    };

    QList<double> ourMemory, bareMemory;
    const QList<double> times = mediansInTurn({ [&] { return millisecondsOfLoading(loadOurs, ourMemory); },
                                                [&] { return millisecondsOfLoading(loadBare, bareMemory); },
                                                [&] { return millisecondsOf(runPsql); } },
                                              7);
    printHeading("PostgreSQL: 1,000,000 rows of 8 columns, until they can be shown");
    printFigure("Brindle", times[0], "ms");
    printFigure("bare PQexec", times[1], "ms");
    printFigure("psql", times[2], "ms");
    printFigure("time against PQexec", times[0] / times[1], "x", Aim::atMost, 1);
    printFigure("memory, Brindle", percentile(ourMemory, 0.5), "MB");
    printFigure("memory, bare PQexec", percentile(bareMemory, 0.5), "MB");
    printFigure("memory against PQexec", percentile(ourMemory, 0.5) / percentile(bareMemory, 0.5), "x", Aim::atMost,
                0.6);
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
    const auto readSchema = [&] { require(answer(engine->fetchSchema()).tables().size() == tableCount, "our tables"); };
    printHeading("PostgreSQL: a schema of 5,000 tables with keys and indexes");
    printFigure("just after they were made", millisecondsOf(readSchema), "ms", Aim::atMost, 3000);
    query(database, "ANALYZE");
    printFigure("once the server has statistics", millisecondsOf(readSchema), "ms", Aim::atMost, 3000);
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    measureLargeResult();
    measureLargeSchema();
}
