/*
 * Converts a query's outcome to the form that is kept, and a kept one back to a QueryResult, which
 * then carries neither warnings nor error.
 */
#include "model/cell/CellResult.h"

CellResult CellResult::from(const QueryResult &result)
{
    // The time comes in seconds, and the cast cuts off what is below a millisecond: 0.0129 becomes
    // 12.
    CellResult kept { .rows = result.rows,
                      .executedAt = currentTimestamp(),
                      .rowCount = result.rowCount,
                      .changedRowCount = result.changedRowCount,
                      .duration = qint64(result.executionTime * 1000) };
    if (result.warnings.count > 0) {
        kept.warningCount = result.warnings.count;
        kept.firstWarning = result.warnings.first;
    }
    for (const ColumnInfo &column : result.columns) {
        kept.columns.append(column.name);
        kept.columnTypes.append(column.dataType);
    }
    return kept;
}

CellResult CellResult::failure(const QString &message)
{
    return { .executedAt = currentTimestamp(), .error = message };
}

RowCounts CellResult::counts() const
{
    // For a statement that changed rows, the number of rows kept takes the place of the engine's
    // rowCount.
    return { changedRowCount ? rows->count() : rowCount,
             changedRowCount,
             { warningCount.value_or(0), firstWarning.value_or(QString()) } };
}

QueryResult CellResult::toQueryResult() const
{
    QueryResult result {
        .rows = rows, .rowCount = rowCount, .executionTime = double(duration) / 1000, .changedRowCount = changedRowCount
    };
    // Columns past the end of columnTypes get the type "unknown".
    for (int position = 0; position < columns.size(); ++position)
        result.columns.append({ columns[position], columnTypes.value(position, "unknown"), position });
    return result;
}
