#include "notebooks/export/NotebookExporter.h"

#include "platform/Await.h"
#include "platform/ChildProcess.h"
#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/SerialQueue.h"

#include <QCoreApplication>
#include <QTemporaryDir>

static constexpr const char *printFailure = "PDF print operation failed.";
static constexpr int pageDidNotLoad = 2; // the exit code of brindle-render

QString fileExtension(NotebookExportFormat format) { return std::array { "pdf", "html", "ipynb" }.at(size_t(format)); }

static QCoro::Task<> render(QString page, QString pdf, QString scratchFolder)
{
    ChildProcess renderer { .executable = QCoreApplication::applicationDirPath() + "/brindle-render",
                            .arguments = { page, pdf },
                            .timeout = std::chrono::seconds(30) };
    renderer.environment.insert("TMPDIR", scratchFolder); // so that one that is killed leaves nothing behind
    try {
        const ChildProcess::Result result = co_await asTask(renderer.run());
        if (result.exitCode == 0)
            co_return;
        logError("Notebook", "brindle-render: " + QString::fromUtf8(result.standardError.right(500)));
        throw Error(result.exitCode == pageDidNotLoad ? "The notebook’s page could not be loaded." : printFailure);
    } catch (const ChildProcessError &error) {
        logError("Notebook", "brindle-render: " + error.message());
        throw Error(error.kind() == ChildProcessError::Kind::timedOut
                        ? "PDF export timed out after 30 seconds. The notebook may reference remote resources that "
                          "failed to load."
                        : printFailure);
    }
}

QCoro::Task<QByteArray> NotebookExporter::exportPDF(NotebookDocument document)
{
    const QTemporaryDir folder;
    if (!folder.isValid())
        throw FileError("Could not create a temporary folder: " + folder.errorString());
    const QString page = folder.filePath("notebook.html");
    const QString pdf = folder.filePath("notebook.pdf");
    co_await asTask(runInBackground([document, page] { writeFileAtomically(page, html(document).toUtf8()); }));
    co_await render(page, pdf, folder.path());

    const QByteArray bytes = readFile(pdf).value_or("");
    if (bytes.isEmpty())
        throw Error(printFailure);
    co_return bytes;
}

QCoro::Task<> NotebookExporter::exportToFile(NotebookDocument document, NotebookExportFormat format, QString path)
{
    QByteArray pdf;
    if (format == NotebookExportFormat::pdf)
        pdf = co_await exportPDF(document);
    co_await asTask(runInBackground([=] {
        switch (format) {
        case NotebookExportFormat::pdf: return writeFileAtomically(path, pdf);
        case NotebookExportFormat::html: return writeFileAtomically(path, html(document).toUtf8());
        case NotebookExportFormat::jupyter: return writeFileAtomically(path, jupyterData(document));
        }
    }));
}
