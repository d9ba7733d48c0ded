#include "inspectors/plan/PlanTreeView.h"

#include "inspectors/InspectorTextView.h"
#include "inspectors/plan/PlanDescription.h"
#include "ui/Labels.h"
#include "ui/controls/ColorKeepingDelegate.h"

#include <QHeaderView>
#include <QTreeWidget>

using namespace DesignTokens;

namespace {

constexpr int titleColumn = 0;
constexpr int costColumn = 1;
constexpr Qt::Alignment figureAlignment = Qt::AlignRight | Qt::AlignVCenter;

QColor costColor(double cost)
{
    return cost > 10'000 ? Color::systemRed : cost > 1'000 ? Color::systemOrange : Color::label;
}

class PlanItem final : public QTreeWidgetItem {
public:
    PlanItem(const QueryPlanNode &node, const QueryPlanNode *costliest) : node(node), isCostliest(&node == costliest)
    {
        for (const QueryPlanNode &child : node.children)
            addChild(new PlanItem(child, costliest));
    }

    QVariant data(int column, int role) const override
    {
        const bool isTitle = column == titleColumn;
        switch (role) {
        case Qt::DisplayRole: return isTitle ? planNodeTitle(node) : planColumns()[column - 1].text(node);
        case Qt::ToolTipRole:
            return isTitle ? plainToolTip(planNodeTitle(node)) : isCostliest ? "It took the most time" : QVariant();
        case Qt::TextAlignmentRole: return isTitle ? QVariant() : int(figureAlignment);
        case Qt::ForegroundRole:
            if (isCostliest && column != costColumn)
                return QColor(Color::systemRed);
            return column == costColumn ? costColor(node.totalCost.value_or(0)) : QVariant();
        case Qt::FontRole: return Font::monoSmall();
        default: return {};
        }
    }

    const QueryPlanNode &node;
    const bool isCostliest;
};

bool isFilled(const PlanColumn &column, const QueryPlanNode &node)
{
    return !column.text(node).isEmpty()
        || std::ranges::any_of(node.children, [&column](const auto &child) { return isFilled(column, child); });
}

}

PlanTreeView::PlanTreeView(QWidget *parent) : QSplitter(Qt::Vertical, parent), m_tree(new QTreeWidget)
{
    m_tree->setAccessibleName("Query plan");
    QStringList titles { "Operation" };
    for (const PlanColumn &column : planColumns())
        titles << column.title;
    m_tree->setHeaderLabels(titles);
    for (int column = costColumn; column < titles.size(); ++column)
        m_tree->headerItem()->setTextAlignment(column, figureAlignment);
    m_tree->setFrameShape(QFrame::NoFrame);
    m_tree->setItemDelegate(new ColorKeepingDelegate(m_tree));
    m_tree->setUniformRowHeights(true);
    m_tree->header()->setStretchLastSection(false);
    m_tree->header()->setSectionsMovable(false);
    m_tree->header()->setMinimumSectionSize(80);
    m_tree->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    m_tree->header()->setSectionResizeMode(titleColumn, QHeaderView::Stretch);

    auto *details = new InspectorTextView;
    details->setObjectName("planNodeDetails");
    details->setAccessibleName("Details of the operation");
    connect(m_tree, &QTreeWidget::currentItemChanged, details, [details](QTreeWidgetItem *item) {
        if (item)
            details->setContent(planNodeDetails(static_cast<PlanItem *>(item)->node));
    });

    addWidget(m_tree);
    addWidget(details);
    setChildrenCollapsible(false);
    setSizes({ 2000, 1000 });
}

void PlanTreeView::setRoot(QueryPlanNode root)
{
    m_tree->clear();
    m_root = std::move(root);
    m_tree->addTopLevelItem(new PlanItem(m_root, costliestStep(m_root)));
    for (int index = 0; index < planColumns().size(); ++index)
        m_tree->setColumnHidden(index + 1, !isFilled(planColumns()[index], m_root));
    m_tree->expandAll();
    m_tree->setCurrentItem(m_tree->topLevelItem(0));
}
