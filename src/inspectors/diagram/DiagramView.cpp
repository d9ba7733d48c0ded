#include "inspectors/diagram/DiagramView.h"

#include "inspectors/diagram/DiagramLayout.h"
#include "inspectors/diagram/LinkItem.h"
#include "inspectors/diagram/TableBoxItem.h"

#include <QSet>

DiagramView::DiagramView(QWidget *parent) : ZoomableCanvas(parent)
{
    // Long lines lie in most cells of an index, which then costs more than it saves.
    scene()->setItemIndexMethod(QGraphicsScene::NoIndex);
    connect(this, &ZoomableCanvas::clicked, this, [this](const QPointF &position) { bringOut(tableAt(position)); });
}

void DiagramView::setSchema(const SchemaInfo &schema)
{
    Diagram diagram = Diagram::of(schema);
    if (diagram == m_diagram)
        return;
    m_diagram = std::move(diagram);
    m_boxes.clear();
    m_lines.clear();
    scene()->clear();

    QList<QSizeF> sizes;
    for (const Diagram::Table &table : m_diagram.tables) {
        m_boxes << new TableBoxItem(table);
        sizes << m_boxes.last()->size();
    }
    QList<DiagramLayout::Link> links;
    for (const auto &[source, target] : m_diagram.links)
        links << DiagramLayout::Link { { source.table, TableBoxItem::middleOf(source.row) },
                                       { target.table, TableBoxItem::middleOf(target.row) } };
    const DiagramLayout layout = DiagramLayout::of(sizes, links);
    for (qsizetype index = 0; index < m_boxes.size(); ++index) {
        m_boxes[index]->setPos(layout.boxes[index].topLeft());
        scene()->addItem(m_boxes[index]);
    }
    for (const DiagramLayout::Route &route : layout.routes) {
        m_lines << new LinkItem(route);
        scene()->addItem(m_lines.last());
    }
    fit();
}

std::optional<qsizetype> DiagramView::tableAt(const QPointF &scenePosition) const
{
    const auto box = std::ranges::find_if(
        m_boxes, [&](const TableBoxItem *box) { return box->sceneBoundingRect().contains(scenePosition); });
    return box == m_boxes.end() ? std::nullopt : std::optional(box - m_boxes.begin());
}

void DiagramView::bringOut(std::optional<qsizetype> table)
{
    const auto opacity = [table](bool isConcerned) { return isConcerned || !table ? 1 : 0.25; };
    QSet<qsizetype> neighbors;
    for (qsizetype index = 0; index < m_lines.size(); ++index) {
        const auto &[source, target] = m_diagram.links[index];
        const bool isConcerned = source.table == table || target.table == table;
        if (isConcerned)
            neighbors << source.table << target.table;
        m_lines[index]->setBroughtOut(isConcerned);
        m_lines[index]->setOpacity(opacity(isConcerned));
    }
    for (qsizetype index = 0; index < m_boxes.size(); ++index) {
        m_boxes[index]->setChosen(index == table);
        m_boxes[index]->setOpacity(opacity(index == table || neighbors.contains(index)));
    }
}
