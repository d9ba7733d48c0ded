#pragma once

#include "model/SchemaInfo.h"

#include <QHash>
#include <QMap>

/// The names of a database, arranged once so that completion has nothing to sort at a keystroke.
class SchemaNames {
public:
    SchemaNames() = default;
    SchemaNames(const SchemaInfo &schema, QString database);

    // The name as the database spells it, for one that is typed in any case.
    std::optional<QString> findTable(QStringView name) const;
    std::optional<QString> findSchema(QStringView name) const;

    QString database;
    /// Without their schemas, sorted, each once.
    QStringList tables;
    QMap<QString, QStringList> tablesBySchema;
    /// Has each table twice: as "users" and as "public.users".
    QMap<QString, QList<ColumnDefinition>> columnsByTable;

private:
    QHash<QString, QString> m_tablesByLowerCase;
};
