#pragma once

#include "model/result/ResultRows.h"

#include <QHash>
#include <QStringList>

/// One row of the source. It stays in the answer that brought it, in the compact form that the server sent.
class SnapshotRow {
public:
    struct Answer {
        std::shared_ptr<const ResultRows> rows;
        QHash<QString, int> columnsByName;
    };

    SnapshotRow(std::shared_ptr<const Answer> answer, qsizetype row) : m_answer(std::move(answer)), m_row(row) { }

    bool hasColumn(const QString &column) const { return m_answer->columnsByName.contains(column); }
    /// NULL for a column that did not come.
    DatabaseValue value(const QString &column) const;
    bool hasNullIn(const QStringList &columns) const;
    /// Equal for two rows when they hold the same in these columns.
    QByteArray key(const QStringList &columns) const;

private:
    std::shared_ptr<const Answer> m_answer;
    qsizetype m_row;
};
