#pragma once

#include "connections/ConnectionManager.h"

/// Asks, over the window in front, whether the active session may end although this would be lost.
QCoro::Task<bool> askBeforeLeaving(const UnfinishedWork &work);
