#pragma once

#include "model/result/ResultRows.h"

#include <QList>

struct ColumnInfo {
    QString name;
    QString dataType;
    int position = 0;

    /// Unique within a result, also for two columns of one name.
    QString id() const { return QString::number(position) + '_' + name; }
    bool operator==(const ColumnInfo &) const = default;
};

struct CellLocation {
    qsizetype row = 0;
    int col = 0;

    auto operator<=>(const CellLocation &) const = default;
    friend size_t qHash(const CellLocation &cell, size_t seed) { return qHashMulti(seed, cell.row, cell.col); }
};

/// Stands for the number of changed rows where the server does not tell it.
constexpr qint64 unknownRowCount = -1;

/// Unknown if either of them is.
qint64 sumOfChanges(std::optional<qint64> before, qint64 added);

/// What the user must know of a statement that has succeeded: mostly what the server objects to, such as a text that it
/// cuts to fit its column.
struct ServerWarnings {
    qint64 count = 0;
    QString first;

    /// Our own, behind the server's.
    void add(const QString &own);
    /// "2 warnings: Data truncated for column 'name' at row 1". Empty without any.
    QString text() const;
    bool operator==(const ServerWarnings &) const = default;
};

/// What the user is told about the rows of a run.
struct RowCounts {
    qint64 returned = 0;
    std::optional<qint64> changed;
    ServerWarnings warnings {};

    /// "1 row", "194 rows changed", "3 rows, 194 changed", "changes not counted"; then come the warnings.
    QString text() const;
    /// For where there is room for one figure only.
    qint64 affected() const { return changed.value_or(returned); }
};

/// The result of one statement. Copies share the rows.
struct QueryResult {
    QList<ColumnInfo> columns;
    /// Never null.
    std::shared_ptr<const ResultRows> rows = ResultRows::create({});
    /// The number of rows; for a change, what the engine reports as changed. To walk the rows use `rows->count()`.
    qsizetype rowCount = 0;
    /// In seconds.
    double executionTime = 0;
    /// The rows that were inserted, updated or deleted; of a script that ran in one piece, those whose change stands.
    /// Nothing without such a statement; else it may be `unknownRowCount`.
    std::optional<qint64> changedRowCount;
    ServerWarnings warnings {};
    /// In which it ran, where one connection reaches several.
    QString database {};
    /// "new key 17": after an INSERT, for an agent whose next statement may run in another session.
    QString newKey {};

    /// A result made in memory. The columns get their positions here.
    static QueryResult fromValues(QList<ColumnInfo> columns, const QList<QList<DatabaseValue>> &rows,
                                  std::shared_ptr<const RowSource> source = {});

    DatabaseValue value(qsizetype row, int column) const { return rows->value(row, column); }
    RowCounts counts() const { return { rows->count(), changedRowCount, warnings }; }
    /// The first column of this name.
    std::optional<int> columnIndex(const QString &name) const;
};

struct SQLStatementResult {
    QString sql;
    QueryResult result;
    /// A later statement of the same script has rolled it back.
    bool isUndone = false;
};

// Of a whole script.
RowCounts totalCounts(const QList<SQLStatementResult> &results);
/// The last answer, with the time, the changes and the warnings of all.
QueryResult asOneResult(const QList<SQLStatementResult> &results);
