#pragma once

#include "engines/sql/postgresql/PostgreSQLTransaction.h"

/// What makes a text mean in another session what it would mean in this one: tables are found by the search path, and the
/// rest decides what may be done to them.
struct PostgreSQLLikeness {
    /// Statements that hold until a transaction ends. So they outlive it nowhere, also where a pooler hands the server's
    /// session on to others.
    QStringList settings;
    bool isInTransaction = false;
};

/// What an agent runs, and how it meets the user's session.
namespace PostgreSQLAgentText {

/// Of the user's session. Throws DatabaseError while the server does not tell.
PostgreSQLLikeness likenessOf(PostgreSQLConnection &connection);
/// For a transaction of an agent.
QStringList settings(const PostgreSQLLikeness &here = {});
/// Whether a transaction is open whose first query decides what all of it sees, and where each can make its COMMIT fail.
bool remembersReading(PostgreSQLConnection &connection);

/// It leaves no transaction open.
QueryResult run(PostgreSQLConnection &connection, const PostgreSQLLikeness &here, const QString &sql,
                const std::stop_token &stop);

}
