#include "notebooks/cells/CellColumn.h"

#include "notebooks/NotebookKeys.h"
#include "notebooks/cells/NotebookCellView.h"
#include "ui/look/BNThemedView.h"
#include "ui/Labels.h"
#include "ui/PageWheel.h"

#include <QCoreApplication>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QScrollBar>

using namespace DesignTokens;

namespace {

constexpr int glow = NotebookCellView::glowExtent;
constexpr int widestColumn = 1100;
constexpr int sideMargin = 48;
constexpr int topMargin = 32 - glow;
constexpr int bottomMargin = 48;
/// The button that inserts lies in its middle.
constexpr int gapBetweenCells = 68 - 2 * glow;

}

CellColumn::CellColumn(ViewMaker makeView) : m_makeView(std::move(makeView))
{
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setWidget(new BNThemedView(Color::background));
    widget()->setAttribute(Qt::WA_OpaquePaintEvent); // scrolling then moves what is painted already
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &CellColumn::arrange);
    keepWheelOnPage(this);

    auto *addButton = new QPushButton("+  Add cell", widget());
    addButton->setFlat(true);
    addButton->setFont(Font::smallMedium());
    addButton->setToolTip(QString("Add SQL or Markdown cell (%1 / %2)")
                              .arg(shortcutText(NotebookKey::insertSQL), shortcutText(NotebookKey::insertMarkdown)));
    addButton->resize(addButton->sizeHint());
    connect(addButton, &QPushButton::clicked, this, [this] { emit insertRequested({}, m_addButton); });
    m_addButton = addButton;
}

void CellColumn::setCells(const QList<NotebookCell> &cells)
{
    QHash<QString, Slot> former;
    for (const Slot &slot : std::exchange(m_slots, {}))
        former.insert(slot.cellId, slot);
    for (const NotebookCell &cell : cells) {
        m_slots.append(former.contains(cell.id) ? former.take(cell.id)
                                                : Slot { cell.id, NotebookCellView::estimatedHeight(cell) });
        if (NotebookCellView *view = m_slots.last().view)
            view->setDisplayNumber(m_slots.size());
    }
    for (const Slot &gone : std::as_const(former)) {
        for (QWidget *part : QWidgetList { gone.view, gone.insertButton }) {
            if (part) {
                part->hide();
                part->deleteLater(); // its own button may have asked for this
            }
        }
    }
    place();
    arrange();
}

NotebookCellView *CellColumn::viewOf(const QString &cellId) const { return m_slots.value(indexOf(cellId)).view; }

QList<NotebookCellView *> CellColumn::views() const
{
    QList<NotebookCellView *> views;
    for (const Slot &slot : m_slots) {
        if (slot.view)
            views.append(slot.view);
    }
    return views;
}

NotebookCellView &CellColumn::reveal(const QString &cellId)
{
    const qsizetype index = indexOf(cellId);
    measure(index);
    place();
    NotebookCellView *view = m_slots[index].view;
    revealPlace(view, { 0, 0, 1, std::min(view->height(), viewport()->height() - 2 * topMargin - 2) });
    return *view;
}

void CellColumn::revealPlace(const QWidget *inside, const QRect &place)
{
    arrange();
    ensureVisible(0, inside->mapTo(widget(), place.center()).y(), 0, place.height() / 2 + topMargin);
}

bool CellColumn::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == widget() && event->type() == QEvent::LayoutRequest)
        arrange();
    return QScrollArea::eventFilter(watched, event);
}

void CellColumn::resizeEvent(QResizeEvent *event)
{
    QScrollArea::resizeEvent(event);
    arrange();
}

void CellColumn::showEvent(QShowEvent *) { arrange(); }

qsizetype CellColumn::indexOf(const QString &cellId) const
{
    return std::ranges::find(m_slots, cellId, &Slot::cellId) - m_slots.begin();
}

