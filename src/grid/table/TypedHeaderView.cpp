/*
 * Paints a column's name, its type on a second line if types are set, and a triangle if it is
 * sorted. Names are asked of the model when needed; types and sort keys are kept here and replaced
 * whole. Whether types are set decides height, width, lines and tooltip alike, so a change to one
 * of these concerns the others.
 */
#include "grid/table/TypedHeaderView.h"

#include "ui/Labels.h"

#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

using namespace DesignTokens;

namespace {

constexpr int triangleRoom = 8;

QFont typeFont() { return Font::footnote(); }

void drawLine(QPainter &painter, const QRect &rect, const QString &text, const QFont &font, const QColor &color)
{
    // Set first, because the text is shortened by the metrics of the painter's current font.
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(rect, Qt::AlignVCenter | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(text, Qt::ElideRight, rect.width()));
}

void drawTriangle(QPainter &painter, QPointF centre, SortDirection direction, const QColor &color)
{
    // y grows downwards, so -2.5 puts the tip above the centre and the base 2.5 below it;
    // descending is the mirror image.
    const qreal tip = direction == SortDirection::ascending ? -2.5 : 2.5;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawPolygon(
        QPolygonF({ centre + QPointF(-3.5, -tip), centre + QPointF(3.5, -tip), centre + QPointF(0, tip) }));
}

}

TypedHeaderView::TypedHeaderView(QWidget *parent) : QHeaderView(Qt::Horizontal, parent)
{
    setSectionsMovable(true);
    setSectionsClickable(true);
    setHighlightSections(false);
    setMinimumSectionSize(60);
    setMaximumSectionSize(500);
    // Two quick clicks sort and then turn, like two slow ones.
    connect(this, &QHeaderView::sectionDoubleClicked, this, [this](int column) {
        if (column >= 0)
            emit sectionClicked(column);
    });
}

void TypedHeaderView::setTypes(const std::optional<QStringList> &types)
{
    m_types = types;
    // Types add or remove the second line and so change sizeHint; on this signal the table lays
    // the header out again.
    emit geometriesChanged();
    viewport()->update();
}

void TypedHeaderView::setSortKeys(const QList<SortKey> &keys)
{
    m_sortKeys = keys;
    viewport()->update();
}

void TypedHeaderView::restoreOrder()
{
    // Once a column is placed, later moves come from further right and leave it alone. From the
    // order 2, 0, 1, moving column 0 gives 0, 2, 1, and moving column 1 gives 0, 1, 2.
    for (int column = 0; column < count(); ++column)
        moveSection(visualIndex(column), column);
}

int TypedHeaderView::widthOfTitle(int column) const
{
    constexpr int mostForType = 150; // an enumeration of MySQL lists all its values
    const int name = QFontMetrics(Font::headerSemibold()).horizontalAdvance(nameOf(column));
    const int type = m_types ? QFontMetrics(typeFont()).horizontalAdvance(m_types->value(column)) : 0;
    // The wider line counts, a type with 150 at most: a name of 90 over a type of 400 needs 150
    // plus the margins. Room for the triangle is included even when unsorted, so that sorting does
    // not cut a fitted title.
    return std::max(name, std::min(type, mostForType)) + 2 * Metric::gap + triangleRoom + 1;
}

QSize TypedHeaderView::sizeHint() const
{
    return { 0, count() == 0 ? 0 : m_types ? Metric::typedTableHeader : Metric::tableHeader };
}

void TypedHeaderView::paintSection(QPainter *painter, const QRect &rect, int column) const
{
    painter->fillRect(rect, Color::controlBackground);
    // In a section 40 high this line starts 6 below the top and is 27 long, which leaves 7 below,
    // the last of them for the line along the bottom.
    painter->fillRect(rect.right(), rect.top() + 6, 1, rect.height() - 13, Color::separator);
    painter->fillRect(rect.left(), rect.bottom(), rect.width(), 1, Color::separator);

    const auto key = std::ranges::find(m_sortKeys, column, [](const SortKey &key) { return key.column.position; });
    const bool isSorted = key != m_sortKeys.end();
    const QRect text = rect.adjusted(Metric::gap, 0, -Metric::gap - (isSorted ? triangleRoom : 0), -1);
    const QRect name = m_types ? QRect(text.left(), text.top() + 3, text.width(), 16) : text;
    drawLine(*painter, name, nameOf(column), Font::headerSemibold(), Color::label);
    if (m_types)
        drawLine(*painter, name.translated(0, 14), m_types->value(column), typeFont(), Color::secondaryLabel);
    // The first key in the list has the stronger colour, which sets it apart when several columns
    // are sorted.
    if (isSorted) {
        drawTriangle(*painter, QPointF(rect.right() - 8.5, QRectF(text).center().y()), key->direction,
                     key == m_sortKeys.begin() ? Color::secondaryLabel : Color::quaternaryLabel);
    }
}

bool TypedHeaderView::viewportEvent(QEvent *event)
{
    if (event->type() != QEvent::ToolTip)
        return QHeaderView::viewportEvent(event);
    const auto *help = static_cast<QHelpEvent *>(event);
    if (const int column = logicalIndexAt(help->pos()); column >= 0) {
        const QString text = m_types ? nameOf(column) + ": " + m_types->value(column) : nameOf(column);
        QToolTip::showText(help->globalPos(), plainToolTip(text), this);
    }
    // Counts as handled even where there is no column, so the inherited tooltip does not come in.
    return true;
}

QString TypedHeaderView::nameOf(int column) const { return model()->headerData(column, Qt::Horizontal).toString(); }
