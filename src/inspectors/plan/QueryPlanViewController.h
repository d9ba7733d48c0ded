#pragma once

#include "model/DatabaseType.h"
#include "model/engine/QueryPlan.h"
#include "ui/look/BNThemedView.h"

class InspectorTextView;
class PlanTreeView;
class QStackedWidget;
class SegmentedPicker;

/// Shows a query plan as a tree and as text; as text alone where the engine gives no tree.
class QueryPlanViewController final : public BNThemedView {
    Q_OBJECT
public:
    explicit QueryPlanViewController(DatabaseType databaseType, QWidget *parent = nullptr);

    void setPlan(const QueryPlanResult &plan);

private:
    /// The first two are also the picker's segments.
    enum Page { treePage, textPage, emptyPage };

    DatabaseType m_databaseType;
    QueryPlanResult m_planResult;
    QWidget *m_bar;
    SegmentedPicker *m_picker;
    QStackedWidget *m_pages;
    PlanTreeView *m_treeView;
    InspectorTextView *m_textView;
};
