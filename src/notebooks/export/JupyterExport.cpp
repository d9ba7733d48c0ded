#include "markdown/MarkdownHTML.h"
#include "notebooks/export/ExportedTable.h"
#include "notebooks/export/NotebookExporter.h"
#include "platform/json/Json.h"

// Keys stand in sorted order.

namespace {

QStringList sourceLines(const QString &source)
{
    QStringList lines = source.split('\n');
    for (qsizetype index = 0; index + 1 < lines.size(); ++index)
        lines[index] += '\n';
    if (lines.last().isEmpty())
        lines.removeLast();
    return lines;
}

QStringList plainLines(const ExportedTable &table)
{
    QStringList lines { table.result.columns.join('\t') + '\n' };
    for (qsizetype row = 0; row < table.rowCount(); ++row) {
        QStringList texts;
        for (int column = 0; column < table.result.columns.size(); ++column)
            texts.append(table.result.value(row, column).displayText());
        lines.append(texts.join('\t') + '\n');
    }
    return lines;
}

/// What the table itself does not tell.
QStringList notesOn(const NotebookCell &cell, const ExportedTable &table)
{
    QStringList notes { cell.runText() };
    if (const ServerWarnings warnings = cell.result->counts().warnings; warnings.count > 0)
        notes << warnings.text();
    if (cell.isCutByEngine())
        notes << "Showing the " + cell.countsText();
    if (cell.isStale())
        notes << "Source modified after execution";
    if (table.isTruncated())
        notes << QString("Showing %1 of %2 rows").arg(table.rowCount()).arg(table.result.counts().returned);
    return notes;
}

Json representationsOf(const NotebookCell &cell)
{
    const CellResult &result = *cell.result;
    if (result.columns.isEmpty() && result.changedRowCount)
        return { { "text/plain", Json::array({ result.counts().text() + '\n', cell.runText() }) } };
    const ExportedTable table { result };
    QString html = table.html({ "dataframe", "jp-num", R"(<td class="jp-null"><i>NULL</i></td>)" });
    QStringList lines = plainLines(table);
    for (const QString &note : notesOn(cell, table)) {
        html += R"(<div class="jp-truncated">)" + escapedHTML(note) + "</div>";
        lines.append(note + '\n');
    }
    return { { "text/html", Json::array({ html }) }, { "text/plain", lines } };
}

Json outputOf(const NotebookCell &cell)
{
    const CellResult &result = *cell.result;
    if (result.error) {
        return { { "ename", "QueryError" },
                 { "evalue", *result.error },
                 { "output_type", "error" },
                 { "traceback", result.error->split('\n') << cell.runText() } };
    }
    return { { "data", representationsOf(cell) },
             { "execution_count", 1 },
             { "metadata", Json::object() },
             { "output_type", "execute_result" } };
}

Json jupyterCell(const NotebookCell &cell, size_t number)
{
    if (cell.type == CellType::markdown) {
        return { { "cell_type", "markdown" },
                 { "id", cell.id },
                 { "metadata", Json::object() },
                 { "source", sourceLines(cell.source) } };
    }
    Json metadata = cell.type == CellType::sql
        ? Json { { "language", "sql" } }
        : Json { { "brindle_cell_type", "mongoShell" }, { "language", "javascript" } };
    if (cell.result && cell.result->connection)
        metadata["brindle_connection"] = *cell.result->connection;
    return { { "cell_type", "code" },
             { "execution_count", cell.result ? Json(number) : Json() },
             { "id", cell.id },
             { "metadata", metadata },
             { "outputs", cell.result ? Json::array({ outputOf(cell) }) : Json::array() },
             { "source", sourceLines(cell.source) } };
}

}

QByteArray NotebookExporter::jupyterData(const NotebookDocument &document)
{
    Json cells = Json::array();
    for (const NotebookCell &cell : document.cells)
        cells.push_back(jupyterCell(cell, cells.size() + 1));
    const Json kernel { { "display_name", "SQL" }, { "language", "sql" }, { "name", "sql" } };
    const Json notebook {
        { "cells", cells }, { "metadata", { { "kernelspec", kernel } } }, { "nbformat", 4 }, { "nbformat_minor", 5 }
    };
    return jsonBytes(notebook, 2).replace('/', "\\/");
}
