#pragma once

#include "model/SchemaInfo.h"

#include <QSet>

/// What agents call the tables and routines of one database: with the schema, unless that is the default one and no
/// other schema has a table of the name.
class QualifyingNames {
public:
    QualifyingNames() = default;
    QualifyingNames(const QList<SchemaEntry> &schemas, QString defaultSchema)
        : m_defaultSchema(std::move(defaultSchema))
    {
        QSet<QString> names;
        for (const SchemaEntry &entry : schemas) {
            for (const TableInfo &table : entry.tables + entry.views) {
                if (names.contains(table.name))
                    m_repeated.insert(table.name);
                names.insert(table.name);
            }
        }
    }

    QString operator()(const QString &schema, const QString &name) const
    {
        return schema == m_defaultSchema && !m_repeated.contains(name) ? name : schema + '.' + name;
    }
    QString operator()(const TableInfo &table) const { return (*this)(table.schema, table.name); }
    QString referenced(const TableInfo &table, const ForeignKeyInfo &key) const
    {
        return (*this)(key.referencedSchema.value_or(table.schema), key.referencedTable);
    }

private:
    QString m_defaultSchema;
    QSet<QString> m_repeated;
};
