#pragma once

#include "model/DatabaseType.h"

class QWidget;
struct TableInfo;

/// The views of one table, in the order in which they are offered.
enum class TableViewTab { data, structure, indexes, foreignKeys, ddl };

/// For every tab but `data`.
QWidget *makeStructureView(TableViewTab tab, const TableInfo &table, DatabaseType type);
