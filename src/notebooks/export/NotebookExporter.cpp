#include "notebooks/export/NotebookExporter.h"

#include "platform/files/Files.h"
#include "platform/Log.h"
#include "platform/process/ChildProcess.h"

#include <QCoreApplication>
#include <QTemporaryDir>

static constexpr const char *printFailure = "PDF print operation failed.";
// Exit codes of brindle-render.
static constexpr int pageDidNotLoad = 2;
static constexpr int standsStill = 3;

QString fileExtension(NotebookExportFormat format) { return std::array { "pdf", "html", "ipynb" }.at(size_t(format)); }

static void render(const QString &page, const QString &pdf, const QString &scratchFolder, std::stop_token stop)
{
    ChildProcess renderer { .executable = QCoreApplication::applicationDirPath() + "/brindle-render",
                            .arguments = { page, pdf },
                            .timeout = std::chrono::hours(24) }; // it ends by itself when it makes no progress
    renderer.environment.insert("TMPDIR", scratchFolder);        // so that one that is killed leaves nothing behind
    try {
        const ChildProcess::Result result = renderer.run(stop).result();
        if (result.exitCode == 0)
            return;
        logError("Notebook", "brindle-render: " + QString::fromUtf8(result.standardError.right(500)));
        if (result.standardError.contains("--no-sandbox")) {
            throw Error(QString(printFailure)
                        + " Printing needs a sandbox, which works neither for root nor in most containers. Export as "
                          "HTML and print that instead.");
        }
        throw Error(result.exitCode == pageDidNotLoad ? "The notebook’s page could not be loaded."
                        : result.exitCode == standsStill
                        ? "PDF export made no progress for 30 seconds. Export as HTML and print that instead."
                        : printFailure);
    } catch (const ChildProcessError &error) {
        if (error.isCancellation())
            throw;
        logError("Notebook", "brindle-render: " + error.message());
        throw Error(printFailure);
    }
}

QByteArray NotebookExporter::exportPDF(const NotebookDocument &document, std::stop_token stop)
{
    const QTemporaryDir folder;
    if (!folder.isValid())
        throw FileError("Could not create a temporary folder: " + folder.errorString());
    const QString page = folder.filePath("notebook.html");
    const QString pdf = folder.filePath("notebook.pdf");
    writeFileAtomically(page, html(document).toUtf8());
    render(page, pdf, folder.path(), stop);

    const QByteArray bytes = readFile(pdf).value_or("");
    if (bytes.isEmpty())
        throw Error(printFailure);
    return bytes;
}

void NotebookExporter::exportToFile(const NotebookDocument &document, NotebookExportFormat format, const QString &path,
                                    std::stop_token stop)
{
    switch (format) {
    case NotebookExportFormat::pdf: return writeFileAtomically(path, exportPDF(document, stop));
    case NotebookExportFormat::html: return writeFileAtomically(path, html(document).toUtf8());
    case NotebookExportFormat::jupyter: return writeFileAtomically(path, jupyterData(document));
    }
}
