#pragma once

// Finding and using controls as a user would: by what they say.

#include <QPoint>
#include <QStringList>

class QAbstractButton;
class QDialog;
class QMenu;
class QWidget;

/// The visible button with this text or accessible name; null when there is none.
QAbstractButton *findButton(const QWidget *view, const QString &text);
/// Waits until there is such a button and it is enabled, then clicks it. Throws when none comes.
void clickButton(const QWidget *view, const QString &text);

/// The texts of the visible labels.
QStringList visibleTexts(const QWidget *view);

/// The menu that a right click at this place opens, after closing one that is still open. Null when none opens.
QMenu *openContextMenu(QWidget *widget, QPoint place = { 5, 5 });
/// Closes the menu and triggers the item, also one of a submenu, whose title reads so. Throws when there is none.
void chooseMenuItem(QMenu *menu, const QString &title);

/// The topmost sheet or file dialog; null while none is open.
QDialog *frontSheet();
/// The line with the question that has come by itself; null while none waits there.
QWidget *waitingQuestion();
/// Waits until a sheet is open and gives the topmost. Throws when none comes. A waiting question is opened.
QDialog *waitForSheet();

/// Shows a window and waits until it takes keys.
void showAndActivate(QWidget *window, int width = 900, int height = 600);

/// With the left button, between two positions in the widget.
void dragMouse(QWidget *widget, QPoint from, QPoint to);
/// Away from the user for positive notches.
void turnWheel(QWidget *widget, QPoint position, int notches, Qt::KeyboardModifiers modifiers = {});
