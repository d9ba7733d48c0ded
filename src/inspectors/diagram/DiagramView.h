#pragma once

#include "inspectors/diagram/Diagram.h"
#include "inspectors/diagram/ZoomableCanvas.h"

class LinkItem;
class TableBoxItem;

/// Draws the tables of a schema and their foreign keys. A click on a table brings out its lines and neighbours.
class DiagramView final : public ZoomableCanvas {
    Q_OBJECT
public:
    explicit DiagramView(QWidget *parent = nullptr);

    /// Lays out and fits anew only when something that is shown has changed.
    void setSchema(const SchemaInfo &schema);
    bool isEmpty() const { return m_diagram.tables.isEmpty(); }

private:
    std::optional<qsizetype> tableAt(const QPointF &scenePosition) const;
    void bringOut(std::optional<qsizetype> table);

    Diagram m_diagram;
    // In the order of the diagram's tables and links.
    QList<TableBoxItem *> m_boxes;
    QList<LinkItem *> m_lines;
};
