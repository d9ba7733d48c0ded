#include "notebooks/document/NotebookStore.h"

#include "model/NotificationNames.h"
#include "platform/Log.h"
#include "platform/UUID.h"

#include <QCryptographicHash>
#include <QDir>

static QList<NotebookEntry> listNotebooks(const QDir &folder)
{
    if (!folder.mkpath(".") || !folder.isReadable()) {
        logError("Notebook", "Could not list the folder " + folder.path());
        return {};
    }
    QList<NotebookEntry> entries;
    for (const QFileInfo &file : folder.entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot)) {
        if (file.suffix() == notebookExtension)
            entries.append({ file.filePath(), file.completeBaseName(), file.lastModified() });
    }
    std::ranges::stable_sort(entries, std::greater<>(), &NotebookEntry::modifiedAt);
    return entries;
}

static std::optional<QUuid> identifierInName(const QString &path)
{
    const QString name = QFileInfo(path).completeBaseName();
    const QUuid id = QUuid::fromString(name);
    return uuidText(id) == name.toUpper() ? std::optional(id) : std::nullopt;
}

NotebookStore::NotebookStore(const QString &projectDirectory, QObject *parent)
    : QObject(parent),
      m_folder(projectDirectory + "/notebooks")
{
}

bool NotebookStore::contains(const QString &path) const
{
    return QFileInfo(QDir::cleanPath(path)).path() == QDir::cleanPath(m_folder);
}

QString NotebookStore::copyPath(const QUuid &notebookId) const
{
    return m_folder + '/' + uuidText(notebookId) + '.' + notebookExtension;
}

void NotebookStore::refresh()
{
    m_notebooks = listNotebooks(QDir(m_folder));
    notifications().post(brindleNotebooksChanged);
}

QUuid notebookIdentifier(const QString &path)
{
    return identifierInName(path).value_or(
        QUuid::fromRfc4122(QCryptographicHash::hash(path.toUtf8(), QCryptographicHash::Md5)));
}

QString notebookTitle(const QString &path)
{
    const QString name = QFileInfo(path).completeBaseName();
    return identifierInName(path) ? "Untitled " + name.first(4) : name;
}

bool isSameFile(const QString &path, const QString &otherPath)
{
    const QString resolved = QFileInfo(path).canonicalFilePath();
    return path == otherPath || (!resolved.isEmpty() && resolved == QFileInfo(otherPath).canonicalFilePath());
}
