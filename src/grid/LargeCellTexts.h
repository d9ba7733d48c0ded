#pragma once

#include "grid/CellText.h"
#include "model/QueryResult.h"

#include <QCache>
#include <QCoroTask>
#include <QObject>
#include <QSet>

/// The texts of cells that take too long to decode while painting, such as large blobs and geometries.
class LargeCellTexts final : public QObject {
    Q_OBJECT
public:
    /// In stored bytes.
    static constexpr size_t threshold = 4096;

    LargeCellTexts(std::shared_ptr<const ResultRows> rows, const GridSettings &settings);

    /// "…" until a worker has decoded the cell.
    CellText textOf(CellLocation cell);

signals:
    /// Time to ask again for what is on screen.
    void decoded();

private:
    QCoro::Task<> decode(CellLocation cell);

    std::shared_ptr<const ResultRows> m_rows;
    GridSettings m_settings;
    QCache<CellLocation, CellText> m_texts { 10'000 };
    QSet<CellLocation> m_underWay;
};
