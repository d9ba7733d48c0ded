#include "ui/controls/SourceList.h"

#include "ui/look/Look.h"

#include <QEvent>
#include <QPainter>

using namespace DesignTokens;

SourceList::SourceList(QWidget *parent) : QTreeView(parent)
{
    setFrameShape(QFrame::NoFrame);
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setRootIsDecorated(false);
    setIndentation(14);
    setIconSize({ Metric::icon, Metric::icon });
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    applyColors();
}

void SourceList::drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QRectF row(0, option.rect.top(), viewport()->width() - 8, option.rect.height());
    // The keyboard can come without selecting a row, and to a list that has nothing but titles.
    const QModelIndex focused = currentIndex().isValid() ? currentIndex() : model()->index(0, 0);
    if (selectionModel()->isSelected(index)) {
        Look::drawPanel(*painter, row, hasFocus() ? Color::accentTint : Color::pressed, Qt::transparent,
                        Metric::itemRadius);
    } else if (hasFocus() && index == focused && window()->testAttribute(Qt::WA_KeyboardFocusChange)) {
        Look::drawPanel(*painter, row, Qt::transparent, Color::accent, Metric::itemRadius);
    }
    QTreeView::drawRow(painter, option, index);
}

void SourceList::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    QTreeView::currentChanged(current, previous);
    viewport()->update(); // Qt leaves out the triangle, and with it a part of the line round the row
}

void SourceList::drawBranches(QPainter *painter, const QRect &rect, const QModelIndex &index) const
{
    if (index.parent().isValid()) // section titles have no triangle
        QTreeView::drawBranches(painter, rect, index);
}

void SourceList::changeEvent(QEvent *event)
{
    QTreeView::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        applyColors();
}

void SourceList::applyColors()
{
    QPalette colors;
    colors.setColor(QPalette::Base, Color::sidebarBackground);
    colors.setColor(QPalette::Window, Color::sidebarBackground);
    colors.setColor(QPalette::Highlight, Qt::transparent); // drawRow paints the selection
    setPalette(colors);
}
