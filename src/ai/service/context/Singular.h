#pragma once

#include <QString>

/// In lower case, so that people can name a table "category" as "Categories" and the other way round.
inline QString singular(const QString &word)
{
    const QString name = word.toLower();
    return name.endsWith("ies") ? name.chopped(3) + 'y' : name.endsWith('s') ? name.chopped(1) : name;
}
