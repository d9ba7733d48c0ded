#pragma once

#include <functional>

class QWidget;

/// Calls `update` whenever the widget appears, and every ten seconds while it is shown: for texts like "5 minutes ago".
void updateWhileShown(QWidget *widget, std::function<void()> update);
