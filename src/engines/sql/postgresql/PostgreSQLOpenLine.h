#pragma once

#include "engines/sql/ConnectDeadline.h"

#include <QByteArrayView>
#include <libpq-fe.h>

/// A message's kind and length, and which kind of login a request is for.
inline constexpr int loginHeaderSize = 9;

/// Of the first message that the server has sent; 0 while too little of it has come. Throws if it asks for the password in
/// plain text.
qint64 loginMessageSize(QByteArrayView fromServer);

/// Whether libpq may read on during a login. False while a part of the server's message is still to come. Throws if that asks
/// for endless hashing. `heard` is kept for the login.
bool canReadAnswer(PGconn *handle, QByteArray &heard);

/// Whether others can read along what goes over the connection.
bool isOverheard(PGconn *handle);

/// `PQconnectPoll` for such a connection, which never sends the password in plain text: libpq would do that at once when
/// asked, and only its newer versions can be told not to. Throws instead.
PostgresPollingStatusType pollOnOpenLine(PGconn *handle, const ConnectDeadline &deadline);
