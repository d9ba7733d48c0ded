#pragma once

#include "drift/check/DriftResult.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// A table as the project declares it and as the database has it.
struct TablePair {
    const TableInfo &declared;
    const TableInfo &live;
    /// The `tableName` of its items.
    QString label;
    DatabaseType databaseType;
    /// The declaration is the SQL that the ORM would run, so sizes, orders and actions count. Otherwise it was read
    /// from the project's source, and only what that tells for sure is compared.
    bool isStrict;
    /// The project's settings, which are not read, decide between integer and bigint for its keys.
    bool hasUnsizedKeys;
    /// The declaration lacks each UNIQUE that SQLite keeps in a table's definition and not as an index.
    bool lacksUnnamedKeys;

    DriftItem missingInDB(DriftObjectType type, const QString &name, const QString &value, const QString &detail) const
    {
        return { .tableName = label,
                 .objectType = type,
                 .objectName = name,
                 .status = DriftStatus::missingInDB,
                 .ormValue = value,
                 .detail = detail };
    }
    DriftItem missingInCode(DriftObjectType type, const QString &name, const QString &value,
                            const QString &detail) const
    {
        return { .tableName = label,
                 .objectType = type,
                 .objectName = name,
                 .status = DriftStatus::missingInCode,
                 .dbValue = value,
                 .detail = detail };
    }
};

QList<DriftItem> compareColumns(const TablePair &tables);
QList<DriftItem> compareIndexes(const TablePair &tables);
QList<DriftItem> compareForeignKeys(const TablePair &tables);
