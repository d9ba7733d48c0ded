#pragma once

#include "inspectors/diagram/DiagramLayout.h"

namespace DiagramColumns {

inline constexpr double boxGap = 28;
inline constexpr double columnGap = 90;

/// Stacks the boxes of each column, and leads each link between them through the gaps of the columns that it crosses,
/// which widen as needed. Other boxes and links stay as they are.
void place(const QList<QList<qsizetype>> &columns, const QList<DiagramLayout::Link> &links, DiagramLayout &layout);

}
