#pragma once

#include <QString>
#include <functional>

class QPushButton;
class QWidget;

/// Puts the text on the clipboard. It is asked for at the click, because it may be long.
QPushButton *makeCopyButton(const QString &title, std::function<QString()> text);

/// The lower end of an inspector, below a hairline: a note at the left, buttons at the right.
QWidget *makeFooter(const QString &note, std::initializer_list<QWidget *> controls);

/// Lays the widgets out from top to bottom, without margins or gaps.
void stackFlush(QWidget *parent, std::initializer_list<QWidget *> widgets);
