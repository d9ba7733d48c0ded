#pragma once

#include "support/TestDatabase.h"

/// The run's private PostgreSQL. Its user is a superuser and may `CREATE EXTENSION postgis`.
namespace PostgreSQLServer {

/// `setUp` is SQL that is run in the new database.
TestDatabase createDatabase(const QString &setUp = {});

/// Runs SQL on a connection of its own, past the program's code, and gives the first cell of the last result.
QString query(const TestDatabase &database, const QString &sql);

}
