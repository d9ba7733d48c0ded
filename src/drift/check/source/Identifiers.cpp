#include "drift/check/source/Identifiers.h"

#include <QRegularExpression>

QString snakeCased(QString name)
{
    static const QRegularExpression wordStart("(?<=[A-Z])(?=[A-Z][a-z])|(?<=[a-z0-9])(?=[A-Z])|[- ]");
    return name.replace(wordStart, "_").toLower();
}

QString camelCased(const QString &name)
{
    static const QRegularExpression separator("[-_ .]");
    QString result;
    for (const QString &word : name.split(separator, Qt::SkipEmptyParts))
        result += (result.isEmpty() ? word.front().toLower() : word.front().toUpper()) + word.sliced(1);
    return result.isEmpty() ? name : result;
}
