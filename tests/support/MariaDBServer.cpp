#include "support/MariaDBServer.h"

#include "support/Testing.h"

#include <mysql.h>

namespace {

TestDatabase createDatabaseOn(const TestRun::Server &server)
{
    TestDatabase database { { .name = "MariaDB",
                              .type = DatabaseType::mysql,
                              .host = "127.0.0.1",
                              .port = server.port,
                              .user = "tester",
                              .sslMode = SSLMode::disable },
                            "secret" };
    const QString name = "test_" + database.connection.id.toString(QUuid::Id128).left(12);
    MariaDBServer::query(database, "CREATE DATABASE " + name);
    database.connection.database = name;
    return database;
}

}

namespace MariaDBServer {

TestDatabase createDatabase(const QString &setUp)
{
    const TestDatabase database = createDatabaseOn(TestRun::sharedServer("mariadb"));
    if (!setUp.isEmpty())
        query(database, setUp);
    return database;
}

TestDatabase createDatabaseWithTLS(Certificates::Kind certificate)
{
    return createDatabaseOn(
        TestRun::startServer("mariadb", { Certificates::certificate(certificate), Certificates::key(certificate) }));
}

QString query(const TestDatabase &database, const QString &sql)
{
    const std::unique_ptr<MYSQL, decltype(&mysql_close)> owner(mysql_init(nullptr), mysql_close);
    MYSQL *const handle = owner.get();
    const my_bool off = false; // newer libraries insist on TLS unless told otherwise
    mysql_optionsv(handle, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &off);
    mysql_optionsv(handle, MYSQL_SET_CHARSET_NAME, "utf8mb4");

    const Connection &connection = database.connection;
    const QByteArray text = sql.toUtf8();
    QString cell;
    if (mysql_real_connect(handle, connection.host.toUtf8(), connection.user.toUtf8(), database.password.toUtf8(),
                           connection.database.toUtf8(), unsigned(connection.port), nullptr, CLIENT_MULTI_STATEMENTS)
        && mysql_real_query(handle, text, ulong(text.size())) == 0) {
        do {
            MYSQL_RES *result = mysql_store_result(handle);
            const MYSQL_ROW row = result ? mysql_fetch_row(result) : nullptr;
            cell = row ? row[0] : "";
            mysql_free_result(result);
        } while (mysql_errno(handle) == 0 && mysql_next_result(handle) == 0);
    }
    if (mysql_errno(handle) != 0)
        throw Error(mysql_error(handle));
    return cell;
}

}
