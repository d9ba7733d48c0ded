#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"
#include "model/result/DatabaseValue.h"
#include "platform/Error.h"

/// A change that cannot be written as SQL.
class MutationError final : public Error {
public:
    using Error::Error;
};

struct ColumnValue {
    QString column;
    DatabaseValue value;

    bool operator==(const ColumnValue &) const = default;
};

/// Writes names, values and the statements that change one row, as one kind of server reads them. Whatever the
/// program puts into SQL text goes through `quoteIdentifier` or `literal`.
class SQLMutationBuilder {
public:
    explicit SQLMutationBuilder(DatabaseType databaseType) : m_databaseType(databaseType) { }

    QString quoteIdentifier(const QString &name) const;
    QString qualifiedTableName(const QString &schema, const QString &name) const;
    /// Throws MutationError for a value that the server has no form for, such as infinity for MySQL; never for a text
    /// and never for PostgreSQL. `columnType` is that of the column in which the value is to be stored, if there is one.
    QString literal(const DatabaseValue &value, const QString &columnType = {}) const;

    // These throw MutationError too. No UPDATE or DELETE is written without a key.
    /// Without values the row takes the table's defaults.
    QString insertStatement(const TableInfo &table, const QList<ColumnValue> &values) const;
    QString updateStatement(const TableInfo &table, const QList<ColumnValue> &values,
                            const QList<ColumnValue> &key) const;
    QString deleteStatement(const TableInfo &table, const QList<ColumnValue> &key) const;
    /// Reads the cells of a row that is to be updated or deleted and, where the server can, keeps others from changing it
    /// until the transaction ends.
    QString lockingQuery(const TableInfo &table, const QStringList &cells, const QList<ColumnValue> &key,
                         bool isToBeDeleted) const;
    /// Stands for a very long cell: its length and a hash. `digestOf` gives the same for a value. Empty where the server
    /// has none, or where it is not known how its bytes read.
    QString digest(const ColumnDefinition &column) const;
    DatabaseValue digestOf(const DatabaseValue &value) const;

    // See `StoredRow`.
    QString storedRowQuery(const TableInfo &table, const QList<ColumnValue> &key) const;
    /// Empty where the server would not tell which row it has added.
    QString addedRowQuery(const TableInfo &table, const QList<ColumnValue> &values) const;

    /// What stands after WHERE to find the row with this key.
    QString keyCondition(const TableInfo &table, const QList<ColumnValue> &key) const;
    /// What to compare with a value that was read from this column: nearly always the column itself.
    QString columnAsRead(const QString &quotedColumn, const QString &columnType) const;

private:
    QString holdsValue(const QString &quotedColumn, const QString &columnType, const DatabaseValue &value) const;

    DatabaseType m_databaseType;
};
