#include "support/PostgreSQLServer.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "support/Testing.h"

#include <QProcess>
#include <libpq-fe.h>

namespace {

TestDatabase firstDatabase(const TestRun::Server &server)
{
    const TestDatabase database { { .name = "PostgreSQL",
                                    .type = DatabaseType::postgresql,
                                    .host = "127.0.0.1",
                                    .port = server.port,
                                    .user = "tester",
                                    .database = "postgres",
                                    .sslMode = SSLMode::disable },
                                  "secret" };
    // It listens a moment before it lets anyone in.
    EXPECT_TRUE(eventually([&database] { return PQping(PostgreSQLServer::conninfo(database)) == PQPING_OK; }));
    return database;
}

TestDatabase newDatabase(const TestRun::Server &server, const QString &setUp)
{
    TestDatabase database = firstDatabase(server);
    const QString name = "test_" + database.connection.id.toString(QUuid::Id128).left(12);
    PostgreSQLServer::query(database, "CREATE DATABASE " + name + " STRATEGY FILE_COPY");
    database.connection.database = name;
    if (!setUp.isEmpty())
        PostgreSQLServer::query(database, setUp);
    return database;
}

}

namespace PostgreSQLServer {

TestDatabase createDatabase(const QString &setUp) { return newDatabase(TestRun::sharedServer("postgresql"), setUp); }

TestDatabase createDatabaseOnSecondServer(const QString &setUp)
{
    static const TestRun::Server server = TestRun::startServer("postgresql");
    return newDatabase(server, setUp);
}

TestDatabase startWithTLS(Certificates::Kind certificate)
{
    return firstDatabase(
        TestRun::startServer("postgresql", { Certificates::certificate(certificate), Certificates::key(certificate) }));
}

std::shared_ptr<PostgreSQLEngine> connectedEngine(const TestDatabase &database)
{
    auto engine = std::make_shared<PostgreSQLEngine>(database.connection, database.password);
    wait(engine->connect());
    return engine;
}

QByteArray conninfo(const TestDatabase &database)
{
    const Connection &connection = database.connection;
    return QString("host=%1 port=%2 user=%3 password=%4 dbname=%5 sslmode=disable options=--client_min_messages=error")
        .arg(connection.host, QString::number(connection.port), connection.user, database.password, connection.database)
        .toUtf8();
}

QString query(const TestDatabase &database, const QString &sql)
{
    const std::unique_ptr<PGconn, decltype(&PQfinish)> connection(PQconnectdb(conninfo(database)), PQfinish);
    const std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(connection.get(), sql.toUtf8()), PQclear);
    const ExecStatusType status = PQresultStatus(result.get());
    if (status != PGRES_TUPLES_OK && status != PGRES_COMMAND_OK)
        throw Error(PQerrorMessage(connection.get()));
    return PQntuples(result.get()) > 0 ? PQgetvalue(result.get(), 0, 0) : "";
}

void psql(const TestDatabase &database, const QString &command)
{
    QProcess process;
    process.start("psql",
                  { "-X", "-v", "ON_ERROR_STOP=1", "-c", command, conninfo(database) + " client_encoding=UTF8" });
    if (!process.waitForFinished(-1) || process.exitCode() != 0)
        throw Error("psql failed: " + process.readAllStandardError());
}

}
