#pragma once

class ConnectionManager;
class TabsCoordinator;
class TabViewController;
struct TabModel;

/// The content for a tab of any kind. The caller owns it.
TabViewController *makeTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);
