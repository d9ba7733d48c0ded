#pragma once

#include "grid/sorting/RowOrder.h"
#include "model/editing/PendingChanges.h"

/// The cells that hold a searched text, as one bit for each cell: a search for "e" may match millions.
/// Rows are positions in the order that was searched.
class CellMatches {
public:
    struct Search {
        QString query;
        std::shared_ptr<const ResultRows> rows;
        RowOrder order;
        /// Edited values are searched in place of the loaded ones; added rows are not searched.
        std::optional<PendingChanges> changes;
    };

    /// Looks into the `description` of every cell but NULLs, whatever the case. Throws UserCancelled.
    static CellMatches find(const Search &search, WorkProgress &progress);

    qsizetype count() const { return m_count; }
    bool contains(CellLocation cell) const;

    // There must be a match. They go row by row and wrap around.
    CellLocation first() const { return nearest(-1, 1); }
    CellLocation after(CellLocation cell) const { return nearest(bitOf(cell), 1); }
    CellLocation before(CellLocation cell) const { return nearest(bitOf(cell), -1); }

private:
    qsizetype bitOf(CellLocation cell) const { return cell.row * m_columnCount + cell.col; }
    CellLocation nearest(qsizetype bit, int step) const;

    std::vector<quint64> m_words;
    int m_columnCount = 0;
    qsizetype m_count = 0;
};
