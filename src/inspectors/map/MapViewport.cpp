#include "inspectors/map/MapViewport.h"

#include <QtMath>
#include <cmath>

namespace {

/// Keeps what lies where `depth` is not negative; what lay beyond runs along the border instead. A ring stays closed.
template <typename Depth> QPolygonF cutOff(const QPolygonF &chain, Depth depth)
{
    QPolygonF kept;
    for (qsizetype index = 0; index < chain.size(); ++index) {
        const QPointF &from = chain[std::max<qsizetype>(index - 1, 0)];
        const QPointF &to = chain[index];
        if ((depth(from) < 0) != (depth(to) < 0))
            kept << from + (to - from) * (depth(from) / (depth(from) - depth(to)));
        if (depth(to) >= 0)
            kept << to;
    }
    if (!kept.isEmpty() && chain.isClosed())
        kept << kept.first();
    return kept;
}

}

MapViewport MapViewport::fitting(const QRectF &bounds, bool isGeographic, QSizeF size)
{
    MapViewport viewport { size, bounds.center() };
    if (isGeographic)
        viewport.widthFactor = std::max(std::cos(qDegreesToRadians(bounds.center().y())), 0.1);
    constexpr double filledShare = 0.8;
    const QSizeF shown = bounds.isNull() ? QSizeF(20, 20) : bounds.size() / filledShare;
    viewport.setScale(1
                      / std::max(shown.width() * viewport.widthFactor / size.width(), shown.height() / size.height()));
    return viewport;
}

QPointF MapViewport::toMap(const QPointF &pixel) const
{
    return center + QPointF((pixel.x() - size.width() / 2) / widthFactor, size.height() / 2 - pixel.y()) * (1 / scale);
}

QRectF MapViewport::toView(const QRectF &area) const { return { toView(area.bottomLeft()), toView(area.topRight()) }; }

QRectF MapViewport::visibleArea() const { return { toMap({ 0, size.height() }), toMap({ size.width(), 0 }) }; }

QPolygonF MapViewport::trace(const QPolygonF &positions) const
{
    QPolygonF chain;
    for (const QPointF &position : positions) {
        const QPointF pixel = toView(position);
        if (chain.isEmpty() || (pixel - chain.last()).manhattanLength() >= 0.5 || &position == &positions.last())
            chain << pixel;
    }
    // Zoomed in on a house, a coast is billions of pixels long, which is more than a painter takes.
    constexpr double outside = 8;
    chain = cutOff(chain, [](const QPointF &pixel) { return pixel.x() + outside; });
    chain = cutOff(chain, [](const QPointF &pixel) { return pixel.y() + outside; });
    chain = cutOff(chain, [this](const QPointF &pixel) { return size.width() + outside - pixel.x(); });
    return cutOff(chain, [this](const QPointF &pixel) { return size.height() + outside - pixel.y(); });
}

void MapViewport::setScale(double wanted)
{
    constexpr double finestShare = 1e-11;
    scale = std::min(wanted, 1 / (finestShare * std::max(1.0, center.manhattanLength())));
}
