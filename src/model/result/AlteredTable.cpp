#include "model/result/AlteredTable.h"

QueryResult underColumns(const QList<ColumnInfo> &before, const QueryResult &now)
{
    if (std::ranges::equal(before, now.columns, {}, &ColumnInfo::name, &ColumnInfo::name))
        return now;
    QList<std::optional<int>> places;
    std::vector<ColumnFormat> formats;
    for (const ColumnInfo &column : before) {
        places.append(now.columnIndex(column.name));
        formats.push_back(places.last() ? now.rows->format(*places.last()) : ColumnFormat::text);
    }
    const auto rows = ResultRows::create(formats);
    std::vector<std::string_view> cells(formats.size());
    for (qsizetype row = 0; row < now.rows->count(); ++row) {
        std::ranges::transform(places, cells.begin(), [&](std::optional<int> place) {
            return !place || now.rows->isNull(row, *place) ? std::string_view() : now.rows->bytes(row, *place);
        });
        rows->append(cells);
    }
    QueryResult result = now;
    result.columns = before;
    result.rows = rows;
    return result;
}
