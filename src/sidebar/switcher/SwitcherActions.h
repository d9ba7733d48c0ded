#pragma once

#include "model/connection/Connection.h"

#include <functional>

/// What features add to the switcher's list. The list closes before one of them runs.
struct SwitcherActions {
    struct Button {
        QString title;
        QString symbolName;
        std::function<void()> run;
    };
    struct MenuItem {
        QString title;
        QString symbolName;
        std::function<void(const Connection &)> run;
    };

    /// Beside "Add Connection…".
    QList<Button> buttons;
    /// In the menu of every connection, below "Edit Connection…".
    QList<MenuItem> menuItems;
};
