#include "tablemode/structure/TableStructureView.h"

using namespace DesignTokens;

static SchemaListCell nullabilityBadge(bool isNullable)
{
    return isNullable ? SchemaListCell().addBadge("NULL", Color::secondaryLabel)
                      : SchemaListCell().addBadge("NOT NULL", Color::systemOrange);
}

/// What a column holds where nobody gives it a value.
static std::optional<QString> valueOf(const ColumnDefinition &column)
{
    if (!column.valueClause)
        return column.defaultValue;
    const QString clause = *column.valueClause;
    return clause.startsWith("DEFAULT ") ? clause.sliced(8) : clause;
}

static QList<SchemaListView::Row> rowsOf(const QList<ColumnDefinition> &columns)
{
    QList<SchemaListView::Row> rows;
    for (const ColumnDefinition &column : columns) {
        const auto value = valueOf(column);
        SchemaListCell name, keyMark;
        if (column.isPrimaryKey) {
            name.addSymbol("key.fill", Color::systemOrange);
            keyMark.addSymbol("checkmark.bold", Color::systemGreen, "Primary key");
        }
        name.addText(column.name, Font::monospaced(12, column.isPrimaryKey ? QFont::DemiBold : QFont::Normal));
        rows.append({
            SchemaListCell().addText(QString::number(column.position), Font::monoCaption(), Color::tertiaryLabel),
            name,
            SchemaListCell().addText(column.declaredType.value_or(column.dataType), Font::monoSmall(), Color::accent),
            nullabilityBadge(column.isNullable),
            SchemaListCell().addText(value.value_or("—"), Font::monoCaption(),
                                     value ? Color::label : Color::tertiaryLabel),
            keyMark,
        });
    }
    return rows;
}

TableStructureView::TableStructureView(const QList<ColumnDefinition> &columns, QWidget *parent)
    : SchemaListView({ { "#", 36, Qt::AlignHCenter },
                       { .heading = "Name", .width = 120, .stretches = true },
                       { "Type", 140 },
                       { "Nullable", 88, Qt::AlignHCenter },
                       { "Default", 160 },
                       { "PK", 40, Qt::AlignHCenter } },
                     rowsOf(columns), "Columns", parent)
{
}
