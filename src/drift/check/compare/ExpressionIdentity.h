#pragma once

#include <QStringList>

// PostgreSQL hands an expression back in its own words. What these give is the same for the spellings of one
// expression, and is for comparing only.

/// Its tokens without brackets, casts and the table's name before a column.
QStringList expressionIdentity(const QString &expression, const QString &tableName = {});

/// Also without sort order, collation and operator class, which the catalog does not tell.
QStringList indexKeyIdentity(const QString &key, const QString &tableName);

/// For what stands between a literal's quotes: a number by its value, JSON and arrays without their layout.
QString literalIdentity(QString literal);
