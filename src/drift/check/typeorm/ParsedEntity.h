#pragma once

#include "drift/check/typeorm/ColumnMapping.h"
#include "drift/check/typeorm/Naming.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

#include <QHash>

namespace typeorm {

struct ParsedEntity {
    /// With the table's own columns; those of its relations come later, and the indexes after them.
    ParsedEntity(DecoratedClass entityClass, DatabaseType dialect, const Naming &naming);

    /// Null for a property without a column.
    const ColumnDefinition *columnOf(const QString &property) const;
    /// Those of `@Index` and `@Unique`.
    void addDeclaredIndexes();

    DecoratedClass declaration;
    TableInfo table;
    QHash<QString, QString> columnsByProperty;
    QStringList primaryKeyProperties;
    /// For what is not understood: the first reason is kept.
    void concede(const QString &reason);

    /// Empty for a table that is fully known.
    QString partlyKnownBecause;
    /// False where only the running program knows what the table is called, or where it is.
    bool isNamed = true;
    /// Without the prefix of all tables.
    QString baseName;
    /// That of a test, or of a further DataSource. This one may lack its table.
    bool isOfOtherDatabase = false;
    /// False for a table that TypeORM uses but does not manage.
    bool isSynchronized = true;

private:
    void readWhole(const Decorator &entity, bool hasSchemas);
    void addColumn(const QString &property, ParsedColumn parsed);
};

}
