#include "tabcontent/mongo/MongoCollectionFooterView.h"

#include "tabcontent/mongo/MongoTabTexts.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

MongoCollectionFooterView::MongoCollectionFooterView(QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::TopEdge, parent),
      m_range(new ElidedLabel({}, Font::caption())),
      m_previous(makeSymbolButton("chevron.left", "Previous page")),
      m_next(makeSymbolButton("chevron.right", "Next page")),
      m_pageSize(new QComboBox),
      m_refresh(makeSymbolButton("arrow.clockwise", "Refresh"))
{
    setFixedHeight(Metric::footer);
    m_range->setObjectName("range");
    // A range that grows by a digit must not move the arrows from under the pointer.
    m_range->setMinimumWidth(m_range->fontMetrics().horizontalAdvance("Showing 00000–00000"));
    auto *divider = new BNThemedView(Color::separator);
    divider->setFixedSize(1, 16);
    m_pageSize->setAccessibleName("Rows per page");
    m_pageSize->setProperty("small", true);
    m_pageSize->setFont(Font::caption());
    m_pageSize->setFixedWidth(70);
    m_pageSize->addItems({ "50", "100", "200" });

    connect(m_previous, &QToolButton::clicked, this, &MongoCollectionFooterView::previousRequested);
    connect(m_next, &QToolButton::clicked, this, &MongoCollectionFooterView::nextRequested);
    connect(m_refresh, &QToolButton::clicked, this, &MongoCollectionFooterView::refreshRequested);
    connect(m_pageSize, &QComboBox::currentTextChanged, this,
            [this](const QString &size) { emit pageSizePicked(size.toLongLong()); });

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, 0, Metric::gap, 0);
    row->setSpacing(4);
    const auto addGroup = [row](std::initializer_list<QWidget *> widgets) {
        for (QWidget *widget : widgets)
            row->addWidget(widget);
        row->addSpacing(4);
    };
    addGroup({ m_range });
    addGroup({ divider });
    addGroup({ m_previous, m_next });
    addGroup({ new Label("Rows:", Font::caption(), Color::secondaryLabel), m_pageSize });
    addGroup({ m_refresh });
    row->addStretch();
    row->addWidget(makeQueryButton());
    setState({});
}

QWidget *MongoCollectionFooterView::makeQueryButton()
{
    auto *button = new QPushButton(symbol("terminal"), "Open as Query");
    button->setProperty("small", true);
    button->setFont(Font::captionMedium());
    button->setIconSize({ 12, 12 });
    button->setToolTip(plainToolTip("Open a Mongo Query tab pre-seeded with db.<collection>.find({})"));
    connect(button, &QPushButton::clicked, this, &MongoCollectionFooterView::queryRequested);
    return button;
}

void MongoCollectionFooterView::setState(const State &state)
{
    m_range->setText(state.error ? withWarningSign(*state.error) : state.notice.value_or(state.page.rangeText()));
    m_range->setColor(state.error ? Color::systemRed : Color::secondaryLabel);
    m_previous->setEnabled(state.page.canGoPrev() && !state.isLoading);
    m_next->setEnabled(state.page.canGoNext() && !state.isLoading);
    m_refresh->setEnabled(!state.isLoading);
    m_pageSize->setEnabled(!state.isLoading);
    const QSignalBlocker notByTheUser(m_pageSize);
    m_pageSize->setCurrentText(QString::number(state.page.pageSize));
}
