#pragma once

#include <QString>
#include <algorithm>
#include <functional>

/// In a list that the user filters by typing, what is called exactly so comes before all that merely holds the text,
/// whatever speaks for the others: who types a name to its end means that one. The rest keeps its order.
template <typename List, typename Name> void putFullNameFirst(List &list, const QString &typed, Name name)
{
    std::ranges::stable_partition(
        list, [&](const QString &each) { return !typed.isEmpty() && each.compare(typed, Qt::CaseInsensitive) == 0; },
        name);
}
