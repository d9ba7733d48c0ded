#pragma once

#include <optional>

class QKeyEvent;

/// From 1 to 9 for a key of the upper row, also where that gives its digit only with Shift, as on French keyboards.
std::optional<int> digitOf(const QKeyEvent &key);

/// From now on Ctrl and such a key run the command that is Ctrl+1 and so on.
void letDigitKeysRunCommands();
