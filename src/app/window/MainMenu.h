#pragma once

#include <QMenuBar>

/// The menus. An item is grey while nobody answers its command, but only for as long as its menu is open: otherwise
/// a state that has gone stale would leave the item's key dead.
class MainMenu final : public QMenuBar {
    Q_OBJECT
public:
    explicit MainMenu(QWidget *parent = nullptr);
};
