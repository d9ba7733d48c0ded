#pragma once

#include "grid/sorting/RowOrder.h"

#include <QCoroTask>
#include <QObject>

class BackgroundWork;
class DataGridModel;

/// The sort keys that the user has clicked together, and the sorting of the loaded rows by them.
class GridSorting final : public QObject {
    Q_OBJECT
public:
    GridSorting(DataGridModel *model, QWidget *grid);

    /// The first is the most significant.
    const QList<SortKey> &keys() const { return m_keys; }
    QList<ColumnSort> columnSorts() const;

    /// Puts the column first, ascending, or turns it when it is first already. The others stay behind it.
    void pick(const ColumnInfo &column);
    void forgetKeys();

    /// On a worker. When the user stops it, the keys go back to those of the order that is shown.
    void sortRows();

signals:
    void keysChanged();
    void rowsSorted();

private:
    QCoro::Task<> sortBy(QList<SortKey> keys);
    void setKeys(const QList<SortKey> &keys);

    DataGridModel *m_model;
    BackgroundWork *m_work;
    QList<SortKey> m_keys;
    QList<SortKey> m_keysOfShownOrder;
};
