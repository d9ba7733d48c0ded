#pragma once

#include "tabcontent/frame/TabViewController.h"

/// A plain page with the tab's title, for a kind of tab that has no view of its own.
class PlaceholderTabViewController final : public TabViewController {
    Q_OBJECT
public:
    PlaceholderTabViewController(const TabModel &tab, TabsCoordinator &tabs);
};
