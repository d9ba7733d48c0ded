#include "grid/GridContextMenu.h"

#include "ui/MenuItems.h"
#include "ui/look/Symbols.h"

/// Nothing else limits the width of a menu.
static QString menuText(const QString &text, const QMenu &menu)
{
    return plainTitle(menu.fontMetrics().elidedText(text, Qt::ElideRight, 480));
}

GridContextMenu::GridContextMenu(const std::optional<Cell> &cell, QWidget *parent) : QMenu(parent)
{
    setAttribute(Qt::WA_DeleteOnClose);
    if (!cell) {
        addAction("Auto-Fit Columns", this, &GridContextMenu::autoFitColumns);
        addAction("Reset Column Widths", this, &GridContextMenu::resetColumnWidths);
        return;
    }

    addEditing(*cell);
    addCopying();
    if (cell->canBringToLocal && !cell->isDeleted) {
        addSeparator();
        addAction(symbol("arrow.down.to.line"), "Bring to Local…", this, &GridContextMenu::bringToLocal);
    }
    addSeparator();
    addAction(symbol("square.and.arrow.up"), "Export Results...", this, &GridContextMenu::exportResults);
    if (cell->definition)
        addHints(*cell->definition);
}

void GridContextMenu::addEditing(const Cell &cell)
{
    if (cell.isDeleted) {
        addAction("Undo Delete Row", this, &GridContextMenu::undeleteRow);
        addSeparator();
    } else if (cell.isEditable) {
        addAction("Edit \"" + menuText(cell.columnName, *this) + '"', this, &GridContextMenu::edit);
        if (cell.isEdited)
            addAction("Undo Edit", this, &GridContextMenu::undoEdit);
        if (!cell.definition || cell.definition->isNullable)
            addAction(symbol("nosign"), "Set NULL", this, &GridContextMenu::setNull);
        addAction(symbol("trash"), "Delete Row", this, &GridContextMenu::deleteRow);
        addSeparator();
    }
}

void GridContextMenu::addCopying()
{
    QAction *copy = addAction("Copy Value", this, &GridContextMenu::copyValue);
    copy->setShortcut(QKeySequence(Qt::CTRL | Qt::Key_C));
    copy->setShortcutVisibleInContextMenu(true);

    QMenu *special = addMenu("Copy Special");
    for (const ExportFormat format : allCases<ExportFormat>())
        special->addAction("Copy as " + rawValue(format), this, [this, format] { emit copyResults(format); });
}

void GridContextMenu::addHints(const ColumnDefinition &definition)
{
    const auto addHint = [this](const QString &text) { addAction(menuText(text, *this))->setEnabled(false); };
    addSeparator();
    addHint(definition.name + ": " + definition.dataType + (definition.isNullable ? "?" : ""));
    if (definition.enumValues && !definition.enumValues->isEmpty())
        addHint('[' + definition.enumValues->join(" | ") + ']');
}
