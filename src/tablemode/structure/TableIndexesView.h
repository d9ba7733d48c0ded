#pragma once

#include "model/SchemaInfo.h"
#include "tablemode/structure/SchemaListView.h"

/// A table's indexes, in the order given.
class TableIndexesView final : public SchemaListView {
    Q_OBJECT
public:
    explicit TableIndexesView(const QList<IndexInfo> &indexes, QWidget *parent = nullptr);
};
