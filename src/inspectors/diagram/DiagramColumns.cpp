#include "inspectors/diagram/DiagramColumns.h"

#include <QHash>
#include <cmath>

using namespace DiagramColumns;

namespace {

constexpr double laneSpacing = 8;
/// A line stays level so far beyond its column.
constexpr double overhang = 8;

using Anchor = DiagramLayout::Anchor;

/// Where lines cross a column. Those to one target share a lane, which cannot suggest a wrong relation.
struct Lane {
    Anchor target;
    double y = 0;
};

struct Column {
    QList<qsizetype> boxes;
    double left = 0;
    double right = 0;
    /// One above each box, and one below the last.
    QList<QList<Lane>> gaps;
};

/// For each column that a line crosses, the gap that it takes.
using Crossings = QList<std::pair<qsizetype, qsizetype>>;

class Placement {
public:
    Placement(const QList<QList<qsizetype>> &columns, QList<QRectF> &boxes) : m_boxes(boxes)
    {
        double left = 0;
        for (const QList<qsizetype> &members : columns) {
            double width = 0;
            for (const qsizetype box : members) {
                width = std::max(width, m_boxes[box].width());
                m_columnOfBox.insert(box, m_columns.size());
            }
            m_columns.append({ members, left, left + width, QList<QList<Lane>>(members.size() + 1) });
            left += width + columnGap;
        }
        stack();
    }

    bool holds(const DiagramLayout::Link &link) const { return m_columnOfBox.contains(link.source.box); }

    /// In each column on the way, takes the gap that is nearest to the straight line.
    Crossings reserveLanes(const DiagramLayout::Link &link)
    {
        const qsizetype first = m_columnOfBox[link.source.box], last = m_columnOfBox[link.target.box];
        const int step = last < first ? -1 : 1;
        Crossings crossings;
        double y = yOf(link.source);
        for (qsizetype index = first + step; first != last && index != last; index += step) {
            Column &column = m_columns[index];
            const double wanted = y + (yOf(link.target) - y) / double(std::abs(last - index) + 1);
            const auto [gap, reached] = nearestGap(column, wanted);
            if (!std::ranges::count(column.gaps[gap], link.target, &Lane::target))
                column.gaps[gap].append({ link.target, y + yOf(link.target) });
            crossings.append({ index, gap });
            y = reached;
        }
        return crossings;
    }

    /// Each column is centred on the height 0. Lanes keep the order of their `y`.
    void stack()
    {
        for (Column &column : m_columns) {
            double y = 0;
            for (const QList<Lane> &lanes : column.gaps)
                y -= heightOf(lanes) / 2;
            for (const qsizetype box : column.boxes)
                y -= m_boxes[box].height() / 2;
            y = std::round(y);
            for (qsizetype index = 0; index < column.gaps.size(); ++index) {
                QList<Lane> &lanes = column.gaps[index];
                std::ranges::stable_sort(lanes, {}, &Lane::y);
                for (qsizetype lane = 0; lane < lanes.size(); ++lane)
                    lanes[lane].y = y + (boxGap + laneSpacing) / 2 + double(lane) * laneSpacing;
                y += heightOf(lanes);
                if (index < column.boxes.size()) {
                    QRectF &box = m_boxes[column.boxes[index]];
                    box.moveTo(std::round((column.left + column.right - box.width()) / 2), y);
                    y = box.bottom();
                }
            }
        }
    }

    /// Boxes of one column are joined at their right.
    DiagramLayout::Route route(const DiagramLayout::Link &link, const Crossings &crossings) const
    {
        const qsizetype first = m_columnOfBox[link.source.box], last = m_columnOfBox[link.target.box];
        DiagramLayout::Route route { wayOut(link.source, last < first) };
        for (const auto &[index, gap] : crossings) {
            const Column &column = m_columns[index];
            const double y = std::ranges::find(column.gaps[gap], link.target, &Lane::target)->y;
            const QLineF rightwards(column.left - overhang, y, column.right + overhang, y);
            route << (last < first ? reversed(rightwards) : rightwards);
        }
        return route << reversed(wayOut(link.target, first < last));
    }

private:
    static QLineF reversed(const QLineF &line) { return { line.p2(), line.p1() }; }
    static double heightOf(const QList<Lane> &gap) { return boxGap + double(gap.size()) * laneSpacing; }

    double yOf(const Anchor &anchor) const { return m_boxes[anchor.box].top() + anchor.depth; }

    /// Its index and its height.
    std::pair<qsizetype, double> nearestGap(const Column &column, double y) const
    {
        for (qsizetype index = 0; index < column.boxes.size(); ++index) {
            if (const QRectF &box = m_boxes[column.boxes[index]]; y < box.center().y())
                return { index, box.top() - boxGap / 2 };
        }
        return { column.boxes.size(), m_boxes[column.boxes.last()].bottom() + boxGap / 2 };
    }

    QLineF wayOut(const Anchor &anchor, bool isLeftwards) const
    {
        const QRectF &box = m_boxes[anchor.box];
        const Column &column = m_columns[m_columnOfBox[anchor.box]];
        const double y = yOf(anchor);
        return isLeftwards ? QLineF(box.left(), y, column.left - overhang, y)
                           : QLineF(box.right(), y, column.right + overhang, y);
    }

    QList<QRectF> &m_boxes;
    QList<Column> m_columns;
    QHash<qsizetype, qsizetype> m_columnOfBox;
};

}

void DiagramColumns::place(const QList<QList<qsizetype>> &columns, const QList<DiagramLayout::Link> &links,
                           DiagramLayout &layout)
{
    Placement placement(columns, layout.boxes);
    QList<std::pair<qsizetype, Crossings>> crossingsOfLinks;
    for (qsizetype index = 0; index < links.size(); ++index) {
        if (placement.holds(links[index]))
            crossingsOfLinks.append({ index, placement.reserveLanes(links[index]) });
    }
    placement.stack();
    for (const auto &[index, crossings] : crossingsOfLinks)
        layout.routes[index] = placement.route(links[index], crossings);
}
