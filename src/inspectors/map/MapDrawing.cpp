#include "inspectors/map/MapDrawing.h"

#include "inspectors/map/WorldCountries.h"
#include "ui/look/DesignTokens.h"

#include <QPainter>
#include <QPainterPath>
#include <QSet>
#include <cmath>

using namespace DesignTokens;

namespace {

// Quiet enough for the geometry to stand out on both.
constexpr DynamicColor water { 0xDFEAF0, 0x171E26 };
constexpr DynamicColor land { 0xFAF9F6, 0x2C2C31 };

/// For lines about 100 pixels apart: one, two or five times a power of ten, or a part of a right angle.
double gridStep(double pixelsPerUnit, bool isGeographic)
{
    const double least = 64 / pixelsPerUnit;
    if (isGeographic && least > 10)
        return least > 45 ? 90 : 15 * std::ceil(least / 15);
    const double power = std::pow(10, std::floor(std::log10(least)));
    for (const double factor : { 1, 2, 5 }) {
        if (factor * power >= least)
            return factor * power;
    }
    return 10 * power;
}

QList<double> multiplesBetween(double step, double from, double to)
{
    QList<double> multiples;
    const double first = std::ceil(from / step);
    const int count = int(std::clamp(std::floor(to / step) - first + 1, 0.0, 100.0));
    for (int index = 0; index < count; ++index)
        multiples << (first + index) * step;
    return multiples;
}

/// `hemispheres` names the negative and the positive side of the globe; empty on a plain grid.
QString gridLabel(double value, QStringView hemispheres)
{
    constexpr int digits = 12;
    if (hemispheres.isEmpty())
        return QString::number(value, 'g', digits);
    const QString degrees = QString::number(std::abs(value), 'g', digits) + "°";
    return value == 0 ? degrees : degrees + hemispheres[value > 0];
}

void drawGrid(QPainter &painter, const MapViewport &viewport, bool isGeographic)
{
    const QRectF area = isGeographic ? viewport.visibleArea() & wholeGlobe : viewport.visibleArea();
    if (area.isEmpty())
        return;
    const QRectF frame = viewport.toView(area);
    const QColor lineColor = Color::label.withAlpha(0.08);
    painter.setFont(Font::footnote());
    painter.setPen(Color::tertiaryLabel);

    double endOfLastLabel = 0;
    const double xStep = gridStep(viewport.scale * viewport.widthFactor, isGeographic);
    for (const double x : multiplesBetween(xStep, area.left(), area.right())) {
        const double left = std::round(viewport.toView(QPointF(x, 0)).x());
        painter.fillRect(QRectF(left, frame.top(), 1, frame.height()), lineColor);
        const QString label = gridLabel(x, isGeographic ? u"WE" : u"");
        const double end = left + Metric::gap + painter.fontMetrics().horizontalAdvance(label);
        if (left >= endOfLastLabel && end <= frame.right()) {
            painter.drawText(QPointF(left + 4, frame.bottom() - 5), label);
            endOfLastLabel = end;
        }
    }
    for (const double y : multiplesBetween(gridStep(viewport.scale, isGeographic), area.top(), area.bottom())) {
        const double top = std::round(viewport.toView(QPointF(0, y)).y());
        painter.fillRect(QRectF(frame.left(), top, frame.width(), 1), lineColor);
        constexpr double labelHeight = 16;
        if (top > labelHeight && top < frame.bottom() - labelHeight)
            painter.drawText(QPointF(frame.left() + 6, top - 4), gridLabel(y, isGeographic ? u"SN" : u""));
    }
}

QPainterPath outlineOf(const MapShapes::Rings &rings, const MapViewport &viewport)
{
    QPainterPath outline;
    for (const QPolygonF &ring : rings) {
        outline.addPolygon(viewport.trace(ring));
        outline.closeSubpath();
    }
    return outline;
}

void drawWorld(QPainter &painter, const MapViewport &viewport)
{
    const QRectF globe = viewport.toView(wholeGlobe) & QRectF({}, viewport.size);
    painter.save();
    painter.setClipRect(globe.toRect());
    painter.fillRect(globe, QColor(water));
    painter.setPen(QPen(QColor(Color::panelBorder), 0));
    painter.setBrush(QColor(land));
    const QRectF visibleArea = viewport.visibleArea();
    for (const MapShapes::Rings &rings : worldCountries()) {
        if (std::ranges::any_of(rings,
                                [&](const QPolygonF &ring) { return ring.boundingRect().intersects(visibleArea); }))
            painter.drawPath(outlineOf(rings, viewport));
    }
    painter.restore();
}

/// Each side by side with the next, as many as the bounds reach into.
void drawGlobes(QPainter &painter, const QRectF &bounds, const MapViewport &viewport)
{
    constexpr double rounding = 1e-6, turn = 360;
    const double first = std::floor((bounds.left() - wholeGlobe.left() + rounding) / turn);
    const double last = std::ceil((bounds.right() - wholeGlobe.right() - rounding) / turn);
    for (double globe = first; globe <= last; ++globe) {
        MapViewport turned = viewport;
        turned.center.rx() -= globe * turn;
        drawWorld(painter, turned);
        drawGrid(painter, turned, true);
    }
}

/// A line of more than one pixel takes seconds when it has very many corners, and would hide them.
QPen shapePen(qsizetype cornerCount)
{
    return { QColor(Color::accent), cornerCount > 2000 ? 0.0 : 2.0, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin };
}

void drawPoints(QPainter &painter, const QPolygonF &points, const MapViewport &viewport)
{
    const bool isCrowd = points.size() > 500;
    const double radius = isCrowd ? 1.5 : 5;
    painter.setPen(isCrowd ? QPen(Qt::NoPen) : QPen(QColor(Color::controlBackground), 1.5));
    painter.setBrush(QColor(Color::accent));
    const QRectF reach = QRectF({}, viewport.size).adjusted(-radius, -radius, radius, radius);
    QSet<QPoint> takenSpots;
    for (const QPointF &point : points) {
        const QPointF pixel = viewport.toView(point);
        if (!reach.contains(pixel) || takenSpots.contains((pixel / 2).toPoint()))
            continue;
        takenSpots << (pixel / 2).toPoint();
        painter.drawEllipse(pixel, radius, radius);
    }
}

}

void drawMap(QPainter &painter, const MapShapes &shapes, const MapViewport &viewport)
{
    painter.fillRect(QRectF({}, viewport.size), QColor(Color::windowBackground));
    painter.setRenderHint(QPainter::Antialiasing);
    if (shapes.isGeographic)
        drawGlobes(painter, shapes.bounds().value_or(wholeGlobe), viewport);
    else
        drawGrid(painter, viewport, false);

    painter.setBrush(QColor(Color::accent.withAlpha(0.25)));
    for (const MapShapes::Rings &rings : shapes.polygons) {
        const QPainterPath outline = outlineOf(rings, viewport);
        painter.setPen(shapePen(outline.elementCount()));
        painter.drawPath(outline);
    }
    for (const QPolygonF &line : shapes.lines) {
        const QPolygonF traced = viewport.trace(line);
        painter.setPen(shapePen(traced.size()));
        painter.drawPolyline(traced);
    }
    drawPoints(painter, shapes.points, viewport);
}
