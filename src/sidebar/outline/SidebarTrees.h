#pragma once

#include "model/store/SavedQueryStore.h"
#include "sidebar/outline/SidebarNode.h"

/// Stands between name and type in the text of a column's row.
inline constexpr QStringView columnTypeSeparator = u" — ";
inline constexpr QStringView foreignKeyArrow = u" → ";

/// One row for each schema; the only schema of an SQL database shows its folders at the top instead.
SidebarNode::List makeSchemaTree(const QList<SchemaEntry> &schemas, DatabaseType type);

/// The folders by character code, then the queries that lie in none.
SidebarNode::List makeSavedQueryTree(const QList<SavedQuery> &queries);

SidebarNode::List makeItemTree(const std::vector<SidebarItem> &items);
