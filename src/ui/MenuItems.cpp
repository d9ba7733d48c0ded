#include "ui/MenuItems.h"

#include "ui/look/Symbols.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QRegularExpression>

QString plainTitle(QString title) { return title.replace(QRegularExpression(R"(\R|\t)"), " ").replace('&', "&&"); }

void addMenuItem(QMenu &menu, const QString &symbolName, const QString &title, std::function<void()> action)
{
    menu.addAction(symbolName.isEmpty() ? QIcon() : symbol(symbolName), plainTitle(title), &menu, std::move(action));
}

void addCopyItem(QMenu &menu, const QString &symbolName, const QString &title, const QString &text)
{
    addMenuItem(menu, symbolName, title, [text] { QGuiApplication::clipboard()->setText(text); });
}
