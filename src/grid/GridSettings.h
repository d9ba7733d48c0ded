#pragma once

#include "model/UserSettings.h"
#include "ui/look/DesignTokens.h"

#include <algorithm>

/// The user's settings for grids, read once so that painting need not ask for each cell.
struct GridSettings {
    int fontSize = settings().value(UserSettings::dataGridFontSize);
    bool alternatesRows = settings().value(UserSettings::dataGridAlternatingRows);
    NullDisplayStyle nullStyle = settings().value(UserSettings::nullDisplayStyle);
    BooleanDisplayStyle booleanStyle = settings().value(UserSettings::booleanDisplayStyle);
    bool previewsJSON = settings().value(UserSettings::jsonInlinePreview);

    int rowHeight() const { return std::max(DesignTokens::Metric::tableRow, fontSize * 3 / 2 + 4); }

    bool operator==(const GridSettings &) const = default;
};
