#include "tablemode/structure/TableIndexesView.h"

#include "model/sql/SQLLexer.h"

using namespace DesignTokens;

static QString conditionOf(const IndexInfo &index)
{
    if (index.predicate)
        return *index.predicate;
    // SQLite tells it in the statement only.
    for (const SQLToken &token : SQLLexer::tokenize(index.definition, DatabaseType::sqlite)) {
        if (token.depth == 0 && token.isWord(u"WHERE"))
            return index.definition.sliced(token.end()).simplified();
    }
    return {};
}

static QString coverageOf(const IndexInfo &index)
{
    const QString included = index.includedColumns.join(", "), condition = conditionOf(index);
    return index.columns.join(", ") + (included.isEmpty() ? "" : " INCLUDE (" + included + ')')
        + (condition.isEmpty() ? "" : " WHERE " + condition);
}

static QList<SchemaListView::Row> rowsOf(const QList<IndexInfo> &indexes)
{
    QList<SchemaListView::Row> rows;
    for (const IndexInfo &index : indexes) {
        SchemaListCell uniqueMark;
        if (index.isUnique)
            uniqueMark.addSymbol("checkmark.circle.fill", Color::systemGreen, "Unique");
        rows.append({
            SchemaListCell().addSymbol("bolt", Color::accent).addText(index.name, Font::monoSmall()),
            SchemaListCell().addText(coverageOf(index), Font::monoSmall(), Color::secondaryLabel),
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
