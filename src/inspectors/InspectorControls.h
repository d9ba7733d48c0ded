#pragma once

#include <QString>
#include <functional>

class QPushButton;
class QWidget;

QPushButton *makeSmallButton(const QString &title);
/// Puts the text on the clipboard. It is asked for at the click, because it may be long.
QPushButton *makeCopyButton(const QString &title, std::function<QString()> text);

/// The lower end of a popover, below a hairline: a note at the left, buttons at the right.
QWidget *makePopoverFooter(const QString &note, std::initializer_list<QWidget *> controls);
