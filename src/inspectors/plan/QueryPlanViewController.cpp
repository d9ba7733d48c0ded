#include "inspectors/plan/QueryPlanViewController.h"

#include "inspectors/InspectorControls.h"
#include "inspectors/InspectorTextView.h"
#include "inspectors/plan/PlanDescription.h"
#include "inspectors/plan/PlanTreeView.h"
#include "ui/EmptyStateView.h"
#include "ui/SegmentedPicker.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QPushButton>
#include <QStackedLayout>

using namespace DesignTokens;

QueryPlanViewController::QueryPlanViewController(DatabaseType databaseType, QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent),
      m_databaseType(databaseType),
      m_bar(new BNThemedView(Color::windowBackground, Qt::BottomEdge)),
      m_picker(new SegmentedPicker({ "Tree", "Text" })),
      m_pages(new QStackedLayout),
      m_treeView(new PlanTreeView),
      m_textView(new InspectorTextView)
{
    m_picker->setProperty("small", true);
    auto *row = new QHBoxLayout(m_bar);
    row->setContentsMargins(12, 4, 12, 5);
    row->addWidget(m_picker, 0, Qt::AlignLeft);

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_bar);
    column->addLayout(m_pages, 1);

    m_pages->addWidget(m_treeView);
    m_pages->addWidget(makeTextPage());
    m_pages->addWidget(new EmptyStateView("chart.bar.doc.horizontal", "No query plan available.", {}));
    connect(m_picker, &SegmentedPicker::picked, m_pages, &QStackedLayout::setCurrentIndex);
    setPlan({});
}

void QueryPlanViewController::setPlan(const QueryPlanResult &plan)
{
    m_planResult = plan;
    const bool isJSON = plan.kind == QueryPlanResult::Kind::json;
    m_textView->setContent(isJSON ? JSONExtendedRenderer::render(plan.content) : JSONRenderedDocument { plan.content });

    Page page = plan.content.trimmed().isEmpty() ? emptyPage : textPage;
    const auto root = parsePlan(plan, m_databaseType);
    if (root) {
        // Of a MySQL plan that sorts or groups the reader finds only the outer block, which says nothing.
        if (m_databaseType != DatabaseType::mysql || !root->children.empty())
            page = treePage;
        m_treeView->setRoot(*root);
        m_picker->setCurrentIndex(page);
    }
    m_bar->setVisible(root.has_value());
    m_pages->setCurrentIndex(page);
}

QWidget *QueryPlanViewController::makeTextPage()
{
    m_textView->setObjectName("planText");
    auto *corner = new QHBoxLayout;
    corner->setContentsMargins(0, Metric::gap, Metric::scrollBar + 4, 0);
    corner->addWidget(makeCopyButton("Copy", [this] { return m_planResult.content; }));

    auto *page = new QWidget;
    auto *layers = new QGridLayout(page);
    layers->setContentsMargins({});
    layers->addWidget(m_textView, 0, 0);
    layers->addLayout(corner, 0, 0, Qt::AlignTop | Qt::AlignRight);
    return page;
}
