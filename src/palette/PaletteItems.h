#pragma once

#include "model/SchemaInfo.h"
#include "model/connection/Connection.h"
#include "palette/CommandPaletteItem.h"

#include <QCoroTask>

/// What the window knows when the palette opens.
struct PaletteSources {
    QList<TableInfo> tables;
    QList<Connection> connections;
    std::optional<Connection> activeConnection;
    std::function<void(const Connection &)> connectTo;
};

/// Tables, saved queries, snippets, recent history, connections and commands, in this order. A store that cannot be
/// read adds nothing. The commands are those that somebody answers at the call, with the focus where it is then.
QCoro::Task<QList<CommandPaletteItem>> loadPaletteItems(PaletteSources sources);
