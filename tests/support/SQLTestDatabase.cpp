#include "support/SQLTestDatabase.h"

#include "engines/sql/mysql/MySQLEngine.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "engines/sql/sqlite/SQLiteEngine.h"
#include "support/MariaDBServer.h"
#include "support/PostgreSQLServer.h"

namespace {

TestDatabase createDatabase(DatabaseType type)
{
    switch (type) {
    case DatabaseType::postgresql: return PostgreSQLServer::createDatabase();
    case DatabaseType::mysql: return MariaDBServer::createDatabase();
    default: return { { .name = "SQLite", .type = type, .filePath = TestRun::makeFolder() + "/test.sqlite" } };
    }
}

std::shared_ptr<SQLDatabaseEngine> createEngine(const TestDatabase &database)
{
    switch (const Connection &connection = database.connection; connection.type) {
    case DatabaseType::postgresql: return std::make_shared<PostgreSQLEngine>(connection, database.password);
    case DatabaseType::mysql: return std::make_shared<MySQLEngine>(connection, database.password);
    default: return std::make_shared<SQLiteEngine>(*connection.filePath, nullptr, connection.isReadOnly);
    }
}

QString queryFile(const QString &path, const QString &sql)
{
    SQLiteConnection connection(path, SQLiteConnection::Mode::readWriteCreate);
    connection.setBusyTimeout(std::chrono::seconds(30));
    connection.execute("PRAGMA synchronous = OFF");
    const std::string script = sql.toStdString();
    std::string_view rest = script;
    QString cell;
    while (auto statement = connection.prepareNext(rest))
        cell = statement->step() ? statement->text(0) : "";
    return cell;
}

}

SQLTestDatabase::SQLTestDatabase(DatabaseType type, const QString &setUp)
    : TestDatabase(createDatabase(type)),
      engine(createEngine(*this))
{
    if (!setUp.isEmpty())
        query(setUp);
    wait(engine->connect());
}

void SQLTestDatabase::reconnectThrough(quint16 port)
{
    TestDatabase relayed = *this;
    relayed.connection.port = port;
    engine = createEngine(relayed);
    wait(engine->connect());
}

void SQLTestDatabase::reconnectReadOnly()
{
    connection.isReadOnly = true;
    engine = createEngine(*this);
    wait(engine->connect());
}

QString SQLTestDatabase::query(const QString &sql) const
{
    switch (connection.type) {
    case DatabaseType::postgresql: return PostgreSQLServer::query(*this, sql);
    case DatabaseType::mysql: return MariaDBServer::query(*this, sql);
    default: return queryFile(*connection.filePath, sql);
    }
}

QString SQLTestDatabase::schema() const
{
    switch (connection.type) {
    case DatabaseType::postgresql: return "public";
    case DatabaseType::mysql: return connection.database;
    default: return "main";
    }
}
