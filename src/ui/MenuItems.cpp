#include "ui/MenuItems.h"

#include "ui/Symbols.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QRegularExpression>

void addMenuItem(QMenu &menu, const QString &symbolName, const QString &title, std::function<void()> action)
{
    // In a menu "&" marks a key and a tab begins the shortcut.
    const QString text = QString(title).replace(QRegularExpression(R"(\R|\t)"), " ").replace('&', "&&");
    menu.addAction(symbolName.isEmpty() ? QIcon() : symbol(symbolName), text, &menu, std::move(action));
}

void addCopyItem(QMenu &menu, const QString &symbolName, const QString &title, const QString &text)
{
    addMenuItem(menu, symbolName, title, [text] { QGuiApplication::clipboard()->setText(text); });
}
