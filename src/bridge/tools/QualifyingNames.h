#pragma once

#include "model/SchemaInfo.h"

#include <QSet>

/// What agents call the tables and routines of one database: with the schema wherever SQL needs it, and also where two
/// schemas have a table of the name.
class QualifyingNames {
public:
    explicit QualifyingNames(const QList<SchemaEntry> &schemas)
    {
        QSet<QString> names;
        for (const SchemaEntry &entry : schemas) {
            for (const TableInfo &table : entry.tables + entry.views) {
                if (!table.needsSchema)
                    m_searchedSchemas.insert(entry.name);
                if (table.needsSchema || names.contains(table.name))
                    m_qualified.insert(table.name);
                names.insert(table.name);
            }
        }
    }

    QString operator()(const QString &schema, const QString &name) const
    {
        return m_searchedSchemas.contains(schema) && !m_qualified.contains(name) ? name : schema + '.' + name;
    }
    QString operator()(const TableInfo &table) const { return (*this)(table.schema, table.name); }
    QString referenced(const TableInfo &table, const ForeignKeyInfo &key) const
    {
        return (*this)(key.referencedSchema.value_or(table.schema), key.referencedTable);
    }

private:
    QSet<QString> m_searchedSchemas;
    QSet<QString> m_qualified;
};
