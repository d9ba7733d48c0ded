#pragma once

#include "model/connection/Connection.h"

#include <QCoroTask>

// The databases that are being made on local servers. Where the program or the server goes away in between, nothing
// else would tell of them. (Docker lists its containers itself.)

/// Before the database is there. Throws FileError.
void noteUnfinishedSnapshot(const Connection &snapshot);
void forgetUnfinishedSnapshot(const QUuid &snapshotID);

/// Drops what earlier runs have left, and never what is being made now: call it before that is noted. Failures are
/// logged, and tried again the next time. `servers` are the saved connections.
QCoro::Task<> dropUnfinishedSnapshots(QList<Connection> servers);