int CellColumn::cellWidth() const { return std::min(widestColumn, viewport()->width() - 2 * sideMargin) + 2 * glow; }

int CellColumn::measure(qsizetype index)
{
    Slot &slot = m_slots[index];
    if (!slot.view) {
        slot.view = m_makeView(slot.cellId);
        slot.view->setDisplayNumber(index + 1);
        slot.view->setParent(widget());
        slot.view->resize(cellWidth(), slot.height);
        slot.view->show();

        slot.insertButton = makeSymbolButton("plus", "Insert SQL or Markdown cell", 22, 12);
        slot.insertButton->setAccessibleName("Insert cell");
        slot.insertButton->setParent(widget());
        slot.insertButton->show();
        connect(slot.insertButton, &QAbstractButton::clicked, this,
                [this, cellId = slot.cellId, button = slot.insertButton] { emit insertRequested(cellId, button); });
    }
    slot.view->fitToWidth(cellWidth());
    slot.height = slot.view->height();
    return slot.height + gapBetweenCells;
}

/// `anchorTop` counts from the top of what is in sight.
void CellColumn::measureAround(qsizetype anchor, int anchorTop)
{
    int bottom = anchorTop;
    for (qsizetype index = anchor; index < m_slots.size() && bottom < viewport()->height(); ++index)
        bottom += measure(index);
    int top = anchorTop;
    for (qsizetype index = anchor - 1; index >= 0 && top > 0; --index)
        top -= measure(index);
}

void CellColumn::place()
{
    const int width = viewport()->width();
    int y = topMargin;
    for (Slot &slot : m_slots) {
        slot.top = y;
        y += slot.height + gapBetweenCells;
        if (slot.view) {
            slot.view->move((width - cellWidth()) / 2, slot.top);
            slot.insertButton->move((width - slot.insertButton->width()) / 2,
                                    y - (gapBetweenCells + slot.insertButton->height()) / 2);
            slot.insertButton->setVisible(&slot != &m_slots.last()); // there the other one stands
        }
    }
    if (!m_slots.isEmpty())
        y -= (gapBetweenCells + m_addButton->height()) / 2;
    m_addButton->move((width - m_addButton->width()) / 2, y);
    widget()->resize(width, std::max(y + m_addButton->height() + bottomMargin, viewport()->height()));
}

void CellColumn::arrange()
{
    if (m_isArranging || !isVisible())
        return;
    const QScopedValueRollback arranging(m_isArranging, true);
    if (m_slots.isEmpty())
        return place();

    // What the user sees already stays where it is, however wrong the guesses around it turn out to be; above all the
    // cell in which they work, while results come and go in others.
    const int scrolled = verticalScrollBar()->value();
    const auto isInSight = [&](const Slot &slot) {
        return slot.top + slot.height + gapBetweenCells > scrolled && slot.top < scrolled + viewport()->height();
    };
    const QWidget *focused = window()->focusWidget();
    auto found = std::ranges::find_if(
        m_slots, [&](const Slot &slot) { return slot.view && slot.view->isAncestorOf(focused) && isInSight(slot); });
    if (found == m_slots.end() && scrolled > 0)
        found = std::ranges::find_if(m_slots, [&](const Slot &slot) { return slot.view && isInSight(slot); });
    if (found == m_slots.end())
        found = std::ranges::find_if(m_slots, isInSight);
    const qsizetype anchor = std::min(found - m_slots.begin(), m_slots.size() - 1);
    const int anchorTop = m_slots[anchor].top - scrolled;
    const int width = viewport()->width();

    measureAround(anchor, anchorTop);
    place();
    const int wanted = m_slots[anchor].top - anchorTop;
    verticalScrollBar()->setValue(wanted);
    // The column has ended sooner than that, or the scroll bar has come or gone.
    if (verticalScrollBar()->value() != wanted || viewport()->width() != width)
        QCoreApplication::postEvent(widget(), new QEvent(QEvent::LayoutRequest));
}
