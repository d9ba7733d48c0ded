#pragma once

#include <QDateTime>
#include <QObject>
#include <QUuid>

inline constexpr const char *notebookExtension = "bnnotebook";

struct NotebookEntry {
    QString path;
    /// Without the extension.
    QString name;
    QDateTime modifiedAt;
};

/// The notebook files of one folder, which are those that the sidebar lists.
class NotebookStore final : public QObject {
    Q_OBJECT
public:
    explicit NotebookStore(const QString &projectDirectory, QObject *parent = nullptr);

    const QString &folder() const { return m_folder; }
    /// Whether the sidebar lists a notebook of this path.
    bool contains(const QString &path) const;
    /// Where a notebook is kept while it has no file that takes it.
    QString copyPath(const QUuid &notebookId) const;

    /// As of the last refresh, the newest first.
    const QList<NotebookEntry> &notebooks() const { return m_notebooks; }
    /// Creates the folder if need be, lists it, and posts `brindleNotebooksChanged`. A failure leaves the list empty.
    void refresh();

private:
    QString m_folder;
    QList<NotebookEntry> m_notebooks;
};

/// Always the same for one path: the file's name if that is an identifier, else a digest of the path.
QUuid notebookIdentifier(const QString &path);

/// What the user calls a notebook: the file's name, but "Untitled" and a few digits for an automatic copy.
QString notebookTitle(const QString &path);

/// Also through links.
bool isSameFile(const QString &path, const QString &otherPath);
