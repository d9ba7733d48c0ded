/*
 * Paints the sidebar's rows from the nodes behind the model's indexes. Rows fall into three
 * groups: section titles, rows with a SidebarItem that bring their own symbol and colors, and rows
 * of the schema or the saved queries, whose look follows from their kind. The texts of columns and
 * foreign keys arrive as one string, joined in SidebarTrees.cpp, and are split here at the same
 * separators so that their parts can be colored or shortened differently. Text is measured with
 * the font the painter has at that moment, so the font must be set before a helper measures or
 * draws.
 */
#include "sidebar/outline/SidebarRowDelegate.h"

#include "sidebar/outline/SidebarModel.h"
#include "sidebar/outline/SidebarTrees.h"
#include "ui/look/Symbols.h"

#include <QPainter>

using namespace DesignTokens;

namespace {

constexpr int markSize = 11;

struct RowStyle {
    const char *symbolName = nullptr;
    DynamicColor tint = Color::secondaryLabel;
    // Chooses the small monospaced font, and the secondary color unless the row's own drawing sets
    // another.
    bool isCode = false;
};

// Sections and items get the empty style, because paint deals with both before it asks for one.
// The switch has no default branch, so a compiler that checks enum switches can point out a new
// kind without a style.
RowStyle styleOf(SidebarNode::Kind kind)
{
    using enum SidebarNode::Kind;
    switch (kind) {
    case section:
    case item: break;
    case schema:
    case savedQueryFolder: return { "folder", Color::accent };
    case table:
    case tablesFolder: return { "tablecells", Color::systemGreen };
    case view:
    case viewsFolder: return { "eye", Color::systemOrange };
    case function: return { "gearshape", Color::systemPurple, true };
    case functionFolder: return { "gearshape.2", Color::systemPurple };
    case procedure: return { "shippingbox", Color::systemTeal, true };
    case procedureFolder: return { "shippingbox", Color::systemTeal };
    case column: return { "list.bullet", Color::secondaryLabel, true };
    case primaryKeyColumn: return { "key.fill", Color::systemOrange, true };
    case columnsFolder: return { "list.bullet", Color::secondaryLabel };
    case index: return { "bolt", Color::accent, true };
    case indexesFolder: return { "bolt", Color::accent };
    case foreignKey: return { "link", Color::systemRed, true };
    case foreignKeysFolder: return { "link", Color::systemRed };
    case savedQuery: return { "doc.text", Color::secondaryLabel };
    }
    return {};
}

/// Gives the room that is left.
QRect drawElided(QPainter &painter, const QRect &room, const QString &text, Qt::TextElideMode mode)
{
    const QFontMetrics metrics = painter.fontMetrics();
    painter.drawText(room, Qt::AlignVCenter | Qt::TextSingleLine, metrics.elidedText(text, mode, room.width()));
    // Subtracts the width of the full text, not of the shortened one. A text 150 wide in a room of
    // 100 leaves -50, and the callers' comparisons then draw nothing after it.
    return room.adjusted(metrics.horizontalAdvance(text), 0, 0, 0);
}

/// The type gives way first: the name is what the user looks for.
void drawColumn(QPainter &painter, const QRect &room, const QString &text)
{
    const qsizetype nameEnd = text.indexOf(columnTypeSeparator);
    painter.setPen(Color::label);
    const QRect rest = drawElided(painter, room, text.left(nameEnd), Qt::ElideMiddle);
    painter.setPen(Color::secondaryLabel);
    if (rest.width() > Metric::gap)
        drawElided(painter, rest.adjusted(Metric::gap, 0, 0, 0), text.mid(nameEnd + columnTypeSeparator.size()),
                   Qt::ElideRight);
}

/// The target's column gives way first, and then the key's own: the table is what the user looks for.
void drawForeignKey(QPainter &painter, const QRect &room, const QString &text)
{
    const QFontMetrics metrics = painter.fontMetrics();
    const qsizetype sourceEnd = text.indexOf(foreignKeyArrow);
    const QString target = text.mid(sourceEnd);
    // For "user_id → users.id" this measures " → users…", the least that still shows the whole
    // table.
    const int tableWidth = metrics.horizontalAdvance(target.left(target.lastIndexOf('.')) + "…");
    // In a room of 200, a table part of 120 leaves 80 for the key's own column. A table part of
    // 180 would leave 20, so the column gets its minimum of a quarter, 50, and the end of the
    // target is cut instead.
    const int sourceWidth = std::max(room.width() / 4, room.width() - tableWidth);
    drawElided(painter, room, metrics.elidedText(text.left(sourceEnd), Qt::ElideMiddle, sourceWidth) + target,
               Qt::ElideRight);
}

void drawItem(QPainter &painter, QRect room, const SidebarItem &item)
{
    // Room is taken from the right end inward: the mark, then the detail, and the title gets what
    // is left. Each step shrinks the room before the next one draws, or they would overlap.
    if (item.mark) {
        drawSymbol(painter, QRect(room.right() - markSize, room.top(), markSize, room.height()), item.mark->symbolName,
                   Color::tertiaryLabel, markSize);
        room.setRight(room.right() - markSize - 4);
    }
    if (!item.detail.isEmpty()) {
        painter.setFont(Font::caption());
        painter.setPen(item.detailColor);
        painter.drawText(room, Qt::AlignVCenter | Qt::AlignRight | Qt::TextSingleLine, item.detail);
        // Must be measured while the caption font is still set.
        room.setRight(room.right() - painter.fontMetrics().horizontalAdvance(item.detail) - Metric::gap);
    }
    painter.setFont(Font::body());
    painter.setPen(item.isLink ? item.tint : Color::label);
    const QRect rest = drawElided(painter, room, item.title, item.titleElision);
    if (item.isLink && rest.width() > markSize)
        drawSymbol(painter, QRect(rest.left() + 4, rest.top(), markSize, rest.height()), "chevron.right",
                   Color::secondaryLabel, markSize);
}

}

