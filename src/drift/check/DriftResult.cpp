#include "drift/check/DriftResult.h"

#include "platform/text/CountText.h"

DriftDirection driftDirection(const QList<DriftItem> &items)
{
    const auto allAre = [&items](DriftStatus status) {
        return std::ranges::all_of(items, [status](const DriftItem &item) { return item.status == status; });
    };
    if (allAre(DriftStatus::missingInDB))
        return DriftDirection::codeAhead;
    return allAre(DriftStatus::missingInCode) ? DriftDirection::dbAhead : DriftDirection::diverged;
}

QString DriftResult::packagesText() const
{
    if (packageTables == 0)
        return {};
    return counted(packageTables, "table")
        + (packageTables == 1 ? " belongs to a package and was" : " belong to packages and were") + " not compared";
}

QStringList DriftResult::driftedTables() const
{
    QStringList names;
    for (const DriftItem &item : items)
        names.append(item.tableName);
    names.removeDuplicates();
    names.sort();
    return names;
}

QList<DriftItem> DriftResult::itemsForTable(const QString &tableName) const
{
    QList<DriftItem> found;
    std::ranges::copy_if(items, std::back_inserter(found),
                         [&tableName](const DriftItem &item) { return item.tableName == tableName; });
    return found;
}
