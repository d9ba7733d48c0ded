#include "grid/sorting/GridSorting.h"

#include "grid/BackgroundWork.h"
#include "grid/DataGridModel.h"
#include "ui/overlays/Alerts.h"

GridSorting::GridSorting(DataGridModel *model, QWidget *grid)
    : QObject(grid),
      m_model(model),
      m_work(new BackgroundWork("Sorting…", grid))
{
    connect(model, &DataGridModel::modelAboutToBeReset, this, [this] {
        m_work->stop();
        m_keysOfShownOrder.clear();
    });
    connect(m_work, &BackgroundWork::stoppedByUser, this, [this] { setKeys(m_keysOfShownOrder); });
}

QList<ColumnSort> GridSorting::columnSorts() const
{
    QList<ColumnSort> sorts;
    for (const SortKey &key : m_keys)
        sorts.append({ key.column.name, key.direction, NullOrder::last });
    return sorts;
}

void GridSorting::pick(const ColumnInfo &column)
{
    const auto isOfColumn = [&column](const SortKey &key) { return key.column.id() == column.id(); };
    const bool turns = !m_keys.isEmpty() && isOfColumn(m_keys[0]) && m_keys[0].direction == SortDirection::ascending;
    QList<SortKey> keys = m_keys;
    keys.removeIf(isOfColumn);
    keys.prepend({ column, turns ? SortDirection::descending : SortDirection::ascending });
    setKeys(keys);
}

void GridSorting::forgetKeys()
{
    m_work->stop();
    setKeys({});
    if (!std::exchange(m_keysOfShownOrder, {}).isEmpty()) {
        m_model->setOrder({});
        emit rowsSorted();
    }
}

void GridSorting::sortRows()
{
    if (!m_keys.isEmpty())
        launch(sortBy(m_keys));
}

QCoro::Task<> GridSorting::sortBy(QList<SortKey> keys)
{
    const auto sort = [rows = m_model->result()->rows, keys](WorkProgress &progress) {
        return RowOrder::sorted(*rows, keys, progress);
    };
    try {
        if (const auto order = co_await awaitFor(this, m_work->run(sort))) {
            m_keysOfShownOrder = keys;
            m_model->setOrder(*order);
            emit rowsSorted();
        }
    } catch (const std::exception &error) {
        setKeys(m_keysOfShownOrder);
        showAlert(m_work, "Sorting failed", errorMessage(error));
    }
}

void GridSorting::setKeys(const QList<SortKey> &keys)
{
    m_keys = keys;
    emit keysChanged();
}
