#include "tabcontent/mongo/SchemaMapLayout.h"

#include <algorithm>

QList<SchemaMapLayout::Group> SchemaMapLayout::groups(const QList<TableInfo> &collections)
{
    QList<Group> groups;
    for (const TableInfo &collection : collections) {
        const auto group = std::ranges::find(groups, collection.schema, &Group::database);
        if (group == groups.end())
            groups.append({ collection.schema, { collection } });
        else
            group->collections.append(collection);
    }
    return groups;
}
