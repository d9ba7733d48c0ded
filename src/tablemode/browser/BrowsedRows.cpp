#include "tablemode/browser/BrowsedRows.h"

BrowsedRows::BrowsedRows(const TableInfo &table, const QueryResult &page, qsizetype mostFirstRows)
    : m_page(page),
      m_firstRows(std::min(page.rows->count(), mostFirstRows)),
      m_keyColumns(table.primaryKeyColumns())
{
    for (qsizetype row = 0; row < m_firstRows; ++row)
        m_keys.insert(bytesOf(keyOf(page, row)));
}

QList<ColumnValue> BrowsedRows::keyOf(const QueryResult &result, qsizetype row) const
{
    QList<ColumnValue> key;
    for (int column = 0; column < result.columns.size(); ++column) {
        const QString &name = result.columns[column].name;
        if (m_keyColumns.isEmpty() || m_keyColumns.contains(name))
            key.append({ name, result.value(row, column) });
    }
    return key;
}

std::string BrowsedRows::bytesOf(const QList<ColumnValue> &key)
{
    std::string bytes;
    for (const ColumnValue &part : key) {
        std::string value;
        if (!part.value.isNull())
            appendTagged(value, part.value);
        bytes += std::to_string(value.size()) + ':' + value;
    }
    return bytes;
}

void BrowsedRows::include(const QueryResult &other)
{
    for (qsizetype row = 0; row < other.rows->count(); ++row) {
        if (m_keys.insert(bytesOf(keyOf(other, row))).second)
            m_further.append({ other, row });
    }
}

QList<QList<ColumnValue>> BrowsedRows::keysMissing(const QueryResult &earlier) const
{
    QList<QList<ColumnValue>> missing;
    for (qsizetype row = 0; row < earlier.rows->count() && !m_keyColumns.isEmpty(); ++row) {
        if (const QList<ColumnValue> key = keyOf(earlier, row); !m_keys.contains(bytesOf(key)))
            missing.append(key);
    }
    return missing;
}

QueryResult BrowsedRows::result() const
{
    QList<std::pair<QueryResult, qsizetype>> all;
    for (qsizetype row = 0; row < m_firstRows; ++row)
        all.append({ m_page, row });
    all += m_further;

    std::vector<ColumnFormat> formats;
    for (int column = 0; column < m_page.rows->columnCount(); ++column)
        formats.push_back(m_page.rows->format(column));
    const auto rows = ResultRows::create(formats);
    std::vector<std::string_view> cells(formats.size());
    for (const auto &[result, row] : std::as_const(all)) {
        for (int column = 0; column < int(cells.size()); ++column)
            cells[column] = result.rows->isNull(row, column) ? std::string_view() : result.rows->bytes(row, column);
        rows->append(cells);
    }
    QueryResult result = m_page;
    result.rows = rows;
    result.rowCount = rows->count();
    return result;
}
