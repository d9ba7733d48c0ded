#pragma once

#include "connections/ConnectionManager.h"

// What the footers of the collection tab and the query tab both say.

/// Why a tab has no MongoDB engine. An edit may have made another kind of connection of its own.
inline QString missingEngineText(const ConnectionManager &connections, const QUuid &connectionId)
{
    return connections.engineOf<DatabaseEngine>(connectionId) ? "Not a Mongo connection" : "Not connected";
}

/// The selector after the sign keeps it from turning into a coloured picture.
inline QString withWarningSign(const QString &text) { return QStringLiteral(u"\u26A0\uFE0E ") + text; }
