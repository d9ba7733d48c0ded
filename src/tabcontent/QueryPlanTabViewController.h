#pragma once

#include "tabcontent/frame/TabViewController.h"

/// The content of a tab of the kind `queryPlan`: only its name. Plans are shown by the tab that has asked for them.
class QueryPlanTabViewController final : public TabViewController {
    Q_OBJECT
public:
    QueryPlanTabViewController(const TabModel &tab, TabsCoordinator &tabs);
};
