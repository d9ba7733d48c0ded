#include "inspectors/diagram/LinkItem.h"

#include "ui/DesignTokens.h"

#include <QPainter>

using namespace DesignTokens;

namespace {

constexpr double dotRadius = 3.5;
constexpr double loopReach = 48;
/// Room for the dot, and at the smallest zoom for the width of the line.
constexpr double boundsMargin = 10;

QPainterPath curveBetween(const QRectF &source, const QRectF &target)
{
    const bool leavesToTheLeft = target.right() < source.left();
    const bool arrivesFromTheLeft = source.right() < target.left();
    const QPointF start(leavesToTheLeft ? source.left() : source.right(), source.center().y());
    const QPointF end(arrivesFromTheLeft ? target.left() - dotRadius : target.right() + dotRadius, target.center().y());
    // Rows above one another are joined by a loop at their right.
    const double turn
        = leavesToTheLeft || arrivesFromTheLeft ? (start.x() + end.x()) / 2 : std::max(start.x(), end.x()) + loopReach;
    const double opening = source == target ? source.height() : 0;

    QPainterPath curve(start);
    curve.cubicTo({ turn, start.y() - opening }, { turn, end.y() + opening }, end);
    return curve;
}

}

LinkItem::LinkItem(const QRectF &sourceRow, const QRectF &targetRow)
    : m_path(curveBetween(sourceRow, targetRow)),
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
    const QColor color = m_isBroughtOut ? Color::accent : (isFar ? Color::controlBorder : Color::quaternaryLabel);
    // Qt draws a line of one pixel many times faster than any other.
    QPen pen(color, m_isBroughtOut ? 2 : 1);
    pen.setCosmetic(true);
    painter->strokePath(m_path, pen);
    painter->setPen(Qt::NoPen);
    painter->setBrush(color);
    painter->drawEllipse(m_path.currentPosition(), dotRadius, dotRadius);
}
