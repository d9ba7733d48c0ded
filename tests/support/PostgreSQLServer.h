#pragma once

#include "support/Certificates.h"
#include "support/TestDatabase.h"

#include <memory>

class PostgreSQLEngine;

/// The run's private PostgreSQL. Its user is a superuser and may `CREATE EXTENSION postgis`.
namespace PostgreSQLServer {

/// `setUp` is SQL that is run in the new database.
TestDatabase createDatabase(const QString &setUp = {});

/// The same on a server of this test program's own: there no other program adds or drops a database or a role.
TestDatabase createDatabaseOnSecondServer(const QString &setUp = {});

/// Starts one more server, which offers TLS with this certificate, and gives its database "postgres".
TestDatabase startWithTLS(Certificates::Kind certificate);

std::shared_ptr<PostgreSQLEngine> connectedEngine(const TestDatabase &database);

/// For libpq and psql.
QByteArray conninfo(const TestDatabase &database);

/// Runs SQL on a connection of its own, past the program's code, and gives the first cell of the last result.
QString query(const TestDatabase &database, const QString &sql);

/// Runs one command of psql, such as `\copy`, and throws when it fails.
void psql(const TestDatabase &database, const QString &command);

}
