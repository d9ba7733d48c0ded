#pragma once

#include "inspectors/diagram/Diagram.h"
#include "inspectors/diagram/ShapedText.h"
#include "ui/DesignTokens.h"

#include <QGraphicsItem>

/// One table of a diagram: its name over its columns.
class TableBoxItem final : public QGraphicsItem {
public:
    explicit TableBoxItem(const Diagram::Table &table);

    QSizeF size() const { return m_size; }
    /// In the scene: a row, or without one the title.
    QRectF rowRect(std::optional<qsizetype> row) const;
    void setChosen(bool isChosen);

    QRectF boundingRect() const override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *) override;

private:
    struct Row {
        ShapedText name;
        ShapedText type;
        QString symbolName;
        DesignTokens::DynamicColor symbolColor;
    };

    void paintFrame(QPainter &painter, double zoom) const;
    void paintRows(QPainter &painter, double zoom) const;
    void sketchRows(QPainter &painter) const;

    ShapedText m_title;
    std::vector<Row> m_rows;
    std::optional<ShapedText> m_moreNote;
    QSizeF m_size;
    bool m_isChosen = false;
};
