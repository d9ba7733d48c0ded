#include "model/editing/PendingChanges.h"

/// A part of a key would find other rows too.
static QList<int> wholeKeyColumns(const TableInfo &table, const QueryResult &loaded)
{
    QList<int> columns;
    for (const QString &name : table.primaryKeyColumns()) {
        const auto column = loaded.columnIndex(name);
        if (!column)
            return {};
        columns.append(*column);
    }
    std::ranges::sort(columns);
    return columns;
}

PendingChanges::PendingChanges(TableInfo tableInfo, QueryResult loaded, DatabaseType databaseType, bool allowsWrites)
    : m_tableInfo(std::move(tableInfo)),
      m_loaded(std::move(loaded)),
      m_sqlBuilder(databaseType),
      m_allowsWrites(allowsWrites),
      m_primaryKeyColumns(wholeKeyColumns(m_tableInfo, m_loaded))
{
}

std::optional<QString> PendingChanges::whyNotEditable(qsizetype row) const
{
    if (isRowInserted(row))
        return std::nullopt;
    if (!m_allowsWrites)
        return "This connection is read-only.";
    if (m_tableInfo.isView())
        return "The rows of a view cannot be changed.";
    if (m_primaryKeyColumns.isEmpty())
        return m_tableInfo.primaryKeyColumns().isEmpty()
            ? "This table has no primary key, so its rows cannot be changed here."
            : "Not all columns of the primary key are loaded, so these rows cannot be changed.";
    if (row < 0 || row >= loadedRowCount())
        return "This row is not loaded.";
    if (std::ranges::any_of(m_primaryKeyColumns, [&](int column) { return m_loaded.rows->isNull(row, column); }))
        return "The primary key of this row holds NULL, so the row cannot be told from others.";
    if (isRowDeleted(row))
        return "This row is marked for deletion.";
    return std::nullopt;
}

QString PendingChanges::rowName(qsizetype row) const
{
    constexpr int mostCharacters = 40;
    QStringList parts;
    for (const int column : m_primaryKeyColumns) {
        const DatabaseValue part
            = isRowInserted(row) ? value(row, column).value_or(DatabaseValue()) : m_loaded.value(row, column);
        if (part.isNull())
            continue;
        const QString text = part.description().simplified();
        parts.append(columns()[column].name + " = "
                     + (text.size() > mostCharacters ? text.left(mostCharacters) + "…" : text));
    }
    return parts.join(", ");
}

std::optional<DatabaseValue> PendingChanges::value(qsizetype row, int column) const
{
    if (row < 0 || row >= rowCount() || column < 0 || column >= columns().size())
        return std::nullopt;
    if (const DatabaseValue *edited = edit(row, column))
        return *edited;
    return isRowInserted(row) ? DatabaseValue::null() : m_loaded.value(row, column);
}

bool PendingChanges::isCellModified(qsizetype row, int column) const { return isRowInserted(row) || edit(row, column); }

qsizetype PendingChanges::changeCount() const
{
    qsizetype count = m_insertedRows.size() + std::ssize(m_deletedRows);
    for (const auto &[row, edits] : m_editedRows)
        count += std::ssize(edits);
    return count;
}

QList<QList<ColumnValue>> PendingChanges::addedValues() const
{
    QList<QList<ColumnValue>> rows;
    for (const RowEdits &values : m_insertedRows)
        rows.append(named(values));
    return rows;
}

bool PendingChanges::setValue(qsizetype row, int column, DatabaseValue value)
{
    if (column < 0 || column >= columns().size() || !canEditRow(row))
        return false;
    const bool isInserted = isRowInserted(row);
    RowEdits &edits = isInserted ? m_insertedRows[row - loadedRowCount()] : m_editedRows[row];
    if (isInserted ? value.isNull() : value == m_loaded.value(row, column))
        edits.erase(column);
    else
        edits[column] = std::move(value);
    if (edits.empty())
        m_editedRows.erase(row);
    return true;
}

std::optional<qsizetype> PendingChanges::addRow()
{
    if (!canAddRows())
        return std::nullopt;
    m_insertedRows.emplaceBack();
    return rowCount() - 1;
}

void PendingChanges::deleteRows(const QList<qsizetype> &rows)
{
    // From the last to the first, because removing an added row moves those after it.
    for (const qsizetype row : std::set<qsizetype, std::greater<>>(rows.begin(), rows.end())) {
        if (isRowInserted(row)) {
            m_insertedRows.removeAt(row - loadedRowCount());
        } else if (canEditRow(row)) {
            m_deletedRows.insert(row);
            m_editedRows.erase(row);
        }
    }
}

void PendingChanges::clear()
{
    m_editedRows.clear();
    m_insertedRows.clear();
    m_deletedRows.clear();
}

QList<QList<ColumnValue>> PendingChanges::valuesOfChangedRows() const
{
    QList<QList<ColumnValue>> found;
    for (const qsizetype row : m_deletedRows)
        found.append(keyValues(row));
    for (const auto &[row, edits] : m_editedRows)
        found.append(keyValues(row));
    found.append(addedValues());
    found.removeIf([](const QList<ColumnValue> &values) { return values.isEmpty(); });
    return found;
}

QList<TransactionStatement> PendingChanges::buildStatements() const
{
    QList<TransactionStatement> statements;
    for (const qsizetype row : m_deletedRows)
        statements.append({ m_sqlBuilder.deleteStatement(m_tableInfo, keyValues(row)), 1, {}, "Row " + rowName(row) });
    for (const auto &[row, edits] : m_editedRows) {
        const QList<ColumnValue> key = keyValues(row);
        OverwrittenCells overwritten;
        QStringList editedColumns;
        for (const auto &[column, value] : edits) {
            editedColumns.append(columns()[column].name);
            overwritten.values.append({ m_loaded.value(row, column), value });
        }
        overwritten.query = m_sqlBuilder.lockingQuery(m_tableInfo, editedColumns, key);
        statements.append(
            { m_sqlBuilder.updateStatement(m_tableInfo, named(edits), key), 1, overwritten, "Row " + rowName(row) });
    }
    // No count is expected here: a trigger may put the row into another table.
    for (qsizetype number = 0; number < m_insertedRows.size(); ++number) {
        const QString key = rowName(loadedRowCount() + number);
        statements.append({ m_sqlBuilder.insertStatement(m_tableInfo, named(m_insertedRows[number])),
                            std::nullopt,
                            {},
                            "New row " + (key.isEmpty() ? QString::number(number + 1) : key) });
    }
    return statements;
}

const DatabaseValue *PendingChanges::edit(qsizetype row, int column) const
{
    const auto find = [](const auto &map, auto key) {
        const auto found = map.find(key);
        return found == map.end() ? nullptr : &found->second;
    };
    const RowEdits *edits = isRowInserted(row) ? &m_insertedRows[row - loadedRowCount()] : find(m_editedRows, row);
    return edits ? find(*edits, column) : nullptr;
}

QList<ColumnValue> PendingChanges::named(const RowEdits &edits) const
{
    QList<ColumnValue> values;
    for (const auto &[column, value] : edits)
        values.append({ columns()[column].name, value });
    return values;
}

QList<ColumnValue> PendingChanges::keyValues(qsizetype row) const
{
    QList<ColumnValue> key;
    for (const int column : m_primaryKeyColumns)
        key.append({ columns()[column].name, m_loaded.value(row, column) });
    return key;
}
