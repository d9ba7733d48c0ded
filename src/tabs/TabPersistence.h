#pragma once

#include "platform/json/JsonFile.h"
#include "tabs/TabRegistry.h"

/// Reads and writes tabs.json. One thread at a time.
class TabPersistence {
public:
    explicit TabPersistence(QString filePath) : m_file(std::move(filePath), "TabPersistence") { }

    static QString defaultFilePath();

    /// Never fails: a file that cannot be understood is logged, its backup gives the tabs, and the next save keeps it
    /// aside.
    TabRegistry load();
    bool isUnreadable() const { return m_file.isUnreadable(); }

    /// Leaves out previews and the kinds that end with the program. Whenever the program stops, the file holds the
    /// old tabs or the new ones; afterwards the old ones lie in tabs.json.bak. Throws FileError.
    void save(const TabRegistry &registry);

private:
    QString backupPath() const;

    JsonFile m_file;
};
