#pragma once

#include "model/SchemaInfo.h"

enum class MCPSearchItemType { table, column, index, fk, function, procedure };
constexpr auto rawValues(MCPSearchItemType)
{
    return std::array { "table", "column", "index", "fk", "function", "procedure" };
}

struct MCPSearchItem {
    QString name;
    MCPSearchItemType type = MCPSearchItemType::table;
    /// Where it lies and what it is, in a few words.
    QString context;
};

/// `type` is "all" or the raw value of one kind.
bool isSearched(MCPSearchItemType kind, const QString &type);

/// What has `query` in its name, in any case, in the order of the schema.
QList<MCPSearchItem> searchItems(const QList<SchemaEntry> &schemas, const QString &query, const QString &type);
