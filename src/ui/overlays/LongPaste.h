#pragma once

#include <functional>

class QString;
class QWidget;

/// False for a text that a field takes in at once. For one that would hold up the window for seconds it asks, and calls
/// `paste` if the user wants that.
bool askBeforeLongPaste(QWidget *field, const QString &text, std::function<void()> paste);
