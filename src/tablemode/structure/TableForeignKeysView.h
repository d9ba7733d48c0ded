#pragma once

#include "model/SchemaInfo.h"
#include "tablemode/structure/SchemaListView.h"

/// A table's foreign keys, one row for each pair of columns.
class TableForeignKeysView final : public SchemaListView {
    Q_OBJECT
public:
    explicit TableForeignKeysView(const TableInfo &table, QWidget *parent = nullptr);
};
