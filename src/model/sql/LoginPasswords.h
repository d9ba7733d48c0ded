#pragma once

#include "model/DatabaseType.h"

#include <QStringList>

/// The passwords that the statements give to logins, files and other servers, each with its quotes.
QStringList loginPasswords(QStringView sql, DatabaseType dialect);
