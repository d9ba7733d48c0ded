#pragma once

#include "inspectors/diagram/DiagramLayout.h"

#include <QGraphicsItem>

/// The line of a foreign key, from the side of one row to the side of another, where it ends in a dot.
class LinkItem final : public QGraphicsItem {
public:
    explicit LinkItem(const DiagramLayout::Route &route);

    const QPainterPath &path() const { return m_path; }
    void setBroughtOut(bool isBroughtOut);

    QRectF boundingRect() const override { return m_bounds; }
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *) override;

private:
    QPainterPath m_path;
    QRectF m_bounds;
    bool m_isBroughtOut = false;
};
