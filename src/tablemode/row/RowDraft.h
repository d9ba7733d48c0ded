#pragma once

#include "model/SnapshotRoot.h"
#include "model/editing/ForeignKeyNavigation.h"
#include "model/editing/PendingChanges.h"
#include "tablemode/CellEditInfo.h"

#include <QMap>

/// One row as it was shown, and the texts typed over it. It keeps its own table and values, so whatever the grid
/// shows later, all that is done with it concerns this row.
class RowDraft {
public:
    RowDraft(TableInfo table, const QueryResult &page, qsizetype row, const SQLDatabaseEngine &engine);

    const TableInfo &table() const { return m_table; }
    const QList<ColumnInfo> &columns() const { return m_page.columns; }
    /// The rows among which it was shown, and its place there.
    const QueryResult &page() const { return m_page; }
    qsizetype row() const { return m_row; }
    /// This row alone, as it was before it was saved or read anew last. It may have had another key.
    const QueryResult &formerRow() const { return m_formerRow; }
    /// The same row of the table, whatever else it holds by now. Never for one without a key.
    bool isSameRow(const RowDraft &other) const;
    /// By its key: "id = 2". Empty for a row without one.
    QString name() const { return m_unchanged.rowName(m_row); }
    const DatabaseValue &loadedValue(int column) const { return cell(column).currentValue; }
    /// With the loaded value.
    const CellEditInfo &cell(int column) const;

    std::optional<QString> whyNotEditable() const;
    bool canEdit(int column) const;

    QString text(int column) const;
    /// The loaded value's own text takes the change back.
    void setText(int column, const QString &text);
    bool hasTexts() const { return !m_changedTexts.isEmpty(); }
    void discardTexts() { m_changedTexts.clear(); }
    /// Whether the text stands for NULL, and not for the word.
    bool isNull(int column) const;
    /// Not by "f" over false, which is the same value.
    bool isChanged(int column) const { return m_changedTexts.contains(column) && value(column) != loadedValue(column); }
    bool hasChanges() const
    {
        return std::ranges::any_of(m_changedTexts.keys(), [this](int column) { return isChanged(column); });
    }

    /// Of this row alone. Throws MutationError for a value that would be stored otherwise.
    PendingChanges changes() const;
    /// The row as the table holds it once `saved` is, with what was typed after `sent`. If a trigger has taken the row away,
    /// as it was loaded.
    RowDraft onceSaved(const RowDraft &sent, PendingChanges saved) const;
    /// With the values that `refused` has read anew, beside what was typed. What others have changed refuses no further save.
    RowDraft onceRefused(PendingChanges refused) const;
    /// Where the column points to, with what was typed.
    std::optional<ForeignKeyNavigation> navigation(int column) const;
    /// Nothing unless the whole primary key is loaded.
    std::optional<SnapshotRoot> snapshotRoot() const;

private:
    DatabaseValue value(int column) const;
    void load(PendingChanges unchanged);

    TableInfo m_table;
    QueryResult m_page;
    qsizetype m_row;
    QueryResult m_formerRow;
    DatabaseType m_databaseType;
    /// Stays without changes; it knows the rules for editing.
    PendingChanges m_unchanged;
    QMap<int, QString> m_changedTexts;
    /// Those asked for so far. A value may be long, and its place in the panel asks for it many times.
    mutable std::map<int, CellEditInfo> m_cells;
};
