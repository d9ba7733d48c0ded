#include "inspectors/diagram/DiagramLayout.h"

#include "inspectors/diagram/DiagramColumns.h"

#include <cmath>

using DiagramColumns::boxGap;
using DiagramColumns::columnGap;

namespace {

constexpr double groupGap = 72;
/// The whole aims at the shape of a window.
constexpr double windowProportion = 1.6;
constexpr int orderingSweeps = 6;

/// Indexes of tables.
using Tables = QList<qsizetype>;

class Layout {
public:
    Layout(const QList<QSizeF> &boxSizes, const QList<DiagramLayout::Link> &links)
        : m_links(links),
          m_nodes(boxSizes.size())
    {
        for (const QSizeF &size : boxSizes)
            m_result.boxes << QRectF({}, size);
        m_result.routes.resize(links.size());
        for (qsizetype link = 0; link < links.size(); ++link) {
            const qsizetype source = links[link].source.box, target = links[link].target.box;
            m_nodes[source].links << link;
            if (source == target)
                continue;
            m_nodes[source].targets << target;
            m_nodes[source].neighbors << target;
            m_nodes[target].neighbors << source;
        }
    }

    DiagramLayout result()
    {
        const QList<Tables> groups = connectedGroups();
        for (const Tables &group : groups) {
            QList<Tables> columns = columnsOf(group);
            order(columns);
            columns = splitHighColumns(columns, std::sqrt(areaOf(group) / windowProportion));
            DiagramColumns::place(columns, m_links, m_result);
        }
        pack(groups);
        return m_result;
    }

private:
    struct Node {
        /// Those that begin here.
        QList<qsizetype> links;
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
            area += (m_result.boxes[table].width() + columnGap) * (m_result.boxes[table].height() + boxGap);
        return area;
    }

    double stackedHeight(const Tables &column) const
    {
        double height = -boxGap;
        for (const qsizetype table : column)
            height += boxGap + m_result.boxes[table].height();
        return height;
    }

    /// The tables are dealt out in turn, so that each keeps its height among its neighbours.
    QList<Tables> splitHighColumns(const QList<Tables> &columns, double wantedHeight) const
    {
        QList<Tables> result;
        for (const Tables &column : columns) {
            QList<Tables> parts(std::clamp<qsizetype>(qRound(stackedHeight(column) / wantedHeight), 1, column.size()));
            for (qsizetype index = 0; index < column.size(); ++index)
                parts[index % parts.size()] << column[index];
            result << parts;
        }
        return result;
    }

    QRectF boundsOf(const Tables &group) const
    {
        QRectF bounds;
        for (const qsizetype table : group) {
            bounds |= m_result.boxes[table];
            for (const qsizetype link : m_nodes[table].links) {
                for (const QLineF &stretch : m_result.routes[link])
                    bounds |= QRectF(stretch.p1(), stretch.p2());
            }
        }
        return bounds;
    }

    void move(const Tables &group, const QPointF &offset)
    {
        for (const qsizetype table : group) {
            m_result.boxes[table].translate(offset);
            for (const qsizetype link : m_nodes[table].links) {
                for (QLineF &stretch : m_result.routes[link])
                    stretch.translate(offset);
            }
        }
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
            move(group, corner - bounds.topLeft());
            bottom = std::max(bottom, corner.y() + bounds.height());
            corner.rx() += bounds.width() + groupGap;
            followsConnectedGroup = !isLone(group);
        }
    }

    const QList<DiagramLayout::Link> &m_links;
    std::vector<Node> m_nodes;
    DiagramLayout m_result;
};

}

DiagramLayout DiagramLayout::of(const QList<QSizeF> &boxSizes, const QList<Link> &links)
{
    return Layout(boxSizes, links).result();
}
