// Searching a full history at each key, beside the time that a frame takes.

#include "Measuring.h"
#include "model/store/AppDatabase.h"
#include "model/store/HistoryStore.h"
#include "support/TestRun.h"

#include <QCoreApplication>

static constexpr auto fullHistory = R"(
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
    INSERT INTO history (sql, connectionId, executedAt)
    SELECT 'SELECT o.id, o.total, c.name FROM orders o JOIN customers_' || (i % 50) || ' c ON c.id = o.customer_id'
        || ' WHERE o.placed > now() - interval ''' || i || ' hours'' ORDER BY o.total DESC LIMIT 100',
        '', datetime('now', -i || ' minutes')
    FROM n
)";

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    AppDatabase::open().write([](SQLiteConnection &db) { db.execute(fullHistory); }).waitForFinished();
    const HistoryStore history = HistoryStore::shared();

    const QString typed = "9876 select total from orders join customers_7";
    QList<double> searches;
    for (qsizetype length = 1; length <= typed.size(); ++length)
        searches << millisecondsOf([&] { history.search(typed.left(length)).waitForFinished(); });

    printHeading("Searching 10,000 history entries at each key, off the main thread");
    printFigure("Median", percentile(searches, 0.5), "ms", Aim::atMost, 16);
    printFigure("Worst", percentile(searches, 1), "ms");
}
