#include "tabcontent/frame/TabBarView.h"

#include "model/NotificationNames.h"
#include "platform/text/Characters.h"
#include "tabcontent/frame/TabCellView.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Commands.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QPainter>
#include <QToolButton>
#include <QWheelEvent>
#include <algorithm>

using namespace DesignTokens;

static constexpr int narrowestCell = 120;
static constexpr int widestCell = 180;
static constexpr int plusButtonSize = 28;
static constexpr int plusButtonMargin = 3;
/// So much of the active tab's neighbours stays in sight, to show that there are more.
static constexpr int neighbourPeek = 40;

namespace {

/// Says that more tabs follow: there the strip fades, and an arrow points on.
class MoreMark final : public QWidget {
public:
    MoreMark(Qt::ArrowType side, QWidget *parent) : QWidget(parent), m_side(side)
    {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        resize(32, Metric::tabBar - 1); // not over the bar's hairline
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        const bool isLeft = m_side == Qt::LeftArrow;
        QLinearGradient ground(isLeft ? width() : 0, 0, isLeft ? 0 : width(), 0);
        ground.setColorAt(0, Color::windowBackground.withAlpha(0));
        ground.setColorAt(0.6, Color::windowBackground);
        QPainter painter(this);
        painter.fillRect(rect(), ground);
        drawSymbol(painter, { isLeft ? 2 : width() - 14, 0, 12, height() }, isLeft ? "chevron.left" : "chevron.right",
                   Color::secondaryLabel, 12);
    }

private:
    Qt::ArrowType m_side;
};

}

static QList<TabModel> shownTabs(const TabsCoordinator &tabs)
{
    return tabs.activeTabSet() ? tabs.activeTabSet()->tabs : QList<TabModel>();
}

/// Tells apart two tables of one name, and the queries, which are all called alike.
static QString toolTipOf(const TabModel &tab)
{
    QString owner;
    if (tab.kind.type() == TabKind::Type::table)
        owner = tab.kind.tableRef().schema;
    else if (tab.kind.type() == TabKind::Type::collection)
        owner = tab.kind.collectionRef().database;
    if (!owner.isEmpty())
        return owner + '.' + tab.title;

    QString query;
    if (const auto *sql = std::get_if<SQLPayload>(&tab.payload))
        query = sql->sqlText;
    else if (const auto *mongo = std::get_if<MongoQueryPayload>(&tab.payload))
        query = mongo->text;
    query = firstCharacters(query.left(2000).trimmed(), 300);
    return query.isEmpty() ? tab.title : query;
}

TabBarView::TabBarView(TabsCoordinator &tabs, QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::BottomEdge, parent),
      m_tabs(tabs),
      m_viewport(new QWidget(this)),
      m_strip(new QWidget(m_viewport)),
      m_moreAtLeft(new MoreMark(Qt::LeftArrow, m_viewport)),
      m_moreAtRight(new MoreMark(Qt::RightArrow, m_viewport)),
      m_plusButton(makeSymbolButton("plus", withShortcut("New Tab", Command::newSQLTab), plusButtonSize, Metric::icon))
{
    describeForReaders(m_strip, { .role = QAccessible::PageTabList });
    m_strip->setAccessibleName("Tabs");
    setFixedHeight(Metric::tabBar);
    m_plusButton->setParent(this);
    m_plusButton->setObjectName("newTab");
    m_plusButton->setFocusPolicy(Qt::NoFocus);
    connect(m_plusButton, &QToolButton::clicked, this, [this] { m_tabs.openQueryTab(); });
    notifications().observe(brindleTabsDidChange, this, [this] { refresh(); });
    refresh();
}

