// Loading a large result beside a bare mysql_store_result and the mariadb shell.

#include "LargeResult.h"
#include "support/MariaDBServer.h"
#include "support/SQLTestDatabase.h"

#include <QCoreApplication>

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    const SQLTestDatabase database(DatabaseType::mysql,
                                   QString(R"(
        CREATE TABLE orders (id int PRIMARY KEY, reference bigint, name varchar(40), email varchar(80),
            total decimal(10, 2), weight double, is_paid bool, ordered_at datetime);
        INSERT INTO orders
        SELECT seq, seq * 7919, concat('Customer ', seq), concat('user', seq, '@example.com'),
               seq MOD 100000 / 100, seq / 8, seq MOD 3 = 0, '2024-01-01' + INTERVAL seq SECOND
        FROM seq_1_to_%1)")
                                       .arg(LargeResult::rowCount));

    const MariaDBServer::Handle bare = MariaDBServer::connect(database);
    const auto loadBare = [&bare] {
        mysql_query(bare.get(), LargeResult::statement);
        const std::shared_ptr<MYSQL_RES> result(mysql_store_result(bare.get()), mysql_free_result);
        return LargeResult::Loaded { result, result ? qint64(mysql_num_rows(result.get())) : 0 };
    };
    const Connection &server = database.connection;
    const QStringList shell { "mariadb",
                              "--no-defaults",
                              "--skip-ssl",
                              "-h" + server.host,
                              "-P" + QString::number(server.port),
                              "-u" + server.user,
                              "-p" + database.password,
                              "-e",
                              LargeResult::statement,
                              server.database };
    const LargeResult comparison {
        .bareName = "mysql_store_result", .loadBare = loadBare, .shell = shell, .timeAim = 1.1
    };
    comparison.measure(*database.engine);
}
