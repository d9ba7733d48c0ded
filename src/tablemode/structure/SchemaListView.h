#pragma once

#include "tablemode/structure/SchemaListCell.h"
#include "ui/look/BNThemedView.h"

/// A list that is only read: what the views of a table's columns, indexes and foreign keys have in common.
class SchemaListView : public BNThemedView {
    Q_OBJECT
public:
    struct Column {
        QString heading;
        /// Longer cells widen it, up to a limit.
        int width = 0;
        Qt::Alignment alignment = Qt::AlignLeft;
        /// It takes the room that the others leave.
        bool stretches = false;
    };
    /// One cell for each column.
    using Row = QList<SchemaListCell>;

protected:
    SchemaListView(const QList<Column> &columns, const QList<Row> &rows, const QString &title, QWidget *parent);
};
