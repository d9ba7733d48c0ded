// Loading a large result beside a bare sqlite3_get_table and the sqlite3 shell.

#include "LargeResult.h"
#include "model/sqlite/SQLiteConnection.h"
#include "support/SQLTestDatabase.h"

#include <QCoreApplication>

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    const SQLTestDatabase database(DatabaseType::sqlite,
                                   QString(R"(
        CREATE TABLE orders (id INTEGER PRIMARY KEY, reference, name, email, total, weight, is_paid, ordered_at);
        WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT %1)
        INSERT INTO orders
        SELECT n, n * 7919, 'Customer ' || n, 'user' || n || '@example.com',
               n % 100000 / 100.0, n / 8.0, n % 3 = 0, datetime('2024-01-01', n || ' seconds')
        FROM numbers)")
                                       .arg(LargeResult::rowCount));

    const QString path = *database.connection.filePath;
    const SQLiteConnection bare(path, SQLiteConnection::Mode::readOnly);
    const auto loadBare = [&bare] {
        char **cells = nullptr;
        int rows = 0, columns = 0;
        sqlite3_get_table(bare.handle(), LargeResult::statement, &cells, &rows, &columns, nullptr);
        return LargeResult::Loaded { std::shared_ptr<char *>(cells, sqlite3_free_table), rows };
    };
    const QStringList shell { "sqlite3", path, LargeResult::statement };
    const LargeResult comparison {
        .bareName = "sqlite3_get_table", .loadBare = loadBare, .shell = shell, .timeAim = 1.1
    };
    comparison.measure(*database.engine);
}
