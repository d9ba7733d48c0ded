#pragma once

#include "editor/text/VerbatimText.h"

#include <QList>
#include <QString>

enum class SyntaxRole : quint8 { plain, comment, string, number, keyword, function, type, operatorSign };

/// The role of each character of a line. Words and numbers keep theirs inside its strings and comments.
QList<SyntaxRole> syntaxRoles(const QString &line, DatabaseType dialect, const QList<TextRange> &stringsAndComments);
