#pragma once

#include "engines/sql/postgresql/PostgreSQLTransaction.h"
#include "model/engine/DatabaseEngine.h"

/// Describes a database from its system catalogs, in a read-only transaction that lasts as long as this object.
class PostgreSQLCatalog {
public:
    PostgreSQLCatalog(PostgreSQLConnection &connection, std::stop_token stop);

    /// Six queries, however many tables there are.
    SchemaInfo readSchema();
    /// One query, however many schemas there are.
    SchemaInfo readRoutines(SchemaInfo schema);
    QString readRoutineSource(const RoutineRef &routine);

private:
    PostgreSQLConnection::Reply run(const char *query, const QStringList &parameters = {});

    PostgreSQLConnection &m_connection;
    std::stop_token m_stop;
    PostgreSQLTransaction m_transaction;
};
