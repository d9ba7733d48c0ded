#include "platform/json/JsonFile.h"

#include "platform/files/Files.h"
#include "platform/Log.h"

#include <QDir>
#include <QFileInfo>

JsonFile::JsonFile(QString path, const char *logComponent) : m_path(std::move(path)), m_logComponent(logComponent) { }

void JsonFile::readWith(const std::function<void(const Json &)> &read)
{
    m_isUnreadable = false;
    try {
        if (const auto content = readFile(m_path))
            read(parseJson(*content));
    } catch (const std::exception &error) {
        logError(m_logComponent, QFileInfo(m_path).fileName() + " load failed: " + errorMessage(error));
        m_isUnreadable = true;
    }
}

void JsonFile::save(const Json &json, int indent)
{
    keepAsideIfUnreadable();
    writeFileAtomically(m_path, jsonBytes(json, indent));
}

void JsonFile::keepAsideIfUnreadable()
{
    if (m_isUnreadable)
        keepUnreadableFileAside(m_path);
    m_isUnreadable = false;
}

std::optional<QString> JsonFile::unreadableFileName() const
{
    const QFileInfo file(m_path);
    if (m_isUnreadable)
        return file.fileName();
    const QStringList keptAside = file.dir().entryList({ file.fileName() + ".unreadable*" }, QDir::Files);
    return keptAside.isEmpty() ? std::nullopt : std::optional(keptAside.first());
}
