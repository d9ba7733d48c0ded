#pragma once

#include "model/engine/QueryPlan.h"

#include <QSplitter>

class QTreeWidget;

/// A plan's nodes with their figures, all open, and below them every field of the chosen one.
class PlanTreeView final : public QSplitter {
    Q_OBJECT
public:
    explicit PlanTreeView(QWidget *parent = nullptr);

    void setRoot(QueryPlanNode root);

private:
    QTreeWidget *m_tree;
    /// The tree's items refer to it.
    QueryPlanNode m_root;
};
