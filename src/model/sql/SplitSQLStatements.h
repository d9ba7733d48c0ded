#pragma once

#include "model/DatabaseType.h"

#include <QList>
#include <QStringView>

/// Cuts a script at the semicolons that end its statements: not at those in quotes, in comments, and in the blocks of a
/// routine, trigger or event, be they BEGIN, IF, CASE or a loop. The statements are trimmed and keep their comments; what
/// holds nothing but comments is left out.
QList<QStringView> splitSQLStatements(QStringView script, DatabaseType dialect);

/// Whether a semicolon behind that text would end no statement, since the body of a routine is still open.
bool endsInBody(QStringView script, DatabaseType dialect);
