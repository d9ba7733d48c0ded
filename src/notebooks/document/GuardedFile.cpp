#include "notebooks/document/GuardedFile.h"

#include "notebooks/document/NotebookFormat.h"
#include "platform/Files.h"

#include <QFileInfo>

NotebookDocument GuardedFile::read()
{
    m_knownStamp = stampOnDisk(); // first, so that a change during the reading counts
    return readNotebook(m_path);
}

void GuardedFile::write(const NotebookDocument &document)
{
    if (const auto stamp = stampOnDisk(); stamp && m_knownStamp && stamp != m_knownStamp) {
        throw FileError(QString("Another program has changed “%1”. Keep your version with Save As…, or close the tab "
                                "and open the file again.")
                            .arg(QFileInfo(m_path).fileName()));
    }
    writeNotebook(document, m_path);
    m_knownStamp = stampOnDisk();
}

std::optional<GuardedFile::Stamp> GuardedFile::stampOnDisk() const
{
    const QFileInfo file(m_path);
    return file.exists() ? std::optional(Stamp { file.lastModified(), file.size() }) : std::nullopt;
}
