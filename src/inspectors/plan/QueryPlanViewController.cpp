#include "inspectors/plan/QueryPlanViewController.h"

#include "inspectors/InspectorFooter.h"
#include "inspectors/InspectorTextView.h"
#include "inspectors/plan/PlanDescription.h"
#include "inspectors/plan/PlanTreeView.h"
#include "ui/Layouts.h"
#include "ui/controls/CopyButton.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/EmptyStateView.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QStackedWidget>

using namespace DesignTokens;

QueryPlanViewController::QueryPlanViewController(DatabaseType databaseType, QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent),
      m_databaseType(databaseType),
      m_bar(new BNThemedView(Color::windowBackground, Qt::BottomEdge)),
      m_picker(new SegmentedPicker({ "Tree", "Text" })),
      m_pages(new QStackedWidget),
      m_treeView(new PlanTreeView),
      m_textView(new InspectorTextView)
{
    m_picker->setProperty("small", true);
    m_picker->setAccessibleName("Query plan");
    m_bar->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    auto *row = new QHBoxLayout(m_bar);
    row->setContentsMargins(12, 4, 12, 5);
    row->addWidget(m_picker, 0, Qt::AlignLeft);

    m_textView->setObjectName("planText");
    m_textView->setAccessibleName("Query plan");
    QPushButton *copyButton = new CopyButton("Copy", [this] { return m_planResult.content; });
    auto *textWithFooter = new QWidget;
    stackFlush(textWithFooter, { m_textView, new InspectorFooter({}, { copyButton }) });

    stackFlush(this, { m_bar, m_pages });
    m_pages->addWidget(m_treeView);
    m_pages->addWidget(textWithFooter);
    m_pages->addWidget(new EmptyStateView("chart.bar.doc.horizontal", "No query plan available.", {}));
    connect(m_picker, &SegmentedPicker::picked, m_pages, &QStackedWidget::setCurrentIndex);
    setPlan({});
}

void QueryPlanViewController::setPlan(const QueryPlanResult &plan)
{
    m_planResult = plan;
    const bool isJSON = plan.kind == QueryPlanResult::Kind::json;
    const bool isExtended = m_databaseType == DatabaseType::mongodb;
    m_textView->setContent(isJSON ? JSONExtendedRenderer::render(plan.content, isExtended)
                                  : JSONRenderedDocument { plan.content });

    Page page = plan.content.trimmed().isEmpty() ? emptyPage : textPage;
    const auto root = parsePlan(plan, m_databaseType);
    if (root) {
        page = treePage;
        m_treeView->setRoot(*root);
        m_picker->setCurrentIndex(page);
    }
    m_bar->setVisible(root.has_value());
    m_pages->setCurrentIndex(page);
}
