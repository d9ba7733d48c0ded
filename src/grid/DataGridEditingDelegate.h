#pragma once

#include "model/editing/PendingChanges.h"

#include <QObject>

/// The owner of a grid's uncommitted edits: the grid paints them, and hands over those of its context menu.
/// Rows are counted as PendingChanges counts them. After each of its calls the grid reloads its rows.
class DataGridEditingDelegate : public QObject {
public:
    using QObject::QObject;

    /// The edits of the result that the grid shows; nullptr while there is none.
    virtual const PendingChanges *pendingChanges() const = 0;

    virtual void setCellValue(qsizetype row, int column, const DatabaseValue &value) = 0;
    virtual void deleteRows(const QList<qsizetype> &rows) = 0;
    virtual void undeleteRow(qsizetype row) = 0;
};
