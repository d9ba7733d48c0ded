#pragma once

#include "model/SchemaInfo.h"
#include "model/export/ResultExport.h"

#include <QMenu>

/// The menu of a grid, made for one opening. It only says what was chosen.
class GridContextMenu final : public QMenu {
    Q_OBJECT
public:
    struct Cell {
        QString columnName;
        bool isEditable = false;
        bool isEdited = false;
        bool isDeleted = false;
        bool canBringToLocal = false;
        /// Only in grids that edit.
        std::optional<ColumnDefinition> definition;
    };

    /// Without a cell it is the menu of the header and of the space around the rows.
    GridContextMenu(const std::optional<Cell> &cell, QWidget *parent);

signals:
    void autoFitColumns();
    void resetColumnWidths();
    void edit();
    void undoEdit();
    void setNull();
    void deleteRow();
    void undeleteRow();
    void copyValue();
    void copyResults(ExportFormat format);
    void bringToLocal();
    void exportResults();

private:
    void addEditing(const Cell &cell);
    void addCopying();
    void addHints(const ColumnDefinition &definition);
};
