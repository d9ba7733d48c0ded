#pragma once

#include "drift/check/django/DjangoModels.h"
#include "model/SchemaInfo.h"

/// A table as Django creates it on one kind of server.
class DjangoTable {
public:
    static DjangoTable ofModel(DjangoModels &models, const DjangoModel &model, DatabaseType dialect);
    /// The table that Django adds for a many-to-many field without `through`.
    static DjangoTable joining(DjangoModels &models, const DjangoModel &model, const DjangoField &field,
                               DatabaseType dialect);

    TableInfo info;
    /// Bases or indexes that could not be read may add to it.
    bool isPartlyKnown = false;

private:
    DjangoTable(DjangoModels &models, const DjangoModel &model, DatabaseType dialect, const QString &name);

    QString columnType(const DjangoModel &owner, const DjangoField &field, int depth = 0) const;
    QString keyType(const DjangoTarget &target, const QString &fieldName = {}, int depth = 0) const;

    void addField(const DjangoField &field);
    void addColumn(ColumnDefinition column);
    void addForeignKey(const QString &column, const DjangoTarget &target, const DjangoField &field);
    void addIndex(const QStringList &columns, bool isUnique, const QString &name = {});
    void addIndexOnFields(SourceTokens fieldNames, bool isUnique, const QString &name = {});
    void addFieldGroups(SourceTokens groups, bool isUnique);
    void addDeclaredIndex(SourceTokens declaration);

    DjangoModels &m_models;
    const DjangoModel &m_model;
    DatabaseType m_dialect;
};
