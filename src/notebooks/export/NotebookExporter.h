#pragma once

#include "notebooks/document/NotebookDocument.h"

#include <stop_token>

enum class NotebookExportFormat { pdf, html, jupyter };
constexpr auto rawValues(NotebookExportFormat) { return std::array { "PDF", "HTML", "Jupyter Notebook" }; }

QString fileExtension(NotebookExportFormat format);

/// Exports hold the kept results, and of each the first thousand rows; of a table with more than 500 columns fewer.
/// Nothing is run.
namespace NotebookExporter {

/// One page that needs no other file.
QString html(const NotebookDocument &document);

/// In nbformat 4.5.
QByteArray jupyterData(const NotebookDocument &document);

/// The HTML page on Letter paper, printed by the program `brindle-render`. No script runs, and no file or address that
/// the notebook names is opened. Takes seconds, and throws.
QByteArray exportPDF(const NotebookDocument &document, std::stop_token stop);

/// Not for the main thread. Throws, and the file then is as it was.
void exportToFile(const NotebookDocument &document, NotebookExportFormat format, const QString &path,
                  std::stop_token stop = {});

}
