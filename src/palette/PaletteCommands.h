#pragma once

#include "palette/CommandPaletteItem.h"

/// An item for each command that somebody answers now; the most useful come first.
QList<CommandPaletteItem> answeredCommandItems();
