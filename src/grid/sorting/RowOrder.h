#pragma once

#include "grid/sorting/ColumnSort.h"
#include "grid/WorkProgress.h"
#include "model/result/QueryResult.h"

/// A ColumnSort that tells two columns of one name apart.
struct SortKey {
    ColumnInfo column;
    SortDirection direction = SortDirection::ascending;
};

/// Which row of a result is shown at which position. Copies share the index; without one, rows stand as they came.
class RowOrder {
public:
    /// Stable, with NULLs last in both directions; texts go by their characters, whatever the case of A to Z.
    /// Throws UserCancelled.
    static RowOrder sorted(const ResultRows &rows, const QList<SortKey> &keys, WorkProgress &progress);

    // Rows beyond those that were sorted keep their place.
    qsizetype rowAt(qsizetype position) const
    {
        return m_rows && position < std::ssize(*m_rows) ? (*m_rows)[position] : position;
    }
    qsizetype positionOf(qsizetype row) const;
    /// Nothing when the rows stand as they came.
    std::optional<std::vector<quint32>> rows() const { return m_rows ? std::optional(*m_rows) : std::nullopt; }

private:
    std::shared_ptr<const std::vector<quint32>> m_rows;
};
