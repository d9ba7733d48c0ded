#pragma once

class QWidget;

/// Gives the keyboard to the next or the previous control of a window, in the order of its layouts and splitters.
/// Qt goes by the order in which the controls were made, which says nothing where tabs and panes come and go.
/// False when there is no other control.
bool moveFocusInLayoutOrder(QWidget *window, bool forwards);
