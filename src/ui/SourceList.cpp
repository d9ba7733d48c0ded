#include "ui/SourceList.h"

#include "ui/Look.h"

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
    if (selectionModel()->isSelected(index)) {
        const QRectF row(0, option.rect.top(), viewport()->width() - 8, option.rect.height());
        Look::drawPanel(*painter, row, hasFocus() ? Color::accentTint : Color::pressed, Qt::transparent,
                        Metric::itemRadius);
    }
    QTreeView::drawRow(painter, option, index);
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
