#include "markdown/MarkdownHTML.h"
#include "notebooks/export/ExportedTable.h"
#include "notebooks/export/NotebookExporter.h"
#include "notebooks/export/StyleSheet.h"
#include "platform/text/CountText.h"

namespace {

/// The footer links to it, once there is one.
constexpr QStringView productAddress = u"";

QString element(const QString &name, const QString &classes, const QString &content)
{
    return QString(R"(<%1 class="%2">%3</%1>)").arg(name, classes, content) + '\n';
}

QString resultSection(const CellResult &result)
{
    if (result.error)
        return element("section", "bn-cell-error",
                       "<strong>Error</strong><pre>" + escapedHTML(*result.error) + "</pre>");
    if (result.columns.isEmpty())
        return {};
    const ExportedTable table { result };
    QString html = element("section", "bn-cell-result",
                           table.html({ "bn-result-table", "bn-cell-num", R"(<td class="bn-cell-null">NULL</td>)" }));
    if (table.isTruncated()) {
        html += element("footer", "bn-cell-truncated",
                        QString("Showing %1 of %2 rows · Result truncated for export")
                            .arg(groupedDigits(table.rowCount()), groupedDigits(result.counts().returned)));
    }
    return html;
}

QString queryContent(const NotebookCell &cell)
{
    const QString language = cell.type == CellType::sql ? "sql" : "javascript";
    QString html
        = element("pre", "bn-cell-source language-" + language, "<code>" + escapedHTML(cell.source) + "</code>");
    if (!cell.result)
        return html;
    const CellResult &result = *cell.result;
    html += resultSection(result);
    if (cell.isStale())
        html += element("footer", "bn-cell-stale", "⚠ Source modified after execution");
    if (!result.error) {
        html += element("footer", "bn-cell-footer-meta",
                        QString("Executed in %1 ms · %2").arg(result.duration).arg(cell.countsText()));
    }
    return html;
}

QString article(const NotebookCell &cell, qsizetype number)
{
    QString label = std::array { "SQL", "Markdown", "Mongo Shell" }.at(size_t(cell.type));
    if (cell.result)
        label += " · " + escapedHTML(cell.runText());
    const QString content = cell.type == CellType::markdown
        ? element("div", "bn-md-content", markdownAsHTML(cell.source))
        : queryContent(cell);
    return element("article", "bn-cell bn-cell--" + rawValue(cell.type).toLower(),
                   '\n' + element("div", "bn-cell-gutter", QString("[%1]").arg(number))
                       + element("header", "bn-cell-label", label) + content);
}

QString cellSummary(const QList<NotebookCell> &cells)
{
    const auto count = [&cells](CellType type) { return std::ranges::count(cells, type, &NotebookCell::type); };
    return QString("%1 (%2 SQL · %3 Markdown · %4 Mongo)")
        .arg(cells.size())
        .arg(count(CellType::sql))
        .arg(count(CellType::markdown))
        .arg(count(CellType::mongoShell));
}

}

QString NotebookExporter::html(const NotebookDocument &document)
{
    QString articles;
    for (qsizetype index = 0; index < document.cells.size(); ++index)
        articles += article(document.cells[index], index + 1);
    const QStringList sources = document.sources();
    const QString product
        = productAddress.isEmpty() ? QString("Brindle") : QString(R"(<a href="%1">Brindle</a>)").arg(productAddress);
    return QString(R"(<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<title>Brindle Notebook</title>
<style>%1</style>
</head>
<body>
<header class="bn-header">
  <span class="bn-logo">Brindle</span>
  <h1 class="bn-title">Brindle Notebook</h1>
  <dl class="bn-meta">
    <dt>%7</dt><dd>%2</dd>
    <dt>Exported</dt><dd>%3</dd>
    <dt>Cells</dt><dd>%4</dd>
  </dl>
</header>
<main class="bn-notebook">%5</main>
<footer class="bn-footer">
  Exported from %6 · %3
</footer>
</body>
</html>
)")
        .arg(QString(notebookStyleSheet), escapedHTML(sources.isEmpty() ? "—" : sources.join(", ")),
             notebookDateText(currentTimestamp()), cellSummary(document.cells), articles, product,
             sources.size() > 1 ? "Connections" : "Connection");
}
