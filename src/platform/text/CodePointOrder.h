#pragma once

#include <QString>
#include <algorithm>
#include <compare>

/// The order of the texts' UTF-8 bytes. QString's own puts an emoji before the letters from U+E000 on.
inline std::strong_ordering compareCodePoints(QStringView a, QStringView b)
{
    const auto rank = [](QChar unit) { return unit.unicode() + (unit.isSurrogate() ? 0x10000 : 0); };
    return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end(),
                                                  [&](QChar x, QChar y) { return rank(x) <=> rank(y); });
}
