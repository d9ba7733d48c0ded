#pragma once

#include "model/store/HistoryEntry.h"

#include <QAbstractTableModel>
#include <functional>

class HistoryTableModel final : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { status, sql, connection, duration, rows, time, numberOfColumns };
    /// Gives the name of a saved connection; empty when it is no longer there.
    using ConnectionNames = std::function<QString(const QString &connectionId)>;

    explicit HistoryTableModel(ConnectionNames names) : m_names(std::move(names)) { }

    void setEntries(QList<HistoryEntry> entries);
    const HistoryEntry &entry(int row) const { return m_entries.at(row); }

    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : int(m_entries.size()); }
    int columnCount(const QModelIndex & = {}) const override { return numberOfColumns; }
    QVariant data(const QModelIndex &index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    ConnectionNames m_names;
    QList<HistoryEntry> m_entries;
};
