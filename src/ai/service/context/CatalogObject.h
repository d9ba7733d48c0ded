#pragma once

#include "model/editing/SQLMutationBuilder.h"

/// A table or view as the schema catalog describes it, at several lengths. Limits count characters.
class CatalogObject {
public:
    /// Points to `table`.
    CatalogObject(const QString &schema, const TableInfo &table, bool isView, DatabaseType dialect);

    const TableInfo &table() const { return *m_table; }
    /// schema.name
    const QString &key() const { return m_key; }
    QString quotedSchema() const { return quoted(m_schema); }
    QString quotedTable() const { return quoted(m_table->name); }
    QString quotedName() const { return quotedSchema() + '.' + quotedTable(); }
    /// The keys of the objects that its foreign keys point to.
    QStringList targetKeys() const;

    QString signature() const;
    /// One line with all columns and foreign keys. Nothing when it is too long.
    std::optional<QString> detail(qsizetype limit) const;
    /// One line with the columns that fit, and a count of what is left out.
    std::optional<QString> reducedDetail(qsizetype limit) const;
    /// A line for each column and foreign key that fits, with full types and defaults.
    std::optional<QString> fullDetails(qsizetype limit) const;

private:
    QString quoted(const QString &name) const { return m_names.quoteIdentifier(name); }
    QString quotedTarget(const ForeignKeyInfo &key) const;
    QStringList columnEntries() const;

    QString m_schema;
    const TableInfo *m_table;
    QString m_key;
    bool m_isView;
    SQLMutationBuilder m_names;
};
