#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"
#include "ui/look/BNThemedView.h"

/// A table's `ddlText`, to read, select and copy.
class TableDDLView final : public BNThemedView {
    Q_OBJECT
public:
    TableDDLView(const TableInfo &table, DatabaseType type, QWidget *parent = nullptr);
};
