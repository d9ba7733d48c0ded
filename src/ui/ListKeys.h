#pragma once

class QWidget;

/// For the list of a combo box. Qt lets it choose before the press of Return itself, which then goes on to what lies
/// beneath: the default button of a popover.
void keepReturnInList(QWidget *list);
