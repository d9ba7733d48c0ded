#include "notebooks/export/ExportedTable.h"

#include "markdown/MarkdownHTML.h"

QString ExportedTable::html(const Markup &markup) const
{
    QString html = "<table class=\"" + markup.tableClass + "\"><thead><tr>";
    for (const QString &name : result.columns)
        html += "<th>" + escapedHTML(name) + "</th>";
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
