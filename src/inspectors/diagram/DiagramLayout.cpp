#include "inspectors/diagram/DiagramLayout.h"

#include <cmath>

namespace {

constexpr double boxGap = 28;
constexpr double columnGap = 90;
constexpr double groupGap = 72;
/// The whole aims at the shape of a window.
constexpr double windowProportion = 1.6;
constexpr int orderingSweeps = 6;

/// Indexes of tables.
using Tables = QList<qsizetype>;

class Layout {
public:
    Layout(const QList<QSizeF> &boxSizes, const QList<Diagram::Link> &links) : m_nodes(boxSizes.size())
    {
        for (qsizetype table = 0; table < boxSizes.size(); ++table)
            m_nodes[table].box.setSize(boxSizes[table]);
        for (const auto &[source, target] : links) {
            if (source.table == target.table)
                continue;
            m_nodes[source.table].targets << target.table;
            m_nodes[source.table].neighbors << target.table;
            m_nodes[target.table].neighbors << source.table;
        }
    }

    QList<QRectF> boxes()
    {
        QList<Tables> groups = connectedGroups();
        for (const Tables &group : groups) {
            QList<Tables> columns = columnsOf(group);
            order(columns);
            stack(splitHighColumns(columns, std::sqrt(areaOf(group) / windowProportion)));
        }
        pack(groups);

        QList<QRectF> boxes;
        for (const Node &node : m_nodes)
            boxes << node.box;
        return boxes;
    }

private:
    struct Node {
        QRectF box;
        Tables targets;
        Tables neighbors;
        /// The length of its longest chain of references.
        std::optional<qsizetype> depth;
        bool isOnChain = false;
        /// In its column, from 0 at the top to 1 at the bottom.
        double place = 0;
    };

    QList<Tables> connectedGroups() const
    {
        QList<Tables> groups;
        std::vector<bool> isGrouped(m_nodes.size());
        for (size_t first = 0; first < m_nodes.size(); ++first) {
            if (isGrouped[first])
                continue;
            isGrouped[first] = true;
            Tables group { qsizetype(first) };
            for (qsizetype next = 0; next < group.size(); ++next) {
                for (const qsizetype neighbor : m_nodes[group[next]].neighbors) {
                    if (!isGrouped[neighbor])
                        group << neighbor;
                    isGrouped[neighbor] = true;
                }
            }
            groups << group;
        }
        return groups;
    }

    /// A reference that closes a circle does not count.
    qsizetype depthOf(Node &node)
    {
        if (!node.depth) {
            node.isOnChain = true;
            qsizetype depth = 0;
            for (const qsizetype target : node.targets) {
                if (!m_nodes[target].isOnChain)
                    depth = std::max(depth, depthOf(m_nodes[target]) + 1);
            }
            node.isOnChain = false;
            node.depth = depth;
        }
        return *node.depth;
    }

    QList<Tables> columnsOf(const Tables &group)
    {
        QList<Tables> columns;
        for (const qsizetype table : group) {
            const qsizetype depth = depthOf(m_nodes[table]);
            columns.resize(std::max(columns.size(), depth + 1));
            columns[depth] << table;
        }
        return columns;
    }

    void notePlaces(const Tables &column)
    {
        for (qsizetype index = 0; index < column.size(); ++index)
            m_nodes[column[index]].place = (double(index) + 0.5) / double(column.size());
    }

    /// Moves each table towards its neighbours, so that fewer lines cross.
    void order(QList<Tables> &columns)
    {
        for (const Tables &column : columns)
            notePlaces(column);
        const auto meanPlaceOfNeighbors = [this](qsizetype table) {
            double sum = 0;
            for (const qsizetype neighbor : m_nodes[table].neighbors)
                sum += m_nodes[neighbor].place;
            return sum / double(m_nodes[table].neighbors.size());
        };
        for (int sweep = 0; sweep < orderingSweeps; ++sweep) {
            for (Tables &column : columns) {
                std::ranges::stable_sort(column, {}, meanPlaceOfNeighbors);
                notePlaces(column);
            }
            std::ranges::reverse(columns);
        }
        static_assert(orderingSweeps % 2 == 0, "The columns end in the order in which they began");
    }

    double areaOf(const Tables &tables) const
    {
        double area = 0;
        for (const qsizetype table : tables)
            area += (m_nodes[table].box.width() + columnGap) * (m_nodes[table].box.height() + boxGap);
        return area;
    }

    QSizeF stackedSize(const Tables &column) const
    {
        QSizeF size(0, -boxGap);
        for (const qsizetype table : column) {
            const QRectF &box = m_nodes[table].box;
            size = { std::max(size.width(), box.width()), size.height() + boxGap + box.height() };
        }
        return size;
    }

    /// The tables are dealt out in turn, so that each keeps its height among its neighbours.
    QList<Tables> splitHighColumns(const QList<Tables> &columns, double wantedHeight) const
    {
        QList<Tables> result;
        for (const Tables &column : columns) {
            QList<Tables> parts(
                std::clamp<qsizetype>(qRound(stackedSize(column).height() / wantedHeight), 1, column.size()));
            for (qsizetype index = 0; index < column.size(); ++index)
                parts[index % parts.size()] << column[index];
            result << parts;
        }
        return result;
    }

    void stack(const QList<Tables> &columns)
    {
        double left = 0;
        for (const Tables &column : columns) {
            const QSizeF size = stackedSize(column);
            double top = std::round(-size.height() / 2);
            for (const qsizetype table : column) {
                QRectF &box = m_nodes[table].box;
                box.moveTo(left + std::round((size.width() - box.width()) / 2), top);
                top = box.bottom() + boxGap;
            }
            left += size.width() + columnGap;
        }
    }

    QRectF boundsOf(const Tables &group) const
    {
        QRectF bounds;
        for (const qsizetype table : group)
            bounds |= m_nodes[table].box;
        return bounds;
    }

    void pack(QList<Tables> groups)
    {
        const auto isLone = [](const Tables &group) { return group.size() == 1; };
        std::ranges::stable_sort(
            groups, {}, [&](const Tables &group) { return std::pair(isLone(group), -boundsOf(group).height()); });
        double area = 0;
        double rowWidth = 0;
        for (const Tables &group : groups) {
            area += areaOf(group);
            rowWidth = std::max(rowWidth, boundsOf(group).width());
        }
        rowWidth = std::max(rowWidth, std::sqrt(area * windowProportion));

        QPointF corner;
        double bottom = 0;
        bool followsConnectedGroup = false;
        for (const Tables &group : groups) {
            const QRectF bounds = boundsOf(group);
            if (corner.x() + bounds.width() > rowWidth || (isLone(group) && followsConnectedGroup))
                corner = { 0, bottom + groupGap };
            for (const qsizetype table : group)
                m_nodes[table].box.translate(corner - bounds.topLeft());
            bottom = std::max(bottom, corner.y() + bounds.height());
            corner.rx() += bounds.width() + groupGap;
            followsConnectedGroup = !isLone(group);
        }
    }

    std::vector<Node> m_nodes;
};

}

QList<QRectF> layOutDiagram(const QList<QSizeF> &boxSizes, const QList<Diagram::Link> &links)
{
    return Layout(boxSizes, links).boxes();
}
