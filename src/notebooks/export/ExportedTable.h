#pragma once

#include "model/cell/CellResult.h"

/// The part of a result that goes into an export.
struct ExportedTable {
    const CellResult &result;

    qsizetype rowCount() const { return std::min<qsizetype>(1000, result.rows->count()); }
    bool isTruncated() const { return rowCount() < result.counts().returned; }

    struct Markup {
        QString tableClass;
        QString numberClass;
        QString nullCell;
    };
    QString html(const Markup &markup) const;
};
