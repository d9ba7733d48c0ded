#pragma once

#include "editor/text/VerbatimText.h"

#include <QList>
#include <QString>

enum class SyntaxRole : quint8 { plain, comment, string, number, keyword, function, type, operatorSign };

/// `plain` for a word that the language does not know.
SyntaxRole wordRole(const QString &word, DatabaseType dialect);

/// The role of each character of a line. Words and numbers keep theirs inside its strings and comments.
QList<SyntaxRole> syntaxRoles(const QString &line, DatabaseType dialect, const QList<TextRange> &stringsAndComments);
