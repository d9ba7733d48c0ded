#pragma once

#include "model/DatabaseType.h"

#include <QString>

/// A name for SQL that people read: bare where the server surely reads it as just that name, else quoted. MySQL's
/// reserved words differ from version to version, so there every name is quoted, as the server does itself.
QString quotedWhereNeeded(const QString &name, DatabaseType type);

/// A name for SQL that the user goes on writing. As people do, it leaves MySQL's names bare as well, unless one of its
/// versions or MariaDB's reserves the word.
QString typedName(const QString &name, DatabaseType type);

/// What a quoted name or a plain string stands for: the quotes around it go, and those doubled inside become single.
QString withoutQuotes(QStringView quoted);
