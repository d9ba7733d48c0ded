#pragma once

#include "ui/look/DesignTokens.h"

#include <QList>

class QPainter;

/// What one cell of a schema list shows: texts, symbols and badges, side by side on one line.
class SchemaListCell {
public:
    SchemaListCell &addText(const QString &text, const QFont &font,
                            DesignTokens::DynamicColor color = DesignTokens::Color::label);
    /// `meaning` stands for the symbol in `text()`.
    SchemaListCell &addSymbol(const QString &name, DesignTokens::DynamicColor color, const QString &meaning = {});
    SchemaListCell &addBadge(const QString &text, DesignTokens::DynamicColor color);

    /// For tool tips and screen readers.
    QString text() const;
    int width() const;
    /// From the left; a text that does not fit is cut.
    void draw(QPainter &painter, QRect rect) const;

private:
    struct Piece {
        enum class Kind { text, symbol, badge };

        Kind kind;
        QString text;
        DesignTokens::DynamicColor color;
        QFont font = {};
        QString symbolName = {};

        int width() const;
    };

    QList<Piece> m_pieces;
};
