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
    if (!digest.isEmpty() && !m_knownDigest.isEmpty() && digest != m_knownDigest) {
        throw FileChangedError(
            QString("Another program has changed “%1”. Keep your version with Save As…, or close the tab "
                    "and open the file again.")
                .arg(QFileInfo(m_path).fileName()));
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
