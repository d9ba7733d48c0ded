#pragma once

#include "model/SnapshotRoot.h"
#include "model/result/ResultRows.h"

#include <QHash>
#include <QMap>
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
    /// In bytes, all cells together.
    qsizetype size() const;
    bool hasNullIn(const QStringList &columns) const;
    /// Equal for two rows when they hold the same in these columns.
    QByteArray key(const QStringList &columns) const;

private:
    /// Nothing for NULL.
    std::optional<std::string_view> bytes(const QString &column) const;

    std::shared_ptr<const Answer> m_answer;
    qsizetype m_row;
};

using SnapshotRowsByTable = QMap<SnapshotTableID, QList<SnapshotRow>>;

/// So that no two different lists give the same bytes.
void appendWithLength(QByteArray &list, QByteArrayView item);
