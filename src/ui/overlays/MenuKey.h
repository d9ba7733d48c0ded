#pragma once

/// From now on Shift+F10 opens the context menu wherever the menu key does, for keyboards that lack it.
void offerMenusByShiftF10();
