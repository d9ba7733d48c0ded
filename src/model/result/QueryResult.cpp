#include "model/result/QueryResult.h"

#include "platform/text/CountText.h"

StatementType detectStatementType(QStringView sql)
{
    using enum StatementType;
    static constexpr std::pair<QStringView, StatementType> beginnings[] {
        { u"SELECT", select },  { u"WITH", select }, { u"INSERT", insert }, { u"UPDATE", update },
        { u"DELETE", delete_ }, { u"CREATE", ddl },  { u"ALTER", ddl },     { u"DROP", ddl },
    };
    for (const auto &[word, type] : beginnings) {
        if (sql.trimmed().startsWith(word, Qt::CaseInsensitive))
            return type;
    }
    return other;
}

QString RowCounts::text() const
{
    if (!changed)
        return counted(returned, "row");
    return (returned == 0 ? counted(*changed, "row") : counted(returned, "row") + ", " + groupedDigits(*changed))
        + " changed";
}

QueryResult QueryResult::fromValues(QList<ColumnInfo> columns, const QList<QList<DatabaseValue>> &rows)
{
    for (int position = 0; position < columns.size(); ++position)
        columns[position].position = position;
    auto store = ResultRows::create(std::vector(columns.size(), ColumnFormat::tagged));
    for (const QList<DatabaseValue> &row : rows)
        store->append(row);
    return { std::move(columns), std::move(store), rows.size(), 0, StatementType::select };
}

std::optional<int> QueryResult::columnIndex(const QString &name) const
{
    const auto found = std::ranges::find(columns, name, &ColumnInfo::name);
    return found == columns.end() ? std::nullopt : std::optional(int(found - columns.begin()));
}
