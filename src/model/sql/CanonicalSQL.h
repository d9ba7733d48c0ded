#pragma once

#include "model/DatabaseType.h"

#include <QSet>

// One form for the types and defaults of columns, so that what a project declares and what a catalog reports can meet.

/// Lower-cased, with one name for each of the dialect's synonyms: "Character Varying(255)" is "varchar(255)".
QString canonicalSQLType(const QString &type, DatabaseType dialect);

/// The SQL type behind a field type of "Prisma", "Rails" or "Django". What their tables lack is taken for SQL.
QString sqlType(const QString &ormType, const QString &orm, DatabaseType dialect);
/// Nothing for what the ORM's table lacks.
std::optional<QString> knownSQLType(const QString &ormType, const QString &orm, DatabaseType dialect);

/// Lower-cased, without cast and quotes, and with one word for defaults that mean the same: "now()" is
/// "current_timestamp", 0 is "false".
std::optional<QString> canonicalDefaultExpression(const std::optional<QString> &expression);

/// Canonical defaults that an ORM's client fills in, so that the column itself may have none.
const QSet<QString> &clientGeneratedDefaultFunctions();

// What a parser says where it cannot know. They agree with every type and every default.
inline const QString unknownType = QStringLiteral("user-defined");
inline const QString unknownDefault = QStringLiteral("?");
