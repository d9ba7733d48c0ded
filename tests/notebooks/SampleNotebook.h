/*
 * Builds cells and result tables for the notebook tests. The table's values name their own row and
 * column, so a test can tell from exported text which part was kept.
 */
#pragma once

#include "notebooks/document/NotebookDocument.h"

inline NotebookCell cellOf(CellType type, const QString &source, std::optional<CellResult> result = {})
{
    return { .id = NotebookCell::freshId(), .type = type, .source = source, .result = std::move(result) };
}

/// Column N is named "colN"; a value reads "rROWcCOLUMN".
inline CellResult tableOf(int rowCount, int columnCount)
{
    QList<ColumnInfo> columns;
    // Rows are created empty first because the loop fills them column by column.
    QList<QList<DatabaseValue>> rows(rowCount);
    for (int column = 1; column <= columnCount; ++column) {
        columns.append({ QString("col%1").arg(column), "text" });
        for (int row = 1; row <= rowCount; ++row)
            rows[row - 1].append(DatabaseValue::text(QString("r%1c%2").arg(row).arg(column)));
    }
    return CellResult::from(QueryResult::fromValues(columns, rows));
}
