#pragma once

#include "support/Certificates.h"
#include "support/TestDatabase.h"

#include <mysql.h>

/// The run's private MariaDB, which offers no TLS. Its user may do everything.
namespace MariaDBServer {

/// Under `make test-mysql`, MySQL takes its place.
bool isMySQL();

/// `setUp` is SQL, one statement or several, that is run in the new database.
TestDatabase createDatabase(const QString &setUp = {});

/// The same on a server that is started for this call and offers TLS with the given certificate.
TestDatabase createDatabaseWithTLS(Certificates::Kind certificate);

using Handle = std::unique_ptr<MYSQL, decltype(&mysql_close)>;
/// A connection of the bare library that takes several statements at once.
Handle connect(const TestDatabase &database);

/// Runs SQL on a connection of its own, past the program's code, and gives the first cell of the last result.
QString query(const TestDatabase &database, const QString &sql);

}
