#pragma once

#include "model/engine/DatabaseEngine.h"

class SQLiteConnection;

/// How the user's SQL is run on an SQLite file. Failures are thrown as SQLiteError or DatabaseError, and leave no
/// transaction open: it would lock the file for every other program.
namespace SQLiteExecution {

/// Gives the result of the last statement. The changes of several statements are one transaction, unless the text
/// begins its own or holds what works only outside one: VACUUM, ATTACH, DETACH or a PRAGMA that sets something.
QueryResult runScript(SQLiteConnection &connection, const QString &script, const std::stop_token &stop);

void runTransaction(SQLiteConnection &connection, const QList<TransactionStatement> &statements,
                    const std::stop_token &stop);

/// Exactly one statement, which may change neither a file nor the connection's settings.
QueryResult runReadOnly(SQLiteConnection &connection, const QString &sql);

}
