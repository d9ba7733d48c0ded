#include "tablemode/browser/BrowsedRows.h"

#include "model/engine/SessionWork.h"
#include "platform/waiting/Await.h"
#include "tablemode/browser/DataTabCoordinator.h"

BrowsedRows::BrowsedRows(const TableInfo &table, const QueryResult &page, qsizetype mostFirstRows)
    : m_table(table),
      m_page(page),
      m_keyColumns(table.primaryKeyColumns())
{
    for (qsizetype row = 0; row < std::min(page.rows->count(), mostFirstRows); ++row) {
        m_keys.insert(bytesOf(keyOf(page, row)));
        m_rows.append({ page, row });
    }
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
            m_rows.append({ other, row });
    }
}

void BrowsedRows::keepOrderOf(const QueryResult &earlier)
{
    if (m_keyColumns.isEmpty())
        return;
    std::map<std::string, qsizetype> places;
    QList<qsizetype> freePlaces;
    for (qsizetype row = 0; row < earlier.rows->count(); ++row) {
        const std::string key = bytesOf(keyOf(earlier, row));
        if (m_keys.contains(key))
            places[key] = row;
        else
            freePlaces.append(row);
    }
    // What has come, and be it only by a new key, lies where something has gone, so that no other row moves.
    for (const auto &[result, row] : m_rows) {
        if (!freePlaces.isEmpty() && places.try_emplace(bytesOf(keyOf(result, row)), freePlaces.first()).second)
            freePlaces.removeFirst();
    }
    std::ranges::stable_sort(m_rows, {}, [&](const auto &row) {
        const auto place = places.find(bytesOf(keyOf(row.first, row.second)));
        return place == places.end() ? earlier.rows->count() : place->second;
    });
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

QCoro::Task<QueryResult> BrowsedRows::inPlacesOf(QueryResult shown, BrowsedRows rows,
                                                 std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop)
{
    if (const QList<QList<ColumnValue>> missing = rows.keysMissing(shown); !missing.isEmpty()) {
        constexpr qsizetype mostConditions = 500; // SQLite takes a thousand
        const SQLMutationBuilder builder(engine->databaseType());
        QStringList conditions;
        for (const QList<ColumnValue> &key : missing.last(std::min(missing.size(), mostConditions)))
            conditions.append(builder.keyCondition(rows.m_table, key));
        const QString sql
            = selectAllStatement(rows.m_table, engine->databaseType()) + " WHERE (" + conditions.join(") OR (") + ')';
        const auto fetch = [&] { return engine->executeOwnQuery(sql, stop); };
        rows.include(co_await asTask(engine->work().requestForUser(fetch, RequestOwner::view)));
    }
    rows.keepOrderOf(shown);
    co_return rows.result();
}

QueryResult BrowsedRows::result() const
{
    const auto isInPlace
        = [&](const auto &row) { return row.first.rows == m_page.rows && row.second == &row - m_rows.constData(); };
    if (m_rows.size() == m_page.rows->count() && std::ranges::all_of(m_rows, isInPlace))
        return m_page;
    std::vector<ColumnFormat> formats;
    for (int column = 0; column < m_page.rows->columnCount(); ++column)
        formats.push_back(m_page.rows->format(column));
    const auto rows = ResultRows::create(formats);
    std::vector<std::string_view> cells(formats.size());
    for (const auto &[result, row] : m_rows) {
        for (int column = 0; column < int(cells.size()); ++column)
            cells[column] = result.rows->isNull(row, column) ? std::string_view() : result.rows->bytes(row, column);
        rows->append(cells);
    }
    QueryResult result = m_page;
    result.rows = rows;
    result.rowCount = rows->count();
    return result;
}
