#pragma once

#include "notebooks/document/NotebookDocument.h"
#include "notebooks/document/NotebookStore.h"
#include "platform/waiting/Await.h"

#include <QTimer>

class GuardedFile;

/// Keeps one open notebook on the disk: in its file, or in an automatic copy while it has none or that one cannot be
/// written or was changed by another program. All notebooks are read and written in order on one thread, so a read sees
/// every write that began before.
class NotebookFile final : public QObject {
    Q_OBJECT
public:
    static constexpr std::chrono::milliseconds typingDelay { 500 };

    NotebookFile(const NotebookStore &store, const QUuid &notebookId, std::optional<QString> path);
    ~NotebookFile() override;

    const std::optional<QString> &path() const { return m_path; }
    /// Whether that notebook is open and has its automatic copy there.
    static bool isCopyOf(const QUuid &notebookId, const QString &path);
    /// There is something that no file of the user's holds.
    bool hasUnsavedWork() const { return hasUnwrittenChanges() || (!m_path && m_hasCopy); }

    /// Nothing for a new notebook. Throws FileError.
    QCoro::Task<std::optional<NotebookDocument>> read();

    /// Writes after the delay, which further changes do not put off, or after the write that is under way.
    void saveAutomatically(const NotebookDocument &document, std::chrono::milliseconds delay = {});
    // These two throw FileError.
    QCoro::Task<> save(NotebookDocument document);
    /// Replaces whatever is there. The notebook moves only when this succeeds.
    QCoro::Task<> saveAs(NotebookDocument document, QString path);

    // After these two nothing more is written.
    /// What is still unwritten goes on its way.
    void close();
    /// The user has given up the unsaved work, so the copy goes.
    void discard();

    /// Ends after all that has been begun so far, for any notebook.
    static QFuture<void> pendingWork();

signals:
    /// Once, until a save has succeeded again.
    void automaticSaveFailed(const QString &reason);
    /// In its place, when another program has changed the file. The sidebar lists the copy by this title.
    void keptElsewhere(const QString &title, const QString &reason);

private:
    void keepCopyAt(const QString &path);
    bool hasUnwrittenChanges() const { return m_writtenRevision != m_revision && !m_isClosed; }
    QCoro::Task<> write(std::function<void()> job);
    std::function<void()> usualJob() const;
    QCoro::Task<> saveWhatWaits();

    const NotebookStore &m_store;
    const QUuid m_notebookId;
    std::optional<QString> m_path;
    /// For that thread only. Null without a path.
    std::shared_ptr<GuardedFile> m_file;
    QString m_copyPath;
    bool m_hasCopy = false;
    /// The latest that was handed in.
    NotebookDocument m_document;
    // They count changes, which tells whether one came during a write.
    int m_revision = 0;
    int m_writtenRevision = 0;
    int m_writesUnderWay = 0;
    bool m_hasToldOfFailure = false;
    bool m_isClosed = false;
    QTimer m_timer;
};
