#include "tabcontent/mongo/SchemaMapCardView.h"

#include "platform/text/CountText.h"
#include "ui/Labels.h"
#include "ui/look/Look.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QContextMenuEvent>
#include <QPainter>

using namespace DesignTokens;

namespace {

constexpr int cardWidth = 220;
constexpr QMargins padding { 10, 8, 10, 8 };
constexpr int lineHeight = 18;
constexpr qsizetype mostFields = 12;

/// Cut in the middle, so that a field with a long name still shows its type.
QStaticText shapedToFit(QString text, const QFont &font)
{
    const int room = cardWidth - padding.left() - padding.right();
    QStaticText shaped(QFontMetrics(font).elidedText(text.replace('\n', ' '), Qt::ElideMiddle, room));
    shaped.setTextFormat(Qt::PlainText);
    return shaped;
}

/// A field that only other documents have is not on the card.
QString sampleNote(qint64 sampled, std::optional<qint64> all)
{
    const QString total = counted(all.value_or(sampled), "document");
    return (all > sampled ? groupedDigits(sampled) + " of " + total : total) + " read";
}

}

QList<SchemaMapCardView::Line> SchemaMapCardView::linesOf(const TableInfo &table)
{
    QList<Line> lines { { table.name, Font::headerSemibold(), Color::label } };
    const QFont fieldFont = Font::caption();
    for (const ColumnDefinition &column : table.columns.mid(0, mostFields)) {
        lines.append({ column.name + "  " + column.dataType, fieldFont,
                       column.isPrimaryKey ? Color::systemOrange : Color::secondaryLabel });
    }
    if (const qsizetype more = table.columns.size() - mostFields; more > 0)
        lines.append({ QString("+ %1 more").arg(more), Font::footnote(), Color::tertiaryLabel });
    if (table.sampledRowCount)
        lines.append(
            { sampleNote(*table.sampledRowCount, table.estimatedRowCount), Font::footnote(), Color::tertiaryLabel });
    return lines;
}

SchemaMapCardView::SchemaMapCardView(const TableInfo &table, QWidget *parent) : QWidget(parent), m_lines(linesOf(table))
{
    setFixedSize(cardWidth, padding.top() + int(m_lines.size()) * lineHeight + padding.bottom());
    QStringList texts;
    for (const Line &line : std::as_const(m_lines))
        texts.append(line.text);
    setToolTip(plainToolTip(table.name));
    describeForReaders(this, { .role = QAccessible::Button, .press = [this] { emit doubleClicked(); } });
    setAccessibleName(texts.takeFirst());
    setAccessibleDescription(texts.join('\n'));
}

void SchemaMapCardView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), Color::windowBackground, Color::separator, Metric::controlRadius);
    int top = padding.top();
    for (Line &line : m_lines) {
        if (!line.shaped)
            line.shaped = shapedToFit(line.text, line.font);
        painter.setFont(line.font);
        painter.setPen(line.color);
        painter.drawStaticText(padding.left(), top + (lineHeight - painter.fontMetrics().height()) / 2, *line.shaped);
        top += lineHeight;
    }
}

void SchemaMapCardView::mouseDoubleClickEvent(QMouseEvent *event)
{
    if (event->button() == Qt::LeftButton)
        emit doubleClicked();
}

void SchemaMapCardView::contextMenuEvent(QContextMenuEvent *event) { emit menuRequested(event->globalPos()); }