void TabBarView::refresh()
{
    const TabModel *active = m_tabs.activeTab();
    const auto previousActiveId = std::exchange(m_activeTabId, active ? std::optional(active->id) : std::nullopt);

    auto unused = std::exchange(m_cells, {});
    const QList<TabModel> tabs = shownTabs(m_tabs);
    for (qsizetype index = 0; index < tabs.size(); ++index) {
        const TabModel &tab = tabs.at(index);
        TabCellView *&cell = m_cells[tab.id];
        if (!cell)
            cell = unused.contains(tab.id) ? unused.take(tab.id) : makeCell(tab.id);
        cell->setState({ .kind = tab.kind,
                         .title = tab.title,
                         .isPreview = tab.isPreview,
                         .isActive = tab.id == m_activeTabId,
                         .precedesActive = index + 1 < tabs.size() && tabs.at(index + 1).id == m_activeTabId });
    }
    m_plusButton->setEnabled(m_tabs.activeTabSet());
    layOutCells();
    // Hidden last, so that the cell that has moved under the pointer learns of it.
    for (TabCellView *cell : std::as_const(unused)) {
        cell->hide();
        cell->deleteLater(); // its close button may be in the middle of a click
    }

    // Who closes tabs far from the active one is not thrown back to it.
    if (m_activeTabId != previousActiveId || unused.isEmpty())
        revealActiveTab();
}

TabCellView *TabBarView::makeCell(QUuid tabId)
{
    auto *cell = new TabCellView(m_strip);
    connect(cell, &TabCellView::selected, this, [this, tabId] { m_tabs.activateTab(tabId); });
    connect(cell, &TabCellView::closeRequested, this, [this, tabId] { m_tabs.closeTab(tabId); });
    connect(cell, &TabCellView::toolTipWanted, this, [this, cell, tabId] {
        if (const TabModel *tab = m_tabs.registry().tab(tabId))
            cell->setToolTip(plainToolTip(toolTipOf(*tab)));
    });
    return cell;
}

void TabBarView::layOutCells()
{
    const QList<TabModel> tabs = shownTabs(m_tabs);
    const int room = std::max(0, width() - plusButtonSize - 2 * plusButtonMargin);
    const int cellWidth = std::clamp(room / std::max(1, int(tabs.size())), narrowestCell, widestCell);
    int right = 0;
    for (const TabModel &tab : tabs) {
        TabCellView *cell = m_cells.value(tab.id);
        cell->setGeometry(right, 0, cellWidth, height());
        cell->show(); // only in its place, or it would take itself for hovered
        right += cellWidth;
    }
    m_strip->resize(right, height());
    m_viewport->resize(std::min(right, room), height());
    m_plusButton->move(m_viewport->width() + plusButtonMargin, (height() - plusButtonSize) / 2);
    scrollTo(-m_strip->x());
}

void TabBarView::revealActiveTab()
{
    if (!m_activeTabId)
        return;
    const QRect wanted = m_cells.value(*m_activeTabId)->geometry().adjusted(-neighbourPeek, 0, neighbourPeek, 0);
    scrollTo(std::min(wanted.left(), std::max(-m_strip->x(), wanted.right() + 1 - m_viewport->width())));
}

void TabBarView::scrollTo(int offset)
{
    const int hidden = m_strip->width() - m_viewport->width();
    const int left = std::clamp(offset, 0, hidden);
    m_strip->move(-left, 0);
    m_moreAtLeft->setVisible(left > 0);
    m_moreAtRight->setVisible(left < hidden);
    m_moreAtRight->move(m_viewport->width() - m_moreAtRight->width(), 0);
}

void TabBarView::resizeEvent(QResizeEvent *)
{
    layOutCells();
    revealActiveTab();
}

void TabBarView::wheelEvent(QWheelEvent *event)
{
    // A notch of a wheel is 120 units, which is just one cell.
    const QPoint delta = event->pixelDelta().isNull() ? event->angleDelta() : event->pixelDelta();
    scrollTo(-m_strip->x() - (std::abs(delta.x()) > std::abs(delta.y()) ? delta.x() : delta.y()));
}
