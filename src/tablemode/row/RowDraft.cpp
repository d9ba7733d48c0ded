#include "tablemode/row/RowDraft.h"

/// SQLite reports every column of a result as text.
static QueryResult withDeclaredTypes(QueryResult page, const TableInfo &table)
{
    for (ColumnInfo &column : page.columns) {
        if (const ColumnDefinition *definition = table.column(column.name))
            column.dataType = definition->dataType;
    }
    return page;
}

RowDraft::RowDraft(TableInfo table, const QueryResult &page, qsizetype row, const SQLDatabaseEngine &engine)
    : m_table(std::move(table)),
      m_page(engine.databaseType() == DatabaseType::sqlite ? withDeclaredTypes(page, m_table) : page),
      m_row(row),
      m_unchanged(m_table, m_page, engine.databaseType(), !engine.isReadOnly())
{
}

std::optional<QString> RowDraft::whyNotEditable() const
{
    if (m_table.primaryKeyColumns().isEmpty())
        return "No primary key — editing disabled";
    return m_unchanged.whyNotEditable(m_row);
}

bool RowDraft::canEdit(int column) const
{
    return m_unchanged.canEditRow(m_row) && loadedValue(column).kind() != DatabaseValue::Kind::data;
}

QString RowDraft::text(int column) const
{
    return isChanged(column) ? m_changedTexts[column] : loadedValue(column).description();
}

void RowDraft::setText(int column, const QString &text)
{
    if (text == loadedValue(column).description())
        m_changedTexts.remove(column);
    else if (canEdit(column))
        m_changedTexts.insert(column, text);
}

DatabaseValue RowDraft::value(int column) const
{
    if (!isChanged(column))
        return loadedValue(column);
    const QString typed = m_changedTexts[column];
    return typed == "NULL" ? DatabaseValue::null() : DatabaseValue::parse(typed, columns()[column].dataType);
}

TransactionStatement RowDraft::updateStatement() const
{
    PendingChanges changes = m_unchanged;
    for (const int column : m_changedTexts.keys())
        changes.setValue(m_row, column, value(column));
    const QList<TransactionStatement> statements = changes.buildStatements();
    if (statements.isEmpty())
        throw MutationError("There is no change to save: the row already holds these values.");
    return statements.first();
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
