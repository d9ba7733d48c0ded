#pragma once

#include "engines/sql/mysql/MySQLConnection.h"

/// A session of its own for `sql`, with whose end its variables, locks and transaction go. Throws for a text that could
/// change something even there.
std::unique_ptr<MySQLConnection> openReadOnly(const MySQLLogin &login, const QString &sql, const std::stop_token &stop);
