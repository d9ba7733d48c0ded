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

    struct Column {
        QString name;
        QString table;
    };

    QString database;
    /// Without their schemas, sorted, each once.
    QStringList tables;
    /// Each both as "users" and as "public.users", sorted.
    QStringList plainAndQualifiedTables;
    QMap<QString, QStringList> tablesBySchema;
    /// By plain and by qualified name.
    QHash<QString, QList<ColumnDefinition>> columnsByTable;
    /// Each name once, with the first table that has it.
    QList<Column> distinctColumns;

private:
    QHash<QString, QString> m_tablesByLowerCase;
};
