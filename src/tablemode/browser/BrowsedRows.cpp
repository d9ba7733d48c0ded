#include "tablemode/browser/BrowsedRows.h"

static std::shared_ptr<ResultRows> emptyLike(const ResultRows &rows)
{
    std::vector<ColumnFormat> formats;
    for (int column = 0; column < rows.columnCount(); ++column)
        formats.push_back(rows.format(column));
    return ResultRows::create(formats);
}

BrowsedRows::BrowsedRows(const TableInfo &table, const QueryResult &page, qsizetype mostFirstRows)
    : m_result(page),
      m_rows(emptyLike(*page.rows)),
      m_firstRows(std::min(page.rows->count(), mostFirstRows))
{
    for (qsizetype row = 0; row < m_firstRows; ++row)
        append(*page.rows, row);
    m_result.rows = m_rows;
    const QStringList key = table.primaryKeyColumns();
    for (int column = 0; column < page.columns.size(); ++column) {
        if (key.isEmpty() || key.contains(page.columns[column].name))
            m_keyColumns.append(column);
    }
}

qsizetype BrowsedRows::include(const QueryResult &other, qsizetype row)
{
    for (qsizetype place = 0; place < m_rows->count(); ++place) {
        if (std::ranges::all_of(m_keyColumns, [&](int column) {
                return m_rows->isNull(place, column) == other.rows->isNull(row, column)
                    && m_rows->bytes(place, column) == other.rows->bytes(row, column);
            }))
            return place;
    }
    append(*other.rows, row);
    return m_rows->count() - 1;
}

QList<QList<ColumnValue>> BrowsedRows::keysBeyond() const
{
    QList<QList<ColumnValue>> keys;
    for (qsizetype row = m_firstRows; row < m_rows->count(); ++row) {
        QList<ColumnValue> key;
        for (const int column : m_keyColumns)
            key.append({ m_result.columns[column].name, m_rows->value(row, column) });
        keys.append(key);
    }
    return keys;
}

void BrowsedRows::append(const ResultRows &rows, qsizetype row)
{
    std::vector<std::string_view> cells(rows.columnCount());
    for (int column = 0; column < rows.columnCount(); ++column)
        cells[column] = rows.isNull(row, column) ? std::string_view() : rows.bytes(row, column);
    m_rows->append(cells);
    m_result.rowCount = m_rows->count();
}
