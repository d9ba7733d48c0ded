#pragma once

#include <QPolygonF>

/// Which part of a map is in view. The map's y grows upwards, the view's downwards.
struct MapViewport {
    /// In pixels.
    QSizeF size;
    /// On the map.
    QPointF center;
    /// Pixels for one unit of the map's y.
    double scale = 1;
    /// How much shorter a unit of x is drawn.
    double widthFactor = 1;

    /// All of the bounds with a margin; a lone position with 10 units around it.
    static MapViewport fitting(const QRectF &bounds, bool isGeographic, QSizeF size);

    QPointF toView(const QPointF &position) const
    {
        return { size.width() / 2 + (position.x() - center.x()) * scale * widthFactor,
                 size.height() / 2 - (position.y() - center.y()) * scale };
    }
    QPointF toMap(const QPointF &pixel) const;
    QRectF toView(const QRectF &area) const;
    QRectF visibleArea() const;

    /// A line or ring as the view needs it: without steps of less than half a pixel, and cut off a little outside.
    QPolygonF trace(const QPolygonF &positions) const;

    /// Moves the map so that this position lies at that pixel.
    void pin(const QPointF &position, const QPointF &pixel) { center += position - toMap(pixel); }
    /// No further in than the digits of the coordinates go.
    void setScale(double wanted);
};
