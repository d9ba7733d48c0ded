#pragma once

class ConnectionManager;
class QWidget;
class TabsCoordinator;

/// The group of buttons that opens tabs, each of the kind that suits the connected engine.
QWidget *makeOpenTabPicker(const ConnectionManager &connections, TabsCoordinator &tabs);
