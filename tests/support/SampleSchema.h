#pragma once

#include "model/SchemaInfo.h"

#include <QRandomGenerator>

/// Always the same schema of so many tables, shaped like a grown application's: a few tables that many refer to,
/// references among neighbours, and every tenth table alone.
inline SchemaInfo sampleSchema(int tableCount)
{
    const QStringList types { "integer", "text", "timestamp with time zone", "numeric(12,2)", "boolean" };
    const auto nameOf = [](int number) { return "business_table_" + QString::number(number); };
    const auto isAlone = [](int number) { return number % 10 == 9; };
    QRandomGenerator random(1);
    SchemaEntry entry { "public" };
    for (int number = 0; number < tableCount; ++number) {
        TableInfo table { nameOf(number),
                          entry.name,
                          { { .name = "id", .dataType = "bigint", .isPrimaryKey = true } } };
        for (int count = random.bounded(2, 18); count > 0; --count)
            table.columns.append({ "attribute_" + QString::number(count), types[random.bounded(types.size())] });
        for (int count = isAlone(number) ? 0 : random.bounded(1, 4); count > 0; --count) {
            const int target = count == 2 ? random.bounded(5) : random.bounded(number + 1);
            const QString column = "reference_" + QString::number(count);
            table.columns.append({ column, "bigint" });
            table.foreignKeys.append({ column, column, {}, nameOf(target - isAlone(target)), "id" });
        }
        entry.tables << table;
    }
    return { { entry } };
}
