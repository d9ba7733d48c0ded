#pragma once

#include "grid/DataGridEditingDelegate.h"
#include "grid/table/LargeCellTexts.h"
#include "grid/sorting/RowOrder.h"

#include <QAbstractTableModel>
#include <QPointer>

/// A result, the edits that lie over it, and the order in which it is shown. The rows of model indexes are
/// positions in that order; everything called `row` is the result's own, and inserted rows follow the loaded ones.
class DataGridModel final : public QAbstractTableModel {
    Q_OBJECT
public:
    using QAbstractTableModel::QAbstractTableModel;

    const std::optional<QueryResult> &result() const { return m_result; }
    /// Shown as it came.
    void setResult(std::optional<QueryResult> result);

    const RowOrder &order() const { return m_order; }
    void setOrder(RowOrder order);

    const GridSettings &gridSettings() const { return m_settings; }
    void setGridSettings(const GridSettings &settings);

    DataGridEditingDelegate *editingDelegate() const { return m_editingDelegate; }
    void setEditingDelegate(DataGridEditingDelegate *delegate);
    /// nullptr unless the grid edits.
    const PendingChanges *pendingChanges() const;
    /// After the pending changes have changed.
    void reloadRows();

    /// NULL out of range.
    DatabaseValue value(qsizetype row, int column) const;
    /// That of a large cell may come later, with `needsRepaint`.
    CellText text(qsizetype row, int column) const;
    /// About as wide as the text, and there at once.
    QString sample(qsizetype row, int column) const;
    bool canEdit(qsizetype row) const;
    bool isDeleted(qsizetype row) const;
    bool isModified(qsizetype row, int column) const;

    /// Fewer than there are when all would be higher than a view can be.
    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : m_rowCount; }
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role = Qt::DisplayRole) const override;

signals:
    /// The values or their order.
    void contentChanged();
    void needsRepaint();

private:
    bool isLarge(qsizetype row, int column) const;
    int countRows() const;
    void updateRowCount();
    void forgetLargeCellTexts();

    std::optional<QueryResult> m_result;
    RowOrder m_order;
    GridSettings m_settings;
    QPointer<DataGridEditingDelegate> m_editingDelegate;
    std::unique_ptr<LargeCellTexts> m_largeCellTexts;
    int m_rowCount = 0;
};
