#include "notebooks/export/ExportedTable.h"

#include "markdown/MarkdownHTML.h"

/// Numbers stand at the right, and in a wide column their name would otherwise be far from them.
static bool beginsWithNumber(const ExportedTable &table, int column)
{
    for (qsizetype row = 0; row < table.rowCount(); ++row) {
        if (!table.result.rows->isNull(row, column))
            return table.result.value(row, column).kind() == CellValue::Kind::number;
    }
    return false;
}

QString ExportedTable::html(const Markup &markup) const
{
    QString html = "<table class=\"" + markup.tableClass + "\"><thead><tr>";
    for (int column = 0; column < result.columns.size(); ++column) {
        html += beginsWithNumber(*this, column) ? "<th class=\"" + markup.numberClass + "\">" : "<th>";
        html += escapedHTML(result.columns[column]) + "</th>";
    }
    html += "</tr></thead><tbody>";
    for (qsizetype row = 0; row < rowCount(); ++row) {
        html += row == 0 ? "<tr>" : "\n<tr>";
        for (int column = 0; column < result.columns.size(); ++column) {
            const CellValue value = result.value(row, column);
            if (value.kind() == CellValue::Kind::null) {
                html += markup.nullCell;
                continue;
            }
            html += value.kind() == CellValue::Kind::number ? "<td class=\"" + markup.numberClass + "\">" : "<td>";
            html += escapedHTML(value.displayText()) + "</td>";
        }
        html += "</tr>";
    }
    return html + "</tbody></table>";
}
