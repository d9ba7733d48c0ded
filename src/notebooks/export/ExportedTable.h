#pragma once

#include "model/cell/CellResult.h"

/// The part of a result that goes into an export.
struct ExportedTable {
    const CellResult &result;

    /// A short file may hold a table of any width, since the ends of its rows may be missing.
    static constexpr qsizetype mostCells = 500'000;

    qsizetype rowCount() const
    {
        const qsizetype columnCount = std::max<qsizetype>(result.columns.size(), 1);
        return std::min({ qsizetype(1000), mostCells / columnCount, result.rows->count() });
    }
    bool isTruncated() const { return rowCount() < result.counts().returned; }

    struct Markup {
        QString tableClass;
        QString numberClass;
        QString nullCell;
    };
    QString html(const Markup &markup) const;
};
