#include "model/store/Snippet.h"

Snippet::Expansion Snippet::expand(const QString &table, const QString &schema, const QString &database) const
{
    QString text = sql;
    text.replace("${table}", table).replace("${schema}", schema).replace("${database}", database);
    text.replace("${date}", iso8601Text(std::chrono::floor<std::chrono::seconds>(currentTimestamp())));
    const qsizetype cursor = text.indexOf("${cursor}");
    text.remove("${cursor}");
    return { text, cursor < 0 ? text.size() : cursor };
}
