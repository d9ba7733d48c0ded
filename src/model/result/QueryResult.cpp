/*
 * Puts row counts and warnings into words, makes results in memory, and folds the results of a
 * script into one. Counts flow from each statement into `totalCounts`, and `asOneResult` lays the
 * totals over a copy of the last result. An unknown number of changes is a negative marker, so it
 * has to be tested before any sum.
 */
#include "model/result/QueryResult.h"

#include "model/result/LastResult.h"

void ServerWarnings::add(const QString &own)
{
    ++count;
    // After adding "a" and "b", `first` is "a; b" and the text is "2 warnings: a; b".
    first += (first.isEmpty() ? "" : "; ") + own;
}

QString ServerWarnings::text() const
{
    if (count == 0)
        return {};
    return counted(count, "warning") + (first.isEmpty() ? "" : ": " + first);
}

QString RowCounts::text() const
{
    // The inner object has no warnings, so this calls itself only once.
    if (warnings.count > 0)
        return RowCounts { returned, changed }.text() + ", " + warnings.text();
    // No value means that no statement changes rows, which is not the same as 0 changed.
    if (!changed)
        return counted(returned, "row");
    if (returned == 0)
        return changed == unknownRowCount ? "changes not counted" : counted(*changed, "row") + " changed";
    return counted(returned, "row") + ", "
        + (changed == unknownRowCount ? "changes not counted" : groupedDigits(*changed) + " changed");
}

QueryResult QueryResult::fromValues(QList<ColumnInfo> columns, const QList<QList<DatabaseValue>> &rows,
                                    std::shared_ptr<const RowSource> source)
{
    // Column ids are made from the positions, so those the caller set are overwritten.
    for (int position = 0; position < columns.size(); ++position)
        columns[position].position = position;
    auto store = ResultRows::create(std::vector(columns.size(), ColumnFormat::tagged));
    for (const QList<DatabaseValue> &row : rows)
        store->append(row);
    // Nobody else holds the store yet, as `setSource` demands; it leaves here as const.
    store->setSource(std::move(source));
    return { std::move(columns), std::move(store), rows.size() };
}

std::optional<int> QueryResult::columnIndex(const QString &name) const
{
    const auto found = std::ranges::find(columns, name, &ColumnInfo::name);
    return found == columns.end() ? std::nullopt : std::optional(int(found - columns.begin()));
}

qint64 sumOfChanges(std::optional<qint64> before, qint64 added)
{
    // Without the test, 5 and the marker -1 would add up to 4. A missing `before` counts as 0.
    return before == unknownRowCount || added == unknownRowCount ? unknownRowCount : before.value_or(0) + added;
}

RowCounts totalCounts(const QList<SQLStatementResult> &results)
{
    RowCounts total;
    for (const auto &[sql, result, isUndone] : results) {
        const RowCounts counts = result.counts();
        total.returned += counts.returned;
        total.warnings.count += counts.warnings.count;
        if (total.warnings.first.isEmpty())
            total.warnings.first = counts.warnings.first;
        // An undone statement adds 0 even if its own count is unknown: 5 changed and 3 undone make
        // 5. If it is the only one, the total is 0, not missing.
        if (counts.changed)
            total.changed = sumOfChanges(total.changed, isUndone ? 0 : *counts.changed);
    }
    return total;
}

QueryResult asOneResult(const QList<SQLStatementResult> &results)
{
    // `results` must not be empty. The rows, columns, database and new key are those of the last
    // statement.
    QueryResult whole = results.last().result;
    // The copy brings the time of the last statement, which the loop adds again.
    whole.executionTime = 0;
    for (const SQLStatementResult &statement : results)
        whole.executionTime += statement.result.executionTime;
    const RowCounts total = totalCounts(results);
    whole.changedRowCount = total.changed;
    whole.warnings = total.warnings;
    // Has to follow the assignment of the warnings, which would overwrite the note.
    noteHiddenResults(whole, std::ranges::count_if(results, [](const SQLStatementResult &statement) {
                          return !statement.result.columns.isEmpty();
                      }));
    return whole;
}
