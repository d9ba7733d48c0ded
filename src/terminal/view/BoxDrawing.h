#pragma once

#include <QRegion>

/// The shape of a line or block character in a cell of this size; empty for any other character. A font's own do not
/// reach the cell's edges, which leaves gaps in tables and frames.
QRegion boxDrawingShape(char32_t character, QSize cell);
