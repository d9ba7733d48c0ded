#pragma once

#include <QString>
#include <functional>

class QWidget;

/// One tab of the settings window.
struct SettingsPane {
    QString title;
    QString symbolName;
    /// Called each time the tab is chosen; the view goes when it is left. The window scrolls it.
    std::function<QWidget *()> make;
};
