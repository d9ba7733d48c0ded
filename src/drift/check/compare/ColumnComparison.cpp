#include "drift/check/compare/ColumnDefaults.h"
#include "drift/check/compare/ColumnTypes.h"
#include "drift/check/compare/TablePair.h"

#include <QMap>

namespace {

QMap<QString, const ColumnDefinition *> columnsByName(const TableInfo &table)
{
    QMap<QString, const ColumnDefinition *> columns;
    for (const ColumnDefinition &column : table.columns) {
        if (!columns.contains(column.name))
            columns.insert(column.name, &column);
    }
    return columns;
}

bool typeFits(const TablePair &tables, const ColumnDefinition &declared, const ColumnDefinition &live)
{
    const auto liveIs
        = [&](const QString &type) { return typesAgree(type, live.dataType, tables.databaseType, tables.isStrict); };
    const bool isUnsized = tables.hasUnsizedKeys && (declared.dataType == u"integer" || declared.dataType == u"bigint")
        && (declared.isPrimaryKey || tables.declared.foreignKey(declared.name));
    return isUnsized ? liveIs("integer") || liveIs("bigint") : liveIs(declared.dataType);
}

QList<DriftItem> differences(const TablePair &tables, const ColumnDefinition &declared, const ColumnDefinition &live)
{
    QList<DriftItem> items;
    const auto check = [&](const char *detail, bool agrees, const auto &describe) {
        if (!agrees)
            items.append({ .tableName = tables.label,
                           .objectType = DriftObjectType::column,
                           .objectName = declared.name,
                           .status = DriftStatus::different,
                           .ormValue = describe(declared),
                           .dbValue = describe(live),
                           .detail = detail });
    };
    check("type", typeFits(tables, declared, live), [](const auto &column) { return column.dataType; });
    check("nullable", declared.isNullable == live.isNullable,
          [](const auto &column) { return column.isNullable ? "nullable" : "not null"; });
    check("default", defaultsAgree(declared, live, tables.databaseType, tables.isStrict),
          [&](const auto &column) { return shownDefault(column, tables.isStrict); });
    if (!tables.isStrict)
        return items;
    check("primary key", declared.isPrimaryKey == live.isPrimaryKey,
          [](const auto &column) { return column.isPrimaryKey ? "primary key" : "not primary key"; });
    check("generation", declared.generation == live.generation,
          [](const auto &column) { return column.generation ? rawValue(*column.generation) : "none"; });
    check("enum values", declared.enumValues == live.enumValues,
          [](const auto &column) { return column.enumValues ? column.enumValues->join(", ") : "not enum"; });
    return items;
}

}

QList<DriftItem> compareColumns(const TablePair &tables)
{
    const auto declared = columnsByName(tables.declared);
    const auto live = columnsByName(tables.live);

    QList<DriftItem> missing, different;
    for (const ColumnDefinition *column : declared) {
        if (const ColumnDefinition *partner = live.value(column->name))
            different << differences(tables, *column, *partner);
        else
            missing << tables.missingInDB(DriftObjectType::column, column->name, column->name + ' ' + column->dataType,
                                          "Column in code, not in database");
    }
    for (const ColumnDefinition *column : live) {
        if (!declared.contains(column->name))
            missing << tables.missingInCode(DriftObjectType::column, column->name,
                                            column->name + ' ' + column->dataType, "Column in database, not in code");
    }
    return missing + different;
}
