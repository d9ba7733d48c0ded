#include "notebooks/document/NotebookFile.h"

#include "notebooks/document/GuardedFile.h"
#include "notebooks/document/NotebookFormat.h"
#include "platform/files/Files.h"
#include "platform/Log.h"
#include "platform/waiting/SerialQueue.h"

#include <QDir>
#include <cstdlib>

using namespace std::chrono_literals;

namespace {

SerialQueue &fileQueue()
{
    static SerialQueue &queue = []() -> SerialQueue & {
        std::at_quick_exit([] { fileQueue().finish(10s); });
        return *new SerialQueue("brindle.notebook");
    }();
    return queue;
}

/// Of the notebooks that are open.
QHash<QUuid, QString> copyPaths;

void writeCopy(const NotebookDocument &document, const QString &copyPath)
{
    QFileInfo(copyPath).dir().mkpath(".");
    writeNotebook(document, copyPath);
}

void writeInPlaceOfCopy(const NotebookDocument &document, GuardedFile &file, const QString &copyPath)
{
    file.write(document);
    if (!isSameFile(file.path(), copyPath))
        QFile::remove(copyPath);
}

void writeOrRescue(const NotebookDocument &document, GuardedFile &file, const QString &copyPath)
{
    try {
        writeInPlaceOfCopy(document, file, copyPath);
    } catch (const FileError &refusal) {
        try {
            writeCopy(document, copyPath);
        } catch (const FileError &error) {
            logError("Notebook", "No copy could be kept either: " + error.message());
            throw FileError(refusal.message()); // whose type must not tell of a copy
        }
        throw;
    }
}

}

NotebookFile::NotebookFile(const NotebookStore &store, const QUuid &notebookId, std::optional<QString> path)
    : m_store(store),
      m_notebookId(notebookId),
      m_path(std::move(path)),
      m_file(m_path ? std::make_shared<GuardedFile>(*m_path) : nullptr)
{
    // Beside a file the copy gets a name of its own, so that it never replaces what an earlier run has rescued.
    keepCopyAt(store.copyPath(m_path ? QUuid::createUuid() : notebookId));
    m_hasCopy = QFile::exists(m_copyPath);
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, [this] { launch(saveWhatWaits()); });
}

NotebookFile::~NotebookFile()
{
    close();
    copyPaths.remove(m_notebookId);
}

bool NotebookFile::isCopyOf(const QUuid &notebookId, const QString &path)
{
    return isSameFile(path, copyPaths.value(notebookId));
}

void NotebookFile::keepCopyAt(const QString &path) { copyPaths[m_notebookId] = m_copyPath = path; }

QCoro::Task<std::optional<NotebookDocument>> NotebookFile::read()
{
    return awaitFor(this, fileQueue().run([file = m_file, copyPath = m_copyPath]() -> std::optional<NotebookDocument> {
        if (file)
            return file->read();
        return QFile::exists(copyPath) ? std::optional(readNotebook(copyPath)) : std::nullopt;
    }));
}

void NotebookFile::saveAutomatically(const NotebookDocument &document, std::chrono::milliseconds delay)
{
    m_document = document;
    ++m_revision;
    if (!m_timer.isActive() || delay < m_timer.remainingTimeAsDuration())
        m_timer.start(delay);
}

QCoro::Task<> NotebookFile::save(NotebookDocument document)
{
    m_document = document;
    // A Save As that is under way decides where this goes.
    while (m_writesUnderWay > 0)
        co_await awaitFor(this, pendingWork());
    co_await write(usualJob());
}

QCoro::Task<> NotebookFile::saveAs(NotebookDocument document, QString path)
{
    const auto file = std::make_shared<GuardedFile>(path);
    co_await write([document, file, copyPath = m_copyPath] { writeInPlaceOfCopy(document, *file, copyPath); });
    m_path = path;
    m_file = file;
    keepCopyAt(m_store.copyPath(QUuid::createUuid()));
}

void NotebookFile::close()
{
    if (hasUnwrittenChanges())
        launch(asTask(fileQueue().run(usualJob())));
    m_isClosed = true;
}

void NotebookFile::discard()
{
    m_isClosed = true;
    fileQueue().run([copyPath = m_copyPath] { QFile::remove(copyPath); });
}

QFuture<void> NotebookFile::pendingWork()
{
    return fileQueue().run([] { });
}

QCoro::Task<> NotebookFile::write(std::function<void()> job)
{
    const int revision = m_revision;
    ++m_writesUnderWay;
    try {
        co_await awaitFor(this, fileQueue().run(job));
    } catch (const std::exception &) {
        --m_writesUnderWay;
        throw;
    }
    --m_writesUnderWay;
    m_writtenRevision = revision;
    m_hasCopy = true;
    m_hasToldOfFailure = false;
}

std::function<void()> NotebookFile::usualJob() const
{
    return [document = m_document, file = m_file, copyPath = m_copyPath] {
        file ? writeOrRescue(document, *file, copyPath) : writeCopy(document, copyPath);
    };
}

QCoro::Task<> NotebookFile::saveWhatWaits()
{
    try {
        if (m_writesUnderWay > 0)
            m_timer.start(typingDelay);
        else if (hasUnwrittenChanges())
            co_await write(usualJob());
    } catch (const FileChangedError &error) {
        logError("Notebook", error.message());
        if (!std::exchange(m_hasToldOfFailure, true))
            emit keptElsewhere(notebookTitle(m_copyPath), error.message());
    } catch (const std::exception &error) {
        logError("Notebook", "Save failed: " + errorMessage(error));
        if (!std::exchange(m_hasToldOfFailure, true))
            emit automaticSaveFailed(errorMessage(error));
    }
}
