#pragma once

#include "connections/ConnectionManager.h"

class QWidget;

/// Asks, over the window in front, whether the active session may end although something there would be lost. A hook of the
/// manager; the note appears in the view.
QCoro::Task<bool> askBeforeLeaving(const ConnectionManager *manager, QWidget *view, Asker asker, QString undone);
