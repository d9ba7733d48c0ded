#pragma once

#include "model/result/ColumnFormat.h"

#include <mysql.h>

/// The name of the type in the protocol, which is coarser than the declared one: TEXT arrives as "blob".
QString mySQLTypeName(const MYSQL_FIELD &field);

/// How the cells of this column are read when they come in the text protocol.
ColumnFormat mySQLColumnFormat(const MYSQL_FIELD &field);
