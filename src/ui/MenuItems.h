#pragma once

#include <QString>
#include <functional>

class QMenu;

// For context menus whose titles hold names from a database: the title is shown as it is, on one line.

/// For a menu item or a button, where "&" would mark a key and a tab begin the shortcut.
QString plainTitle(QString title);

/// `symbolName` may be empty.
void addMenuItem(QMenu &menu, const QString &symbolName, const QString &title, std::function<void()> action);
/// Puts `text` on the clipboard.
void addCopyItem(QMenu &menu, const QString &symbolName, const QString &title, const QString &text);
