#pragma once

#include "drift/check/typeorm/DecoratedClass.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

#include <QHash>

namespace typeorm {

struct ParsedEntity {
    /// With the table's own columns; those of its relations come later, and the indexes after them.
    ParsedEntity(DecoratedClass entityClass, DatabaseType dialect, const QString &defaultSchema);

    /// Null for a property without a column.
    const ColumnDefinition *columnOf(const QString &property) const;
    /// Those of `@Index` and `@Unique`.
    void addDeclaredIndexes();

    DecoratedClass declaration;
    TableInfo table;
    QHash<QString, QString> columnsByProperty;
    QStringList primaryKeyProperties;
    /// False for a table that TypeORM uses but does not manage.
    bool isSynchronized = true;
};

}
