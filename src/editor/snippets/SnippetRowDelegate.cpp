/*
 * Paints a snippet's row from a list that the delegate only refers to, so that list must outlive
 * it and hold an entry for each row that is painted.
 */
#include "editor/snippets/SnippetRowDelegate.h"

#include "editor/text/DocumentText.h"
#include "ui/look/Look.h"
#include "ui/TextRun.h"

#include <QPainter>

using namespace DesignTokens;

void SnippetRowDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const Snippet &snippet = m_snippets.at(index.row());
    if (option.state & QStyle::State_Selected)
        Look::drawPanel(*painter, option.rect, Color::selection, Qt::transparent, Metric::itemRadius);

    QRect room = option.rect.adjusted(Metric::gap, Metric::gap, -Metric::gap, -Metric::gap);
    drawTrailingRun(*painter, room, snippet.folder, Font::footnote(), Color::tertiaryLabel);
    // Two lines of 16 with 2 between them, inside the margins of the row.
    QRect title(room.topLeft(), QSize(room.width(), 16));
    QRect preview = title.translated(0, 18);
    drawRun(*painter, preview, oneLinePreview(snippet.sql, 80), Font::monoCaption(), Color::secondaryLabel);

    const QFont keywordFont = Font::monoCaption();
    // Half of the room at most, so that a long keyword leaves place for the name: in a room 300
    // wide, one of 200 gets 150.
    const int keywordWidth = std::min(QFontMetrics(keywordFont).horizontalAdvance(snippet.keyword), room.width() / 2);
    title.setWidth(room.width() - keywordWidth - 2 * Metric::gap);
    drawRun(*painter, title, snippet.name, Font::bodyMedium(), Color::label);
    // An empty keyword would still get a tinted box 8 wide: 1 for the text and 7 around it.
    if (snippet.keyword.isEmpty())
        return;
    QRect keyword(title.left() + 12, title.top(), keywordWidth + 1, title.height());
    Look::drawPanel(*painter, keyword.adjusted(-4, 0, 3, 0), Color::accentTint, Qt::transparent, 3);
    drawRun(*painter, keyword, snippet.keyword, keywordFont, Color::accent);
}
