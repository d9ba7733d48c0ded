#pragma once

#include "grid/search/CellMatches.h"

#include <QCoroTask>
#include <QObject>

class BackgroundWork;
class DataGridModel;

/// The search of one grid: its query, its matches, and the one that the user is at.
class GridSearch final : public QObject {
    Q_OBJECT
public:
    enum class Mark { none, match, currentMatch };

    /// Follows the model: other rows, another order and edits are searched again, without a step to a match.
    GridSearch(const DataGridModel *model, QWidget *grid);

    /// An empty query ends the search.
    void search(const QString &query);
    /// To the next match or the one before. Gives its number, counted from 1; 0 without matches.
    qsizetype step(bool forward);

    Mark markOf(int position, int column) const;

signals:
    void changed(qsizetype total, qsizetype current);
    void steppedTo(int position, int column);

private:
    QCoro::Task<> findMatches(bool stepsToFirst);
    void setMatches(CellMatches matches);

    const DataGridModel *m_model;
    BackgroundWork *m_work;
    QString m_query;
    CellMatches m_matches;
    CellLocation m_current;
    qsizetype m_currentNumber = 0;
};
