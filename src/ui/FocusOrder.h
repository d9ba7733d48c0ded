#pragma once

#include <functional>

class QKeyEvent;
class QWidget;

/// Gives the keyboard to the next or the previous control of a window, in the order of its layouts and splitters.
/// Qt goes by the order in which the controls were made, which says nothing where tabs and panes come and go.
/// False when there is no other control.
bool moveFocusInLayoutOrder(QWidget *window, bool forwards);

/// For Return in a window, sheet or popover: presses the button that has the keyboard, which Qt leaves to Space unless the
/// button may become the default one. False when that is no button, or one that is switched on and off.
bool pressFocusedButton(const QWidget *window, const QKeyEvent &event);

/// For a view that goes, rests or is made anew: runs `change`, and gives what that returns the keyboard if it was in the
/// view. Under an open sheet that comes true once the sheet has closed.
void handOverKeyboard(const QWidget *view, const std::function<QWidget *()> &change);

/// For a button that rests while its work runs. Qt would pass the keyboard on to the next control, where a second
/// Space does something else; here it waits around the button and comes back, unless the user has gone elsewhere.
void setEnabledKeepingFocus(QWidget *button, bool isEnabled);
