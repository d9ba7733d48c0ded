#pragma once

#include <QAccessible>
#include <functional>

/// Something that a widget paints itself, such as a segment or a row, as a screen reader shall know it.
struct AccessiblePart {
    QString name;
    QString description;
    /// In the widget.
    QRect place;
    QAccessible::Role role = QAccessible::ListItem;
    /// For a radio button: checked.
    bool isSelected = false;
};

/// What a screen reader is told of a widget that paints itself. Its name stays the widget's accessible name.
struct AccessibleContent {
    QAccessible::Role role;

    /// For a widget that is itself one of several, of which some are selected.
    std::function<bool()> isSelected;
    /// What a click does; null where it does nothing.
    std::function<void()> press;

    /// Parts stand in place of child widgets.
    std::function<int()> partCount;
    std::function<AccessiblePart(int)> part;
    /// Null where the parts are only read.
    std::function<void(int)> pressPart;
};

/// Called once, before the widget gets a text or a name: with these Qt decides how it speaks of it.
void describeForReaders(QWidget *widget, AccessibleContent content);

/// Leads the reader to a part, also of a list that is steered from a field while that keeps the keyboard. Without a part
/// it leads back to the field. A list view reads its current row by itself, whoever has chosen it.
void readPart(QWidget *widget, int part = -1);

/// The row, cell or segment that has the keyboard in a control, or the control itself.
QAccessibleInterface *partWithKeyboard(QWidget *control);

/// After `isSelected` has changed.
void readSelection(QWidget *widget);

/// From now on readers hear what a combo box is for, which Qt names by its value alone; in which row, cell or segment the
/// keyboard comes into a control; and of windows and of groups that have a name.
void nameControlsForReaders();
