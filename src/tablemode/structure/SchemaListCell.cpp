#include "tablemode/structure/SchemaListCell.h"

#include "ui/look/Symbols.h"
#include "ui/controls/Badge.h"

#include <QPainter>
#include <QtMath>

using namespace DesignTokens;

static constexpr int symbolSize = 12;

SchemaListCell &SchemaListCell::addText(const QString &text, const QFont &font, DynamicColor color)
{
    m_pieces.append({ Piece::Kind::text, QString(text).replace('\n', ' '), color, font });
    return *this;
}

SchemaListCell &SchemaListCell::addSymbol(const QString &name, DynamicColor color, const QString &meaning)
{
    m_pieces.append({ .kind = Piece::Kind::symbol, .text = meaning, .color = color, .symbolName = name });
    return *this;
}

SchemaListCell &SchemaListCell::addBadge(const QString &text, DynamicColor color)
{
    m_pieces.append({ Piece::Kind::badge, text, color });
    return *this;
}

QString SchemaListCell::text() const
{
    QString text;
    for (const Piece &piece : m_pieces)
        text += piece.text;
    return text;
}

int SchemaListCell::width() const
{
    int width = 0;
    for (const Piece &piece : m_pieces)
        width += piece.width();
    return width;
}

int SchemaListCell::Piece::width() const
{
    switch (kind) {
    case Kind::text: return qCeil(QFontMetricsF(font).horizontalAdvance(text));
    case Kind::symbol: return symbolSize + 4;
    case Kind::badge: return Badge::sizeFor(text).width();
    }
    Q_UNREACHABLE();
}

void SchemaListCell::draw(QPainter &painter, QRect rect) const
{
    for (const Piece &piece : m_pieces) {
        switch (piece.kind) {
        case Piece::Kind::text:
            painter.setFont(piece.font);
            painter.setPen(piece.color);
            painter.drawText(rect, Qt::AlignVCenter | Qt::TextSingleLine,
                             painter.fontMetrics().elidedText(piece.text, Qt::ElideRight, rect.width()));
            break;
        case Piece::Kind::symbol:
            drawSymbol(painter, { rect.topLeft(), QSize(symbolSize, rect.height()) }, piece.symbolName, piece.color,
                       symbolSize);
            break;
        case Piece::Kind::badge: {
            const QSize size = Badge::sizeFor(piece.text);
            const QPoint corner(rect.left(), rect.top() + (rect.height() - size.height()) / 2);
            Badge::draw(painter, { corner, size }, piece.text, piece.color);
            break;
        }
        }
        rect.setLeft(rect.left() + piece.width());
        if (rect.isEmpty())
            return;
    }
}
