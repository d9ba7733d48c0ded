#pragma once

#include "engines/sql/postgresql/PostgreSQLTransaction.h"
#include "model/engine/DatabaseEngine.h"

/// Describes a database from its system catalogs. Each object answers one question, for which it waits once.
class PostgreSQLCatalog {
public:
    PostgreSQLCatalog(PostgreSQLTransaction &transaction, std::stop_token stop);

    SchemaInfo readSchema();
    SchemaInfo readRoutines(SchemaInfo schema);
    QString readRoutineSource(const RoutineRef &routine);

private:
    PostgreSQLConnection::Reply run(const char *query, const QStringList &parameters = {});

    std::stop_token m_stop;
    PostgreSQLTransaction &m_transaction;
};
