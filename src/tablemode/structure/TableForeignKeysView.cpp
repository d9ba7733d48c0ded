#include "tablemode/structure/TableForeignKeysView.h"

using namespace DesignTokens;

/// The more the action does to the referring rows, the louder its colour.
static SchemaListCell actionBadge(const QString &action)
{
    const QString name = action.toUpper();
    DynamicColor color = Color::tertiaryLabel;
    if (name == "CASCADE")
        color = Color::systemRed;
    else if (name.startsWith("SET "))
        color = Color::systemOrange;
    return SchemaListCell().addBadge(action, color);
}

static QList<SchemaListView::Row> rowsOf(const TableInfo &table)
{
    QList<SchemaListView::Row> rows;
    for (const ForeignKeyInfo &key : table.foreignKeys) {
        rows.append({
            SchemaListCell().addSymbol("link", Color::systemRed).addText(key.name, Font::monoSmall()),
            SchemaListCell().addText(key.sourceColumn, Font::monoSmall(), Color::secondaryLabel),
            SchemaListCell()
                .addText(key.shownTarget(table.schema), Font::monospaced(12, QFont::Medium), Color::accent)
                .addText(".", Font::monoSmall(), Color::tertiaryLabel)
                .addText(key.referencedColumn, Font::monoSmall(), Color::secondaryLabel),
            actionBadge(key.onDelete),
            actionBadge(key.onUpdate),
        });
    }
    return rows;
}

TableForeignKeysView::TableForeignKeysView(const TableInfo &table, QWidget *parent)
    : SchemaListView({ { .heading = "Constraint", .width = 120, .stretches = true },
                       { "Column", 120 },
                       { "References", 200 },
                       { "On Delete", 100 },
                       { "On Update", 100 } },
                     rowsOf(table), "Foreign keys", parent)
{
}
