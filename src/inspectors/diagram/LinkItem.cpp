#include "inspectors/diagram/LinkItem.h"

#include "ui/look/DesignTokens.h"

#include <QPainter>

using namespace DesignTokens;

namespace {

constexpr double dotRadius = 3.5;
constexpr double loopReach = 40;
/// Room for the dot, and at the smallest zoom for the width of the line.
constexpr double boundsMargin = 10;

/// Leaves one stretch and meets the next without a bend; where they lie above one another, in a loop.
void join(QPainterPath &path, const QPointF &end)
{
    const QPointF start = path.currentPosition();
    const double turn = start.x() == end.x() ? start.x() + loopReach : (start.x() + end.x()) / 2;
    const double opening = start == end ? loopReach / 2 : 0;
    path.cubicTo({ turn, start.y() - opening }, { turn, end.y() + opening }, end);
}

QPainterPath pathAlong(DiagramLayout::Route route)
{
    route.last().setLength(route.last().length() - dotRadius);
    QPainterPath path(route.first().p1());
    path.lineTo(route.first().p2());
    for (const QLineF &stretch : route.sliced(1)) {
        join(path, stretch.p1());
        path.lineTo(stretch.p2());
    }
    return path;
}

}

LinkItem::LinkItem(const DiagramLayout::Route &route)
    : m_path(pathAlong(route)),
      m_bounds(m_path.boundingRect().adjusted(-boundsMargin, -boundsMargin, boundsMargin, boundsMargin))
{
    setZValue(-1);
}

void LinkItem::setBroughtOut(bool isBroughtOut)
{
    m_isBroughtOut = isBroughtOut;
    update();
}

void LinkItem::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    // A line is as wide at every zoom, so from afar it must be paler not to drown the boxes.
    const bool isFar = painter->worldTransform().m11() < 0.3;
    const QColor color = m_isBroughtOut ? Color::accent : (isFar ? Color::panelBorder : Color::quaternaryLabel);
    // Qt draws a line of one pixel many times faster than any other.
    QPen pen(color, m_isBroughtOut ? 2 : 1);
    pen.setCosmetic(true);
    painter->strokePath(m_path, pen);
    painter->setPen(Qt::NoPen);
    painter->setBrush(color);
    painter->drawEllipse(m_path.currentPosition(), dotRadius, dotRadius);
}
