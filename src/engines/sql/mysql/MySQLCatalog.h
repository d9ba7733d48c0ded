#pragma once

#include "model/engine/DatabaseEngine.h"

class MySQLConnection;

/// What a MySQL or MariaDB server tells about its databases. Failures are thrown as DatabaseError.
namespace MySQLCatalog {

SchemaInfo readSchema(MySQLConnection &connection, const QString &database);
/// `schema` is one that `readSchema` gave.
SchemaInfo readRoutines(MySQLConnection &connection, SchemaInfo schema);
QString readRoutineSource(MySQLConnection &connection, const RoutineRef &routine);

}
