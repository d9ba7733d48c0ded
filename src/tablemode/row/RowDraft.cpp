/*
 * Keeps one loaded row together with the texts typed over it, by column. Reading goes through
 * text() and value(), which prefer a typed text to the loaded value; changes() turns the texts
 * into a PendingChanges to send. After a save or a refusal, onceSaved and onceRefused return a new
 * draft: load() swaps the values beneath, then the texts still wanted are set again.
 */
#include "tablemode/row/RowDraft.h"

#include "model/export/ResultExport.h"

// m_unchanged is built from the members, as the table parameter has been moved from. This relies
// on m_table, m_page and m_databaseType being declared before it.
RowDraft::RowDraft(TableInfo table, const QueryResult &page, qsizetype row, const SQLDatabaseEngine &engine)
    : m_table(std::move(table)),
      m_page(page),
      m_row(row),
      m_databaseType(engine.databaseType()),
      m_unchanged(m_table, m_page, m_databaseType, !engine.isReadOnly())
{
}

bool RowDraft::isSameRow(const RowDraft &other) const
{
    // Compares the loaded keys, so a key typed over but not saved does not make it another row.
    const auto key = snapshotRoot();
    return key && key == other.snapshotRoot();
}

const CellEditInfo &RowDraft::cell(int column) const
{
    const auto known = m_cells.find(column);
    // References into a std::map survive later insertions, so a returned cell stays valid until
    // load() clears the map.
    return known != m_cells.end()
        ? known->second
        : m_cells.emplace(column, CellEditInfo::of(m_unchanged, m_row, column, m_databaseType)).first->second;
}

std::optional<QString> RowDraft::whyNotEditable() const
{
    if (m_table.primaryKeyColumns().isEmpty())
        return "No primary key — editing disabled";
    return m_unchanged.whyNotEditable(m_row);
}

bool RowDraft::canEdit(int column) const { return m_unchanged.canEditRow(m_row) && !cell(column).whyNotTypable(); }

QString RowDraft::text(int column) const
{
    if (m_changedTexts.contains(column))
        return m_changedTexts[column];
    return canEdit(column) ? wholeText(loadedValue(column)) : loadedValue(column).description();
}

void RowDraft::setText(int column, const QString &text)
{
    const DatabaseValue &loaded = loadedValue(column);
    // A text equal to the loaded one is removed and not stored, so typing "5" over 3 and then "3"
    // again leaves no change.
    if (text == wholeText(loaded) || (loaded.isNull() && cell(column).meansNull(text)))
        m_changedTexts.remove(column);
    else if (canEdit(column))
        m_changedTexts.insert(column, text);
}

bool RowDraft::isNull(int column) const
{
    return m_changedTexts.contains(column) ? value(column).isNull() : m_page.rows->isNull(m_row, column);
}

DatabaseValue RowDraft::value(int column) const
{
    return m_changedTexts.contains(column) ? cell(column).valueOfText(m_changedTexts[column]) : loadedValue(column);
}

PendingChanges RowDraft::changes() const
{
    // Works on a copy, so a throw halfway leaves the draft as it was.
    PendingChanges changes = m_unchanged;
    for (const int column : m_changedTexts.keys()) {
        if (const auto reason = cell(column).whyNotStorable(value(column)))
            throw MutationError(*reason);
        changes.setValue(m_row, column, value(column));
    }
    return changes;
}

RowDraft RowDraft::onceSaved(const RowDraft &sent, PendingChanges saved) const
{
    saved.noteSaved();
    RowDraft now = *this;
    now.m_changedTexts.clear();
    if (saved.loadedRowCount() < m_page.rows->count())
        return now;
    now.load(std::move(saved));
    // Keys of both drafts are needed. If "5" was sent over 3 and "3" typed again meanwhile, this
    // draft holds no text for the column, yet 3 must now become a change over the stored 5.
    for (const int column : m_changedTexts.keys() + sent.m_changedTexts.keys()) {
        if (text(column) != sent.text(column))
            now.setText(column, text(column));
    }
    return now;
}

RowDraft RowDraft::onceRefused(PendingChanges refused) const
{
    refused.clear();
    RowDraft now = *this;
    now.load(std::move(refused));
    // setText compares with the new values: a typed "7" is no change any more if somebody else has
    // stored 7.
    for (const int column : m_changedTexts.keys())
        now.setText(column, m_changedTexts[column]);
    return now;
}

void RowDraft::load(PendingChanges unchanged)
{
    // Must come first, as it reads the old page. The cached cells go last, since they hold the old
    // values; m_row keeps its place in the new page.
    m_formerRow = QueryResult::fromValues(columns(), { m_page.rows->values(m_row) });
    m_page = unchanged.loaded();
    m_unchanged = std::move(unchanged);
    m_cells.clear();
}

std::optional<ForeignKeyNavigation> RowDraft::navigation(int column) const
{
    return ForeignKeyNavigation::resolve(m_table, columns()[column].name, [this](const QString &name) {
        const auto index = m_page.columnIndex(name);
        return index ? value(*index) : DatabaseValue::null();
    });
}

std::optional<SnapshotRoot> RowDraft::snapshotRoot() const
{
    QList<ColumnDefinition> key = m_table.columns;
    key.removeIf([](const ColumnDefinition &column) { return !column.isPrimaryKey; });
    // In the order of position, so that equal keys give equal predicates.
    std::ranges::stable_sort(key, {}, &ColumnDefinition::position);

    SnapshotRoot root { { m_table.schema, m_table.name } };
    for (const ColumnDefinition &column : std::as_const(key)) {
        const auto index = m_page.columnIndex(column.name);
        if (!index)
            return std::nullopt;
        root.predicates.append({ column.name, loadedValue(*index) });
    }
    return key.isEmpty() ? std::nullopt : std::optional(root);
}
