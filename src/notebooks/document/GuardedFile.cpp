#include "notebooks/document/GuardedFile.h"

#include "notebooks/document/NotebookFormat.h"

#include <QCryptographicHash>
#include <QFileInfo>

NotebookDocument GuardedFile::read()
{
    m_knownDigest = digestOnDisk(); // first, so that a change during the reading counts
    return readNotebook(m_path);
}

void GuardedFile::write(const NotebookDocument &document)
{
    const QByteArray digest = digestOnDisk();
    if (!m_knownDigest.isEmpty() && digest != m_knownDigest) {
        const QString reason
            = digest.isEmpty() ? "“%1” was renamed, moved or deleted." : "Another program has changed “%1”.";
        throw FileChangedError(reason.arg(QFileInfo(m_path).fileName())
                               + " Keep your version with Save As…, or close the tab and open the file again.");
    }
    writeNotebook(document, m_path);
    m_knownDigest = digestOnDisk();
}

// Dates will not do: copying a folder or checking out a branch changes them alone.
QByteArray GuardedFile::digestOnDisk() const
{
    const auto content = readFile(m_path);
    return content ? QCryptographicHash::hash(*content, QCryptographicHash::Sha1) : QByteArray();
}
