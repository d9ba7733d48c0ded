/*
 * Puts a DataGridViewController with four known rows in an active window and offers helpers that
 * send it simulated mouse events and read back what its table shows. A row and column go through
 * cellRect into the grid's coordinates and from there into the viewport's, where the events land.
 * A test that edits calls startEditing first, which puts a PeopleEditor between the grid and the
 * pending changes.
 */
#pragma once

#include "grid/DataGridEditingDelegate.h"
#include "grid/DataGridViewController.h"
#include "support/EndlessResult.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QHeaderView>
#include <QMenu>
#include <QTableView>

/// The simplest owner of edits.
class PeopleEditor final : public DataGridEditingDelegate {
public:
    PeopleEditor(const TableInfo &table, const QueryResult &loaded)
        : changes(table, loaded, DatabaseType::postgresql, true)
    {
    }

    const PendingChanges *pendingChanges() const override { return &changes; }
    void setCellValue(qsizetype row, int column, const DatabaseValue &value) override
    {
        changes.setValue(row, column, value);
    }
    void deleteRows(const QList<qsizetype> &rows) override { changes.deleteRows(rows); }
    void undeleteRow(qsizetype row) override { changes.undeleteRow(row); }

    // Public, so that a test can change values directly as well as through the grid.
    PendingChanges changes;
};

/// A grid on screen that shows four people, and what a user can do with it.
class GridTest : public testing::Test {
protected:
    using V = DatabaseValue;

    static QueryResult people()
    {
        // Two rows share a mood, one has none and one name starts in lower case, which gives
        // sorting a tie, a NULL and a question of case. Indexes start at 0 but ids at 1: row 2 is
        // Aiko with id 3.
        return QueryResult::fromValues({ { "id", "int4" }, { "name", "text" }, { "mood", "text" } },
                                       { { V::integer(1), V::text("Noor"), V::text("glad") },
                                         { V::integer(2), V::text("emil"), V::null() },
                                         { V::integer(3), V::text("Aiko"), V::text("sad") },
                                         { V::integer(4), V::text("Mina"), V::text("glad") } });
    }

    GridTest()
    {
        grid.showResult(people(), "SELECT *\nFROM people");
        showAndActivate(&grid, 900, 360);
    }

    PendingChanges &startEditing()
    {
        TableInfo info { .name = "people", .schema = "public" };
        info.columns = { { .name = "id", .dataType = "integer", .isNullable = false, .isPrimaryKey = true },
                         { .name = "name", .dataType = "character varying", .isNullable = false },
                         { .name = "mood", .dataType = "mood", .enumValues = QStringList { "glad", "sad" } } };
        // Built on the result that the grid already holds, so that row indexes mean the same in
        // both. The returned reference points into the optional and ends with editor.reset() or
        // another call.
        editor.emplace(info, *grid.queryResult());
        grid.setColumnDefinitions(info.columns);
        grid.setEditingDelegate(&*editor);
        return editor->changes;
    }

    /// From top to bottom, joined by commas.
    QString shownColumn(int column) const
    {
        QStringList texts;
        for (int position = 0; position < table->model()->rowCount(); ++position)
            texts.append(table->model()->index(position, column).data().toString());
        return texts.join(',');
    }
    bool comesToShow(int column, const QString &texts) const
    {
        // Sorting finishes in the background, so the table is polled instead of read once.
        return eventually([&] { return shownColumn(column) == texts; });
    }

    QPoint centreOf(qsizetype row, int column) const
    {
        return table->viewport()->mapFrom(&grid, grid.cellRect(row, column).center());
    }
    void click(qsizetype row, int column, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mouseClick(table->viewport(), Qt::LeftButton, modifiers, centreOf(row, column));
    }
    void doubleClick(qsizetype row, int column)
    {
        click(row, column);
        QTest::mouseDClick(table->viewport(), Qt::LeftButton, {}, centreOf(row, column));
    }
    void clickHeader(int column)
    {
        // A click 30 pixels in stays clear of the section's edge, where a QHeaderView starts a
        // resize instead.
        QTest::mouseClick(header->viewport(), Qt::LeftButton, {}, { header->sectionViewportPosition(column) + 30, 10 });
    }

    /// The colour of a cell beside its text.
    QColor groundOf(qsizetype row, int column)
    {
        return grid.grab().toImage().pixelColor(grid.cellRect(row, column).topLeft() + QPoint(3, 3));
    }

    QMenu *openMenu(qsizetype row, int column) { return openContextMenu(table->viewport(), centreOf(row, column)); }

    // Declared before the grid, and so destroyed after it, because the grid is given its address.
    std::optional<PeopleEditor> editor;
    DataGridViewController grid;
    // Initialisers run in order of declaration: the table is looked up in the finished grid, and
    // the header in the table.
    QTableView *table = grid.findChild<QTableView *>();
    QHeaderView *header = table->horizontalHeader();
};
