#pragma once

#include "model/SchemaInfo.h"

class SQLiteConnection;

namespace SQLiteCatalog {

/// The tables and views of the database "main". Throws SQLiteError.
SchemaInfo readSchema(SQLiteConnection &connection);

}
