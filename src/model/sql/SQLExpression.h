#pragma once

#include <QString>

// One spelling for expressions and type names, so that what a catalog reports compares equal with what DDL says.
// What they give is for showing and comparing, never for running.

/// What stands within quotes keeps its white space.
QString withSingleBlanks(const QString &expression);

/// Unquotes plain lower-case names, and takes white space out around parentheses, commas and "::". Literals stay.
QString normalizeSQLExpression(const QString &expression);

/// For type names: `VARCHAR (255)` becomes `varchar(255)`. Quoted names keep their letter case.
QString normalizeSQLExpressionLowercased(const QString &expression);

/// Literals and quoted names keep their letter case.
QString lowercasedOutsideQuotes(const QString &expression);
QString uppercasedOutsideQuotes(const QString &expression);
