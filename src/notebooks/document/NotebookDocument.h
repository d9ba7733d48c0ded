#pragma once

#include "model/cell/CellResult.h"
#include "model/cell/ChartConfig.h"

enum class CellType { sql, markdown, mongoShell };
constexpr auto rawValues(CellType) { return std::array { "sql", "markdown", "mongoShell" }; }

struct NotebookCell {
    QString id;
    CellType type = CellType::sql;
    QString source;
    std::optional<Timestamp> sourceModifiedAt;
    std::optional<CellResult> result;
    std::optional<ChartConfig> chart;

    /// With a fresh id, and the text that a new cell of its kind begins with.
    static NotebookCell make(CellType type);
    static QString freshId();

    /// The text has changed since its result was made.
    bool isStale() const { return result && sourceModifiedAt && *sourceModifiedAt > result->executedAt; }
    /// There may be more rows than the result has, as MongoDB's `find` gives a hundred. For a cell with a result.
    bool isCutByEngine() const;
    /// When and where its result was made, which may be long before the others. For a cell with a result.
    QString runText() const;
    /// "39 rows", or "first 100 rows" when there may be more. For a cell with a result.
    QString countsText() const;
};

/// Where a cell ran last, or its database was chosen.
struct NotebookConnection {
    QString id;
    /// Its name.
    std::optional<QString> source;
    /// Where MongoDB cells run.
    std::optional<QString> database;
};

/// Only carried along.
struct NotebookORM {
    QString type;
    QString schemaPath;
};

/// Cheap to copy, since results are shared; a copy may go to another thread.
struct NotebookDocument {
    qint64 version = 1;
    std::optional<NotebookConnection> connection;
    QList<NotebookCell> cells;
    std::optional<NotebookORM> orm;
    Timestamp createdAt = currentTimestamp();
    Timestamp updatedAt = createdAt;

    /// -1 when there is no such cell.
    qsizetype indexOf(const QString &cellId) const;
    /// Empty while none is chosen.
    QString database() const { return connection ? connection->database.value_or("") : QString(); }
    /// The connections that the results come from, by name; without results the notebook's own.
    QStringList sources() const;
};

/// The form of a notebook's dates: "2026-01-31T09:05:00Z".
QString notebookDateText(Timestamp time);
