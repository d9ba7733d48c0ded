#pragma once

#include "engines/sql/ConnectDeadline.h"

#include <libpq-fe.h>

/// Whether others can read along what goes over the connection.
bool isOverheard(PGconn *handle);

/// `PQconnectPoll` for such a connection, which never sends the password in plain text: libpq would do that at once when
/// asked, and only its newer versions can be told not to. Throws instead.
PostgresPollingStatusType pollOnOpenLine(PGconn *handle, const ConnectDeadline &deadline);
