#pragma once

#include "support/TestRun.h"

#include <QDir>

/// While it lives, the program's temporary files go to a new folder, which has a blank in its name.
class OwnTemporaryFolder {
public:
    OwnTemporaryFolder()
    {
        QDir().mkpath(m_path);
        qputenv("TMPDIR", m_path.toUtf8());
    }
    ~OwnTemporaryFolder() { m_before.isNull() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", m_before); }

    const QString &path() const { return m_path; }
    /// Those that Brindle has made.
    QFileInfoList files() const { return QDir(m_path).entryInfoList({ "brindle-*" }, QDir::Files); }

private:
    const QByteArray m_before = qgetenv("TMPDIR");
    const QString m_path = TestRun::makeFolder() + "/temporary files";
};
