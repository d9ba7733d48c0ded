#pragma once

#include "ProjectFolder.h"
#include "drift/check/ORMSchemaParserRegistry.h"

inline ORMSchemaInfo parseProject(const QString &ormName, const ORMProject &project)
{
    return wait(ORMSchemaParserRegistry::parser(ormName)->parse(project));
}

/// "posts(id bigint, title text? = none; unique title; author_id > users)", where "?" marks a nullable column.
inline QString outline(const QList<TableInfo> &tables)
{
    QStringList lines;
    for (const TableInfo &table : tables) {
        QStringList columns;
        for (const ColumnDefinition &column : table.columns)
            columns << column.name + ' ' + column.dataType + (column.isNullable ? "?" : "")
                    + (column.defaultValue ? " = " + *column.defaultValue : "");
        QStringList parts { columns.join(", ") };
        for (const IndexInfo &index : table.indexes)
            parts << (index.isUnique ? "unique " : "index ") + index.columns.join(' ');
        for (const ForeignKeyInfo &key : table.foreignKeys)
            parts << key.sourceColumn + " > " + key.referencedTable;
        lines << table.name + '(' + parts.join("; ") + ')';
    }
    return lines.join(' ');
}
