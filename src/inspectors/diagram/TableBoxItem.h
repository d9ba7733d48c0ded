#pragma once

#include "inspectors/diagram/Diagram.h"
#include "inspectors/diagram/ShapedText.h"
#include "ui/look/DesignTokens.h"

#include <QGraphicsItem>

/// One table of a diagram: its name over its columns.
class TableBoxItem final : public QGraphicsItem {
public:
    explicit TableBoxItem(const Diagram::Table &table);

    QSizeF size() const { return m_size; }
    /// How far below the top a row has its middle, or without one the title.
    static double middleOf(std::optional<qsizetype> row);
    /// From afar the title is enlarged to stay readable, as far as the box has room for it.
    double titleScale(double zoom) const;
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

    void paintFrame(QPainter &painter, double zoom, double bandHeight) const;
    void paintRows(QPainter &painter, double zoom) const;
    void sketchRows(QPainter &painter, double bandHeight) const;

    ShapedText m_title;
    std::vector<Row> m_rows;
    std::optional<ShapedText> m_moreNote;
    QSizeF m_size;
    bool m_isChosen = false;
};
