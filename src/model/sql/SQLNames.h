#pragma once

#include "model/DatabaseType.h"

#include <QString>

/// A name for SQL that people read: bare where the server surely reads it as just that name, else quoted. MySQL's
/// reserved words differ from version to version, so there every name is quoted, as the server does itself.
QString quotedWhereNeeded(const QString &name, DatabaseType type);

/// What a quoted name or a plain string stands for: the quotes around it go, and those doubled inside become single.
QString withoutQuotes(QStringView quoted);
