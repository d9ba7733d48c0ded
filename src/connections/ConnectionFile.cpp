#include "connections/ConnectionFile.h"

#include "model/connection/ConnectionJson.h"
#include "platform/Files.h"
#include "platform/Log.h"

QList<Connection> ConnectionFile::load()
{
    try {
        const auto connections = parseJson(readFile(m_path).value_or("[]")).get<std::vector<Connection>>();
        return { connections.begin(), connections.end() };
    } catch (const std::exception &error) {
        logError("ConnectionManager", "Failed to load connections: " + errorMessage(error));
        m_isUnreadable = true;
        return {};
    }
}

void ConnectionFile::save(const QList<Connection> &connections)
{
    if (m_isUnreadable)
        keepUnreadableFileAside(m_path);
    m_isUnreadable = false;
    writeFileAtomically(m_path, jsonBytes(Json(connections)));
}
