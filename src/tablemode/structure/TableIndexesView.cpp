#include "tablemode/structure/TableIndexesView.h"

using namespace DesignTokens;

static QList<SchemaListView::Row> rowsOf(const QList<IndexInfo> &indexes)
{
    QList<SchemaListView::Row> rows;
    for (const IndexInfo &index : indexes) {
        SchemaListCell uniqueMark;
        if (index.isUnique)
            uniqueMark.addSymbol("checkmark.circle.fill", Color::systemGreen, "Unique");
        rows.append({
            SchemaListCell().addSymbol("bolt", Color::accent).addText(index.name, Font::monoSmall()),
            SchemaListCell().addText(index.coverage(), Font::monoSmall(), Color::secondaryLabel),
            SchemaListCell().addText(index.indexType.toUpper(), Font::captionMedium(), Color::tertiaryLabel),
            uniqueMark,
        });
    }
    return rows;
}

TableIndexesView::TableIndexesView(const QList<IndexInfo> &indexes, QWidget *parent)
    : SchemaListView({ { .heading = "Name", .width = 120, .stretches = true },
                       { "Columns", 200 },
                       { "Type", 80 },
                       { "Unique", 72, Qt::AlignHCenter } },
                     rowsOf(indexes), "Indexes", parent)
{
}
