#pragma once

#include "model/SchemaInfo.h"
#include "tablemode/structure/SchemaListView.h"

/// A table's columns, in the order given.
class TableStructureView final : public SchemaListView {
    Q_OBJECT
public:
    explicit TableStructureView(const QList<ColumnDefinition> &columns, QWidget *parent = nullptr);
};
