/*
 * Compares the grid's own sorting with that of real servers. For each type the server stores a
 * list of values and returns them in descending order, and RowOrder must then turn exactly that
 * order round. The lists hold values that go wrong when compared as text, as doubles or by the
 * clock on the wall.
 */
#include "grid/sorting/RowOrder.h"
#include "support/SQLTestDatabase.h"

namespace {

/// The values, which are given in ascending order, arrive the other way round.
void expectOrderOfServer(const SQLTestDatabase &database, const QString &type, const QStringList &ascending)
{
    SCOPED_TRACE(type);
    // The table is made anew for each type, under the same name.
    database.query("DROP TABLE IF EXISTS t; CREATE TABLE t (v " + type + "); INSERT INTO t VALUES ('"
                   + ascending.join("'), ('") + "')");
    const QueryResult result = wait(database.engine->execute("SELECT v FROM t ORDER BY v DESC"));
    WorkProgress progress;
    const RowOrder order
        = RowOrder::sorted(*result.rows, { { result.columns[0], SortDirection::ascending } }, progress);
    // With five values, position 0 must hold row 4 and position 4 row 0. Equal values would have
    // no fixed place, so a list must not contain ties.
    for (qsizetype position = 0; position < ascending.size(); ++position)
        EXPECT_EQ(order.rowAt(position), ascending.size() - 1 - position) << ascending[position];
}

}

TEST(RowOrder, SortsAsPostgreSQLDoes)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    // In this zone 02:30+02 is 00:30 UTC and 02:15+01 is 01:15 UTC, so the wall clock alone would
    // swap them.
    wait(database.engine->execute("SET TIME ZONE 'Europe/Berlin'"));
    // PostgreSQL puts NaN above infinity. It compares intervals with 30 days to the month and 24
    // hours to the day, so 100 hours lie between 2 and 10 days, and 1 mon just below 31 days.
    const std::pair<QString, QStringList> columns[] {
        { "money", { "-1000", "-2", "0.05", "200", "1000" } },
        { "oid", { "114", "1043", "4294967295" } },
        { "numeric", { "-Infinity", "-10", "9.50", "10", "10.00000000000000000001", "Infinity", "NaN" } },
        { "float8", { "-Infinity", "-1e15", "-2", "1e-7", "3", "1e15", "Infinity", "NaN" } },
        { "interval",
          { "-1 year", "-00:00:01", "00:00:00.5", "1 day -1 hour", "2 days", "100 hours", "10 days", "1 mon", "31 days",
            "1 year 2 mons" } },
        { "date", { "-infinity", "0100-01-01 BC", "0044-03-15 BC", "2024-05-01", "102024-05-01", "infinity" } },
        // The clocks go back between the first two.
        { "timestamptz", { "2024-10-27 02:30+02", "2024-10-27 02:15+01", "2024-10-27 02:15:00.000001+01" } },
    };
    for (const auto &[type, ascending] : columns)
        expectOrderOfServer(database, type, ascending);
}

TEST(RowOrder, SortsAsMySQLDoes)
{
    const SQLTestDatabase database(DatabaseType::mysql);
    // In the second value the hours are zero, so the minus sign must be kept apart from them.
    expectOrderOfServer(database, "time(1)", { "-100:00:00", "-00:00:00.5", "20:00:00", "100:00:00" });
    // The two large values exceed a signed 64-bit integer and are the same number as doubles.
    expectOrderOfServer(database, "bigint unsigned", { "9", "18446744073709551614", "18446744073709551615" });
}
