#pragma once

#include "grid/table/CellText.h"
#include "model/result/QueryResult.h"

#include <QCache>
#include <QCoroTask>
#include <QObject>
#include <QSet>

/// The texts of cells that are too large to be read while painting: a blob or a geometry is decoded whole, and
/// whether bytes are text may show only at their end.
class LargeCellTexts final : public QObject {
    Q_OBJECT
public:
    LargeCellTexts(std::shared_ptr<const ResultRows> rows, const GridSettings &settings);

    bool isLarge(CellLocation cell) const { return m_rows->bytes(cell.row, cell.col).size() > threshold; }
    /// Until a worker has read the cell: its beginning, else "…".
    CellText textOf(CellLocation cell);
    /// Where that looks like text.
    std::optional<CellText> beginningOf(CellLocation cell) const;

signals:
    /// Time to ask again for what is on screen.
    void decoded();

private:
    static constexpr size_t threshold = 4096;

    QCoro::Task<> decode(CellLocation cell);

    std::shared_ptr<const ResultRows> m_rows;
    GridSettings m_settings;
    QCache<CellLocation, CellText> m_texts { 10'000 };
    QSet<CellLocation> m_underWay;
};
