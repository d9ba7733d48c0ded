#pragma once

#include "notebooks/document/NotebookDocument.h"

#include <QDateTime>

/// A notebook's file that is not written over once another program has changed it. Saving is automatic, so a single
/// key would otherwise undo a colleague's merged work.
class GuardedFile {
public:
    explicit GuardedFile(QString path) : m_path(std::move(path)) { }

    const QString &path() const { return m_path; }

    // Both throw FileError.
    NotebookDocument read();
    /// A file that was neither read nor written before is replaced, and one that is gone is made again.
    void write(const NotebookDocument &document);

private:
    using Stamp = std::pair<QDateTime, qint64>;

    std::optional<Stamp> stampOnDisk() const;

    QString m_path;
    std::optional<Stamp> m_knownStamp;
};
