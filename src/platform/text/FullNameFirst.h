#pragma once

#include <QString>
#include <algorithm>
#include <functional>

/// In a list that the user filters by typing, what is called exactly so comes before all that merely holds the text,
/// whatever speaks for the others: who types a name to its end means that one. Of two names that differ in case alone, the
/// one as it was typed comes first. The rest keeps its order.
template <typename List, typename Name> void putFullNameFirst(List &list, const QString &typed, Name name)
{
    if (typed.isEmpty())
        return;
    for (const Qt::CaseSensitivity sensitivity : { Qt::CaseInsensitive, Qt::CaseSensitive }) {
        const auto isTyped = [&](const QString &each) { return each.compare(typed, sensitivity) == 0; };
        std::ranges::stable_partition(list, isTyped, name);
    }
}
