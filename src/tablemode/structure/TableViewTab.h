#pragma once

#include "model/DatabaseType.h"

#include <memory>

class QWidget;
class SQLDatabaseEngine;
struct TableInfo;

/// The views of one table, in the order in which they are offered.
enum class TableViewTab { data, structure, indexes, foreignKeys, ddl };

/// For every tab but `data`. `engine` may be null.
QWidget *makeStructureView(TableViewTab tab, const TableInfo &table, DatabaseType type,
                           std::shared_ptr<SQLDatabaseEngine> engine);
