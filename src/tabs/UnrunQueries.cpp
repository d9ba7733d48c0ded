#include "tabs/UnrunQueries.h"

static bool isUnrun(const TabModel &tab)
{
    if (const auto *sql = std::get_if<SQLPayload>(&tab.payload))
        return !sql->hasRun && !sql->sqlText.trimmed().isEmpty();
    const auto *query = std::get_if<MongoQueryPayload>(&tab.payload);
    return query && !query->hasRun && !query->text.trimmed().isEmpty();
}

QList<QUuid> connectionsOfUnrunQueries(const TabRegistry &registry)
{
    QList<QUuid> connections;
    for (const TabSet &set : registry.sets)
        connections.append(QList<QUuid>(std::ranges::count_if(set.tabs, isUnrun), set.connectionId));
    return connections;
}
