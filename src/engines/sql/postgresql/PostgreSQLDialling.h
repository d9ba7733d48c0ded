#pragma once

#include "engines/sql/ConnectDeadline.h"
#include "engines/sql/postgresql/PostgreSQLLogin.h"

/// Connects to the first of the host's addresses that answers, and leaves the login to the caller: a server that refuses
/// it is not passed over for another. When none answers, the connection has failed. Throws DatabaseError.
///
/// libpq gets one address at a time. For the first one of a list that is silent it would use up all the time.
PostgreSQLHandle dialPostgreSQL(const PostgreSQLLogin &login, const ConnectDeadline &deadline);

/// Begins anew at the same address, without asking for encryption: nothing that came with the server's "no" is read, and
/// a libpq that can refuse to send the password in plain text is told to.
PostgreSQLHandle dialWithoutTLS(PGconn *handle);