QSize SidebarRowDelegate::sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const
{
    // Asks for no width, since names are shortened to whatever width the row gets.
    return { 0, Metric::tableRow };
}

void SidebarRowDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const SidebarNode &node = SidebarModel::node(index);
    const QRect row = option.rect;
    if (node.kind() == SidebarNode::Kind::section) {
        painter->setFont(Font::captionSemibold());
        painter->setPen(Color::secondaryLabel);
        painter->drawText(row.adjusted(2, 4, 0, 0), Qt::AlignVCenter, node.name());
        return;
    }

    const QRect icon(row.left() + 2, row.top(), Metric::icon, row.height());
    const QRect text = row.adjusted(24, 0, -12, 0);
    // Must come before styleOf, which has no symbol for items.
    if (const SidebarItem *item = node.item()) {
        drawSymbol(*painter, icon, item->symbolName, item->tint, item->symbolSize);
        return drawItem(*painter, text, *item);
    }

    const RowStyle style = styleOf(node.kind());
    drawSymbol(*painter, icon, style.symbolName, style.tint, 14);
    painter->setFont(style.isCode ? Font::monoCaption() : Font::body());
    painter->setPen(style.isCode ? Color::secondaryLabel : Color::label);
    if (node.kind() == SidebarNode::Kind::column || node.kind() == SidebarNode::Kind::primaryKeyColumn)
        return drawColumn(*painter, text, node.name());
    if (node.kind() == SidebarNode::Kind::foreignKey)
        return drawForeignKey(*painter, text, node.name());
    // Saved queries lose the end of their text. Other names are cut in the middle, which keeps the
    // end in sight, such as the count in "Tables (12)".
    const bool isProse
        = node.kind() == SidebarNode::Kind::savedQuery || node.kind() == SidebarNode::Kind::savedQueryFolder;
    drawElided(*painter, text, node.name(), isProse ? Qt::ElideRight : Qt::ElideMiddle);
}
