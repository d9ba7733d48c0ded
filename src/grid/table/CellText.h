#pragma once

#include "grid/GridSettings.h"
#include "model/result/QueryResult.h"
#include "ui/look/DesignTokens.h"

/// What a cell shows: one line, and of a long value only the beginning.
struct CellText {
    /// More than the widest column has room for.
    static constexpr int longest = 200;

    QString text;
    DesignTokens::DynamicColor color = DesignTokens::Color::label;
    bool isRightAligned = false;
    /// Only for NULL, which a stored text may spell too.
    bool isItalic = false;

    static CellText of(const DatabaseValue &value, const GridSettings &settings);
    /// Decodes no more than it shows.
    static CellText of(const VerbatimCell &cell, const GridSettings &settings);
    static CellText of(const ResultRows &rows, CellLocation cell, const GridSettings &settings);
};
