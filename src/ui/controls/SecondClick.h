#pragma once

class QAbstractButton;
class QKeyEvent;

/// Either of the two keys, alone or with others.
bool isReturn(const QKeyEvent &event);

/// The key has been down since an earlier event, which has done what the user wants.
bool isHeldReturn(const QKeyEvent &event);

/// Who double-clicks `button` out of habit, or holds Return too long, does it once, and does not press what it has
/// turned into.
void ignoreSecondClick(QAbstractButton *button);

/// For a button that has just turned from "Stop" into what starts something: a click that comes at once was still meant
/// for "Stop", and does nothing.
void ignoreLateStop(QAbstractButton *button);

/// A key that has closed a sheet, chosen a row or pressed a button, and is still down, does nothing more to what has the
/// keyboard next.
void endHeldKeysWithTheirControl();

/// The second click of a double-click that has chosen from a popup or a menu, or opened one, does nothing to what lies
/// at that place now.
void endDoubleClicksWithTheirPopup();
