#include "inspectors/diagram/TableBoxItem.h"

#include "ui/Labels.h"
#include "ui/look/Symbols.h"

#include <QPainter>
#include <cmath>

using namespace DesignTokens;

namespace {

constexpr double titleHeight = 32;
constexpr double rowHeight = 20;
constexpr double rowPadding = 4;
constexpr double padding = 10;
constexpr double symbolSize = 12;
constexpr double nameIndent = padding + symbolSize + 6;
constexpr double typeGap = 16;
constexpr double smallestWidth = 160;
constexpr double widestTitle = 360;
constexpr double widestName = 220;
constexpr double widestType = 180;
/// Below it the rows cannot be read, and so many boxes are in view that their letters would slow every frame.
constexpr double smallestReadableZoom = 0.4;
/// From afar, the title looks as it would at this zoom.
constexpr double smallestTitleZoom = 0.85;

double middleOfRow(size_t row) { return titleHeight + rowPadding + (double(row) + 0.5) * rowHeight; }

/// In the pixels of the view, so that it is sharp at every zoom.
void drawZoomedSymbol(QPainter &painter, const QPointF &center, const QString &name, const QColor &color, double zoom)
{
    const QTransform transform = painter.worldTransform();
    const int size = qRound(symbolSize * zoom);
    const QPoint corner = (transform.map(center) - QPointF(size, size) / 2).toPoint();
    painter.setWorldTransform({});
    drawSymbol(painter, { corner, QSize(size, size) }, name, color, size);
    painter.setWorldTransform(transform);
}

}

TableBoxItem::TableBoxItem(const Diagram::Table &table) : m_title(table.title, Font::headerSemibold(), widestTitle)
{
    double width = std::max(smallestWidth, m_title.size.width() + 2 * padding);
    for (const Diagram::Row &row : table.rows) {
        const Row &added = m_rows.emplace_back(Row { { row.name, Font::monoSmall(), widestName },
                                                     { row.type, Font::monoCaption(), widestType },
                                                     row.isPrimaryKey ? "key.fill" : (row.isForeignKey ? "link" : ""),
                                                     row.isForeignKey ? Color::systemBlue : Color::systemOrange });
        width = std::max(width, nameIndent + added.name.size.width() + typeGap + added.type.size.width() + padding);
    }
    if (table.omittedColumns > 0)
        m_moreNote.emplace(QString("+ %1 more").arg(table.omittedColumns), Font::caption(), widestName);
    const size_t lineCount = m_rows.size() + m_moreNote.has_value();
    m_size = { std::ceil(width), titleHeight + 2 * rowPadding + double(lineCount) * rowHeight };
    setToolTip(plainToolTip(table.title));
}

double TableBoxItem::middleOf(std::optional<qsizetype> row) { return row ? middleOfRow(*row) : titleHeight / 2; }

double TableBoxItem::titleScale(double zoom) const
{
    const double room = std::min((m_size.width() - 2 * padding) / m_title.size.width(),
                                 (m_size.height() - 2 * rowPadding) / m_title.size.height());
    // In a few steps, because Qt keeps the drawn letters of ten sizes only.
    constexpr double steps = 12;
    const double titleZoom = std::floor(std::min(smallestTitleZoom, room * zoom) * steps) / steps;
    return std::max(1.0, titleZoom / zoom);
}

void TableBoxItem::setChosen(bool isChosen)
{
    m_isChosen = isChosen;
    update();
}

QRectF TableBoxItem::boundingRect() const { return { {}, m_size }; }

void TableBoxItem::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    const double zoom = painter->worldTransform().m11();
    const double scale = titleScale(zoom);
    const double bandHeight = std::max(titleHeight, m_title.size.height() * scale);
    paintFrame(*painter, zoom, bandHeight);
    const QTransform transform = painter->worldTransform();
    painter->scale(scale, scale);
    m_title.draw(*painter, QPointF(padding, bandHeight / 2) / scale, Color::label);
    painter->setWorldTransform(transform);
    if (zoom >= smallestReadableZoom)
        paintRows(*painter, zoom);
    else
        sketchRows(*painter, bandHeight);
}

void TableBoxItem::paintFrame(QPainter &painter, double zoom, double bandHeight) const
{
    // On whole pixels, for a border that is sharp at every zoom.
    const QTransform transform = painter.worldTransform();
    const QRect frame = transform.mapRect(boundingRect()).toRect();
    const int titleBottom = frame.top() + qRound(bandHeight * zoom);
    const double radius = Metric::controlRadius * zoom;
    const QRectF outline = QRectF(frame).adjusted(0.5, 0.5, -0.5, -0.5);
    painter.setWorldTransform({});

    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(m_isChosen ? Color::selection : Color::inactiveSelection));
    painter.drawRoundedRect(QRectF(outline.topLeft(), QPointF(outline.right(), titleBottom + radius)), radius, radius);
    painter.setBrush(QColor(Color::surface));
    painter.drawRoundedRect(outline.adjusted(0, outline.height() - 2 * radius, 0, 0), radius, radius);
    painter.fillRect(QRect(QPoint(frame.left(), titleBottom), frame.bottomRight() - QPoint(0, int(radius))),
                     QColor(Color::surface));

    painter.setPen(QColor(m_isChosen ? Color::accent : Color::panelBorder));
    painter.setBrush(Qt::NoBrush);
    painter.drawRoundedRect(outline, radius, radius);
    painter.setWorldTransform(transform);
}

void TableBoxItem::paintRows(QPainter &painter, double zoom) const
{
    for (size_t index = 0; index < m_rows.size(); ++index) {
        const Row &row = m_rows[index];
        const double middle = middleOfRow(index);
        if (!row.symbolName.isEmpty())
            drawZoomedSymbol(painter, { padding + symbolSize / 2, middle }, row.symbolName, row.symbolColor, zoom);
        row.name.draw(painter, { nameIndent, middle }, Color::label);
        row.type.draw(painter, { m_size.width() - padding - row.type.size.width(), middle }, Color::tertiaryLabel);
    }
    if (m_moreNote)
        m_moreNote->draw(painter, { nameIndent, middleOfRow(m_rows.size()) }, Color::tertiaryLabel);
}

void TableBoxItem::sketchRows(QPainter &painter, double bandHeight) const
{
    constexpr double strokeHeight = 6;
    painter.setRenderHint(QPainter::Antialiasing, false);
    for (size_t index = 0; index < m_rows.size(); ++index) {
        if (middleOfRow(index) < bandHeight + strokeHeight)
            continue;
        painter.fillRect(
            QRectF(nameIndent, middleOfRow(index) - strokeHeight / 2, m_rows[index].name.size.width(), strokeHeight),
            QColor(Color::panelBorder));
    }
}
