#include "tabs/UnrunQueries.h"

/// Empty for any other tab.
static QString unrunText(const TabModel &tab)
{
    if (const auto *sql = std::get_if<SQLPayload>(&tab.payload))
        return sql->hasRun ? QString() : sql->sqlText.trimmed();
    const auto *query = std::get_if<MongoQueryPayload>(&tab.payload);
    return query && !query->hasRun ? query->text.trimmed() : QString();
}

QMultiMap<QUuid, QString> unrunQueries(const TabRegistry &registry)
{
    QMultiMap<QUuid, QString> texts;
    for (const TabSet &set : registry.sets) {
        for (const TabModel &tab : set.tabs) {
            if (const QString text = unrunText(tab); !text.isEmpty())
                texts.insert(set.connectionId, text);
        }
    }
    return texts;
}
