#pragma once

#include <QLineF>
#include <QList>
#include <QRectF>

/// Where the boxes of a diagram stand, none overlapping, and where its lines run, none behind a box.
struct DiagramLayout {
    struct Anchor {
        qsizetype box = 0;
        /// Below the top of the box.
        double depth = 0;

        bool operator==(const Anchor &) const = default;
    };

    struct Link {
        Anchor source;
        Anchor target;
    };

    /// The level stretches of a line, from its source to its target. No box stands where one is joined to the next.
    using Route = QList<QLineF>;

    // In the order of the sizes and links that were given.
    QList<QRectF> boxes;
    QList<Route> routes;

    /// Tables that keys connect stand together in columns, the referenced ones to the left; tables without any stand
    /// below.
    static DiagramLayout of(const QList<QSizeF> &boxSizes, const QList<Link> &links);
};
