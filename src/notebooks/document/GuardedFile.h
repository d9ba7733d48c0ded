#pragma once

#include "notebooks/document/NotebookDocument.h"
#include "platform/files/Files.h"

/// Another program has changed the file since it was read.
class FileChangedError final : public FileError {
public:
    using FileError::FileError;
};

/// A notebook's file that is not written over once another program has changed it, nor made again once it was renamed.
/// Saving is automatic, so a single key would otherwise undo a colleague's merged work.
class GuardedFile {
public:
    explicit GuardedFile(QString path) : m_path(std::move(path)) { }

    const QString &path() const { return m_path; }

    // Both throw FileError.
    NotebookDocument read();
    /// Throws FileChangedError instead of writing over the work of others. A file that was neither read nor written
    /// before is replaced.
    void write(const NotebookDocument &document);

private:
    /// Of what the file holds; empty when there is none. Throws FileError.
    QByteArray digestOnDisk() const;

    QString m_path;
    /// When it was last read or written.
    QByteArray m_knownDigest;
};
