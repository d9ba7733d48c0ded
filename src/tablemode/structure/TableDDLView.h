#pragma once

#include "model/SchemaInfo.h"
#include "ui/BNThemedView.h"

/// A table's `ddlText`, to read, select and copy.
class TableDDLView final : public BNThemedView {
    Q_OBJECT
public:
    explicit TableDDLView(const TableInfo &table, QWidget *parent = nullptr);
};
