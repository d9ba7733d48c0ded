#include "drift/views/DriftContentView.h"

#include "drift/views/DriftCardView.h"
#include "drift/views/DriftHeroBanner.h"
#include "drift/views/DriftTexts.h"
#include "drift/views/PrismaDriftReportView.h"
#include "platform/text/TimeText.h"
#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/UpdateWhileShown.h"
#include "ui/feedback/EmptyStateView.h"

#include <QPointer>
#include <QScrollArea>
#include <QToolButton>

using namespace DesignTokens;

static void shareRoom(QBoxLayout *layout, const QList<int> &stretchFactors)
{
    for (int index = 0; index < stretchFactors.size(); ++index)
        layout->setStretch(index, stretchFactors[index]);
}

static QWidget *makeEmptyPage()
{
    auto *page = new EmptyStateView("link.badge.plus", "Connect your project", {});
    page->setSubtitleHTML("Run " + monospacedHTML("brin .") + " in your project to start");
    page->setAccessibleName("Connect your project. Run brin dot in your project to start drift detection.");
    return page;
}

DriftContentView::DriftContentView()
    : BNThemedView(Color::windowBackground),
      m_pageColumn(flushColumn(this)),
      m_emptyPage(makeEmptyPage()),
      m_standardPage(new QWidget),
      m_column(flushColumn(m_standardPage)),
      m_banner(new DriftHeroBanner),
      m_bannerRow(new QHBoxLayout),
      m_list(new BNThemedView(Color::clear, Qt::TopEdge)),
      m_cardColumn(new QWidget),
      m_cardLayout(new QVBoxLayout(m_cardColumn))
{
    setAccessibleName("Drift");
    connect(m_banner, &DriftHeroBanner::fixAllRequested, this, &DriftContentView::fixAllRequested);
    connect(m_banner, &DriftHeroBanner::refreshRequested, this, &DriftContentView::refreshRequested);
    m_bannerRow->setContentsMargins(20, 20, 20, 20);
    m_bannerRow->addStretch();
    m_bannerRow->addWidget(m_banner);
    m_bannerRow->addStretch();

    m_cardLayout->setContentsMargins(20, 16, 20, 16);
    m_cardLayout->setSpacing(Metric::gap);
    m_cardLayout->addStretch(1);
    auto *scrollArea = new QScrollArea;
    scrollArea->setFrameShape(QFrame::NoFrame);
    scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scrollArea->setFocusPolicy(Qt::NoFocus); // the cards take the keyboard
    scrollArea->setWidgetResizable(true);
    scrollArea->setWidget(m_cardColumn);
    flushColumn(m_list)->addWidget(scrollArea);

    m_footer = makeFooter();
    m_column->addStretch();
    m_column->addLayout(m_bannerRow);
    m_column->addWidget(m_list);
    m_column->addStretch();
    m_pageColumn->addWidget(m_emptyPage, 1);
    m_pageColumn->addWidget(m_standardPage, 1);
    m_pageColumn->addWidget(m_footer);
    setState({});
    updateWhileShown(this, [this] { showCheckTime(); });
}

QWidget *DriftContentView::makeFooter()
{
    m_source = new ElidedLabel({}, Font::caption(), Color::secondaryLabel);
    m_source->setElideMode(Qt::ElideMiddle);
    m_checkTime = new Label({}, Font::caption(), Color::tertiaryLabel);
    QToolButton *refresh = makeSymbolButton("arrow.clockwise", "Refresh drift check");
    connect(refresh, &QToolButton::clicked, this, &DriftContentView::refreshRequested);

    auto *footer = new BNThemedView(Color::windowBackground, Qt::TopEdge);
    footer->setFixedHeight(Metric::footer);
    auto *row = new QHBoxLayout(footer);
    row->setContentsMargins(20, 0, 16, 0);
    row->setSpacing(Metric::gap);
    row->addWidget(m_source, 1);
    row->addWidget(m_checkTime);
    row->addWidget(refresh);
    return footer;
}

void DriftContentView::showCheckTime()
{
    m_checkTime->setText(m_checkedAt ? "Checked " + relativeTimeText(*m_checkedAt, RelativeStyle::named) : "Checking…");
}

void DriftContentView::setState(const DriftViewState &state)
{
    // The pressed button may go. Qt then passes the keyboard on to a control that may lie anywhere.
    handOverKeyboard(this, [&, focus = QPointer(window()->focusWidget())] {
        showState(state);
        return focus && focus->isVisibleTo(this) ? focus.data() : this;
    });
}

void DriftContentView::showState(const DriftViewState &state)
{
    const auto &result = state.result;
    if (m_prismaPage && !(result && m_prismaPage->shows(*result)))
        delete std::exchange(m_prismaPage, nullptr);
    if (result && result->prismaReport && !m_prismaPage)
        m_pageColumn->insertWidget(0, m_prismaPage = new PrismaDriftReportView(*result), 1);
    const bool isEmpty = !result && !state.error && !state.isChecking;
    m_emptyPage->setVisible(isEmpty);
    m_standardPage->setVisible(!isEmpty && !m_prismaPage);

    m_banner->setState(state);
    showCards(state);
    m_footer->setVisible(result.has_value());
    if (result) {
        m_source->setText(result->ormName + " · " + result->schemaFilePath);
        m_checkedAt = state.isChecking ? std::nullopt : std::optional(result->checkedAt);
        showCheckTime();
        shareRoom(m_bannerRow, { 0, 1, 0 });
        shareRoom(m_column, { 0, 0, 1, m_cards.isEmpty() });
    } else { // the banner stands alone, in the middle
        shareRoom(m_bannerRow, { 1, state.error && !state.isChecking ? 8 : 0, 1 });
        shareRoom(m_column, { 1, 0, 0, 1 });
    }
}

void DriftContentView::showCards(const DriftViewState &state)
{
    const DriftResult result = state.result.value_or(DriftResult());
    QMap<QString, QList<DriftItem>> itemsByTable;
    for (const DriftItem &item : result.items)
        itemsByTable[item.tableName] << item;

    for (const QString &table : m_cards.keys()) {
        if (!itemsByTable.contains(table))
            delete m_cards.take(table);
    }
    // Each card that appeared in a visible column would have all of them laid out again.
    if (m_cards.size() < itemsByTable.size())
        m_cardColumn->hide();
    int place = 0;
    for (const auto &[table, items] : itemsByTable.asKeyValueRange()) {
        DriftCardView *&card = m_cards[table];
        if (!card) {
            card = new DriftCardView(table, m_cardColumn);
            connect(card, &DriftCardView::fixRequested, this, [this, name = table] { emit fixTableRequested(name); });
            m_cardLayout->insertWidget(place, card);
        }
        card->setState({ items, result.commandFor(items), state.fixStates.value(table) });
        ++place;
    }
    m_cardColumn->show();
    m_list->setVisible(!m_cards.isEmpty());
}
