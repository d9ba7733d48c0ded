#pragma once

#include "model/engine/DatabaseEngine.h"

/// What makes a table or view anew, in the words of its own server: whatever that refuses, the copy refuses too.
namespace TableDefinition {

/// For `executeOwnQuery`.
QString query(const TableInfo &table, DatabaseType type);
/// A script, which names in a comment what it leaves out. Throws where the answer is empty.
QString script(const QueryResult &answer, DatabaseType type);

}
