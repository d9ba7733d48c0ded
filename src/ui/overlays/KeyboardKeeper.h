#pragma once

/// From now on no window that rests under a file dialog keeps the keyboard. A click gives it to that, where no key does
/// anything, and not every window manager hands it back.
void keepKeyboardInDialogs();
