#pragma once

#include "ui/look/DesignTokens.h"

class QPainter;

/// What a row of the completion list shows; only `text` is needed.
struct CompletionRow {
    QString text;
    // At the left stands a tinted symbol, or a single character.
    QString symbolName;
    DesignTokens::DynamicColor tint = DesignTokens::Color::secondaryLabel;
    QString glyph;
    /// Beside the text.
    QString note;
    /// At the right edge.
    QString detail;
    /// The second line.
    QString summary;
    /// The part of the text to set in bold.
    QString emphasis;
    bool isDimmed = false;
};

struct CompletionListStyle {
    int width = 320;
    int rowHeight = 24;
    int mostVisibleRows = 10;
    bool summariesAreCode = false;
    DesignTokens::DynamicColor detailColor = DesignTokens::Color::tertiaryLabel;
};

void drawCompletionRow(QPainter &painter, const QRect &rect, const CompletionRow &row,
                       const CompletionListStyle &style);
