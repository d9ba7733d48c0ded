// Exporting a million rows, beside psql's \copy of the same table.

#include "Measuring.h"
#include "model/export/ResultExport.h"
#include "support/PostgreSQLServer.h"
#include "support/SQLTestDatabase.h"

#include <QCoreApplication>

static constexpr auto orders = R"(
    CREATE UNLOGGED TABLE orders AS
    SELECT i AS id, 'Customer ' || i % 5000 AS customer, md5(i::text) AS reference,
        (i % 100000 / 100.0)::numeric(10, 2) AS total, i / 7.0::float8 AS weight, i % 3 = 0 AS paid,
        timestamptz '2024-01-01' + i * interval '1.5 seconds' AS placed,
        CASE WHEN i % 4 > 0 THEN 'leave at door ' || i % 90 || ', ring twice' END AS note
    FROM generate_series(1, 1000000) i
)";

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    const SQLTestDatabase database(DatabaseType::postgresql, orders);
    database.query("VACUUM orders");
    const QString folder = TestRun::makeFolder();

    ExportRequest request { wait(database.engine->execute("SELECT * FROM orders")) };
    const double memoryBefore = memoryMegabytes();
    double mostMemory = memoryBefore;
    request.onProgress = [&](qsizetype) { mostMemory = std::max(mostMemory, memoryMegabytes()); };
    const auto exportAs = [&](ExportFormat format) {
        return millisecondsOf([&] { exportToFile(folder + "/export", format, request); });
    };
    const auto copyWithPsql = [&] {
        const QString command = "\\copy orders TO '" + folder + "/copy' (FORMAT csv, HEADER)";
        return millisecondsOf([&] { PostgreSQLServer::psql(database, command); });
    };
    const QList<double> medians = mediansInTurn({ copyWithPsql, [&] { return exportAs(ExportFormat::csv); } });

    printHeading("Exporting a loaded result of 1,000,000 rows and 8 columns");
    printFigure("psql's \\copy of the table as CSV", medians[0], "ms");
    printFigure("CSV, synced to the disk", medians[1], "ms");
    printFigure("CSV against psql", medians[1] / medians[0], "x", Aim::atMost, 1);
    printFigure("JSON", exportAs(ExportFormat::json), "ms");
    printFigure("SQL", exportAs(ExportFormat::sql), "ms");
    printFigure("Most memory taken while exporting", mostMemory - memoryBefore, "MB", Aim::atMost, 8);
}
