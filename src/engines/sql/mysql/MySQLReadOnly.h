#pragma once

#include "engines/sql/mysql/MySQLConnection.h"

/// Throws for a text that could change something even in a read-only session.
void requireBoundByReadOnlySession(const QString &sql);

/// A session of its own for `sql`, with whose end its variables, locks and transaction go.
std::unique_ptr<MySQLConnection> openReadOnly(const MySQLLogin &login, const QString &sql, const std::stop_token &stop);
