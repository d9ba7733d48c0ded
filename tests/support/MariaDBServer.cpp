/*
 * Makes databases for tests on a shared server or on one started for the call, and talks to them
 * with the bare client library. Each helper opens a connection of its own and closes it through
 * the `Handle`, also when an error is thrown.
 */
#include "support/MariaDBServer.h"

#include "support/Testing.h"

namespace {

QString script() { return MariaDBServer::isMySQL() ? "mysql" : "mariadb"; }

TestDatabase createDatabaseOn(const TestRun::Server &server)
{
    TestDatabase database { { .name = "MariaDB",
                              .type = DatabaseType::mysql,
                              .host = "127.0.0.1",
                              .port = server.port,
                              .user = "tester",
                              .sslMode = SSLMode::disable },
                            "secret" };
    // Twelve hexadecimal digits of the connection's id keep the databases of tests on a shared
    // server apart. The name goes into the connection only after CREATE DATABASE, because
    // connecting with a database that does not exist yet would fail.
    const QString name = "test_" + database.connection.id.toString(QUuid::Id128).left(12);
    MariaDBServer::query(database, "CREATE DATABASE " + name);
    database.connection.database = name;
    return database;
}

}

namespace MariaDBServer {

bool isMySQL() { return qEnvironmentVariableIsSet("BRINDLE_MYSQL"); }

TestDatabase createDatabase(const QString &setUp)
{
    const TestDatabase database = createDatabaseOn(TestRun::sharedServer(script()));
    if (!setUp.isEmpty())
        query(database, setUp);
    return database;
}

TestDatabase createDatabaseWithTLS(Certificates::Kind certificate)
{
    // The connection that comes back still has `SSLMode::disable`, as `createDatabaseOn` sets it;
    // a test that wants TLS has to choose another mode.
    return createDatabaseOn(
        TestRun::startServer(script(), { Certificates::certificate(certificate), Certificates::key(certificate) }));
}

Handle connect(const TestDatabase &database)
{
    Handle handle(mysql_init(nullptr), mysql_close);
    const my_bool off = false; // newer libraries insist on TLS unless told otherwise
    mysql_optionsv(handle.get(), MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &off);
    mysql_optionsv(handle.get(), MYSQL_SET_CHARSET_NAME, "utf8mb4");
    const Connection &server = database.connection;
    if (!mysql_real_connect(handle.get(), server.host.toUtf8(), server.user.toUtf8(), database.password.toUtf8(),
                            server.database.toUtf8(), unsigned(server.port), nullptr, CLIENT_MULTI_STATEMENTS))
        throw Error(mysql_error(handle.get()));
    return handle;
}

QString query(const TestDatabase &database, const QString &sql)
{
    const Handle handle = connect(database);
    QString cell;
    if (mysql_query(handle.get(), sql.toUtf8()) == 0) {
        // Every result has to be fetched before the connection can go on to the next statement.
        // Each overwrites `cell`, so "SELECT 1; SELECT 2" gives "2", and a last statement without
        // rows gives an empty text.
        do {
            MYSQL_RES *result = mysql_store_result(handle.get());
            const MYSQL_ROW row = result ? mysql_fetch_row(result) : nullptr;
            cell = row ? row[0] : "";
            mysql_free_result(result);
        } while (mysql_errno(handle.get()) == 0 && mysql_next_result(handle.get()) == 0);
    }
    // `mysql_next_result` ends the loop both when no result is left and when a later statement
    // fails. Only the error number tells the two apart, and it covers a failure of the first
    // statement as well.
    if (mysql_errno(handle.get()) != 0)
        throw Error(mysql_error(handle.get()));
    return cell;
}

}
