#include "editor/completion/CompletionRow.h"

#include "ui/look/Symbols.h"
#include "ui/TextRun.h"

#include <QPainter>

using namespace DesignTokens;

void drawCompletionRow(QPainter &painter, const QRect &rect, const CompletionRow &row, const CompletionListStyle &style)
{
    constexpr int lineHeight = 16;
    const bool hasSummary = !row.summary.isEmpty();
    const auto dimmable = [&row](DynamicColor color) { return row.isDimmed ? Color::tertiaryLabel : color; };
    const int top = rect.top() + (rect.height() - lineHeight * (hasSummary ? 2 : 1)) / 2;
    QRect line(rect.left() + Metric::gap, top, rect.width() - 2 * Metric::gap, lineHeight);

    if (!row.symbolName.isEmpty() || !row.glyph.isEmpty()) {
        const QRect mark(line.topLeft(), QSize(lineHeight, lineHeight));
        if (row.glyph.isEmpty()) {
            drawSymbol(painter, mark, row.symbolName, row.tint, 14);
        } else {
            painter.setFont(Font::monospaced(12, QFont::DemiBold));
            painter.setPen(dimmable(row.tint));
            painter.drawText(mark, Qt::AlignCenter, row.glyph);
        }
        line.setLeft(mark.right() + Metric::gap);
    }

    QRect secondLine = line.translated(0, lineHeight);
    drawRun(painter, secondLine, row.summary, style.summariesAreCode ? Font::monospaced(10) : Font::footnote(),
            dimmable(Color::secondaryLabel));

    drawTrailingRun(painter, line, row.detail, Font::footnote(), style.detailColor);
    const QFont font = Font::monospaced(12, hasSummary ? QFont::Medium : QFont::Normal);
    const qsizetype bold = std::max<qsizetype>(row.text.indexOf(row.emphasis, 0, Qt::CaseInsensitive), 0);
    drawRun(painter, line, row.text.left(bold), font, Color::label);
    drawRun(painter, line, row.text.mid(bold, row.emphasis.size()), Font::monospaced(12, QFont::Bold), Color::label);
    drawRun(painter, line, row.text.mid(bold + row.emphasis.size()), font, dimmable(Color::label));
    line.adjust(Metric::gap, 0, 0, 0);
    drawRun(painter, line, row.note, Font::caption(), Color::secondaryLabel);
}
