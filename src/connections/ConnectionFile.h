#pragma once

#include "model/connection/Connection.h"

/// connections.json: the saved connections, in order and without secrets.
class ConnectionFile {
public:
    explicit ConnectionFile(QString path) : m_path(std::move(path)) { }

    /// Empty when the file is missing or cannot be understood.
    QList<Connection> load();
    /// A file that `load` could not understand is first moved aside. Throws FileError.
    void save(const QList<Connection> &connections);

private:
    QString m_path;
    bool m_isUnreadable = false;
};
