#pragma once

#include "model/engine/DatabaseEngine.h"

class MySQLConnection;

/// What a MySQL or MariaDB server tells about its databases. Failures are thrown as DatabaseError.
namespace MySQLCatalog {

SchemaInfo readSchema(MySQLConnection &connection, const QString &database);
QList<FunctionInfo> readFunctions(MySQLConnection &connection, const QString &database);
QList<ProcedureInfo> readProcedures(MySQLConnection &connection, const QString &database);
QString readRoutineSource(MySQLConnection &connection, const RoutineRef &routine);
QueryPlanResult readPlan(MySQLConnection &connection, const QString &sql, bool analyze);

}
