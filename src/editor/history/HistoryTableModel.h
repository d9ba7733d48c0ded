#pragma once

#include "model/store/HistoryEntry.h"

#include <QAbstractTableModel>

class HistoryTableModel final : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { status, sql, duration, rows, time, numberOfColumns };

    void setEntries(QList<HistoryEntry> entries);
    const HistoryEntry &entry(int row) const { return m_entries.at(row); }

    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : int(m_entries.size()); }
    int columnCount(const QModelIndex & = {}) const override { return numberOfColumns; }
    QVariant data(const QModelIndex &index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    QList<HistoryEntry> m_entries;
};
