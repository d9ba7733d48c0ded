#pragma once

#include "platform/RawValue.h"

#include <QStringList>

// What a connected database contains. Names are unquoted, as the database reports them.

enum class SchemaTableKind { table, view, collection };
constexpr auto rawValues(SchemaTableKind) { return std::array { "table", "view", "collection" }; }

enum class ColumnGeneration { identityAlways, identityByDefault, stored };
constexpr auto rawValues(ColumnGeneration) { return std::array { "identityAlways", "identityByDefault", "stored" }; }

struct ColumnDefinition {
    QString name;
    QString dataType;
    bool isNullable = true;
    std::optional<QString> defaultValue;
    bool isPrimaryKey = false;
    int position = 0;
    /// The labels of an enumerated type, or of the element type of an array of one.
    std::optional<QStringList> enumValues;
    std::optional<ColumnGeneration> generation;
    std::optional<qint64> characterMaximumLength;
    std::optional<int> numericPrecision;
    std::optional<int> numericScale;
    /// The database's generic name for the type or its category.
    std::optional<QString> underlyingDataType;
    /// The whole type as CREATE TABLE spells it, with a collation of its own: "decimal(5,2) unsigned". Empty for an
    /// SQLite column without a type; absent where `dataType` is all that is known.
    std::optional<QString> declaredType;
    /// How the column gets its value, as SQL, where "DEFAULT" and `defaultValue` do not say it all: "AUTO_INCREMENT",
    /// "GENERATED ALWAYS AS (a + b) STORED".
    std::optional<QString> valueClause;
    /// Sorts the columns of the primary key into the key's order.
    int primaryKeyPosition = 0;
    /// The server numbers new rows here, and may give one the number of a row that was deleted.
    bool reusesNumbers = false;

    QString id() const { return QString::number(position) + '_' + name; }
    bool operator==(const ColumnDefinition &) const = default;
};

struct IndexInfo {
    QString name;
    /// Column names or expressions, in key order and ready to be shown: never quote them again. MySQL's "story(10)" is
    /// the start of a column.
    QStringList columns;
    bool isUnique = false;
    QString indexType;
    QStringList includedColumns;
    std::optional<QString> predicate;
    /// As its server declares it, fit to run: a CREATE INDEX statement without ";", or for MySQL a line of CREATE TABLE.
    /// Empty for the index of a UNIQUE constraint of SQLite.
    QString definition;
    /// False for one that PostgreSQL has not finished: it serves no query, and does not count as unique.
    bool isValid = true;

    QString id() const { return name; }
    /// "a, lower(b) INCLUDE (c) WHERE d > 0"
    QString coverage() const;
    bool makesUnique(const QString &column) const { return isUnique && !predicate && columns == QStringList(column); }
    bool operator==(const IndexInfo &) const = default;
};

/// One column pair of a foreign key; a key over several columns gives several records of one name.
struct ForeignKeyInfo {
    QString name;
    QString sourceColumn;
    std::optional<QString> referencedSchema;
    QString referencedTable;
    QString referencedColumn;
    /// PostgreSQL's "SET NULL (b)" leaves the key's other columns as they are.
    QString onDelete = "NO ACTION";
    QString onUpdate = "NO ACTION";
    int position = 0;
    /// PostgreSQL's copy, for one partition, of the key of a partitioned table.
    bool isInherited = false;
    /// SQLite's keys have no names, and each pair is named after its column: this marks the pairs after the first.
    bool continuesUnnamedKey = false;

    QString id() const { return name + ':' + QString::number(position) + ':' + sourceColumn; }
    /// The referenced table, with its schema where that is another one than the referring table's.
    QString shownTarget(const QString &ownSchema) const;
    bool operator==(const ForeignKeyInfo &) const = default;
};

struct TableInfo {
    QString name;
    QString schema;
    QList<ColumnDefinition> columns;
    QList<IndexInfo> indexes;
    QList<ForeignKeyInfo> foreignKeys;
    SchemaTableKind kind = SchemaTableKind::table;
    /// Of a PostgreSQL table whose rows lie in another database or in a file.
    bool isForeign = false;
    std::optional<qint64> estimatedRowCount;
    /// Of a MongoDB collection: how many documents were read to find its columns.
    std::optional<qint64> sampledRowCount;
    /// In the session that read this, SQL finds the table only together with its schema: that is not on the search path,
    /// or another one before it has a table of the same name.
    bool needsSchema = false;
    /// Of a PostgreSQL partition: the schema and the name of the topmost table that it is part of.
    std::optional<std::pair<QString, QString>> partitionRoot;

    QString id() const { return schema + '.' + name; }
    /// For people: with the schema only where SQL needs it too.
    QString shownName() const { return needsSchema ? id() : name; }
    bool isView() const { return kind == SchemaTableKind::view; }
    /// In column order.
    QStringList primaryKeyColumns() const;
    /// In the order of the key's index.
    QStringList primaryKeyInKeyOrder() const;
    /// Null when there is none of this name.
    const ColumnDefinition *column(const QString &columnName) const;
    /// The first that starts at this column; null when there is none.
    const ForeignKeyInfo *foreignKey(const QString &columnName) const;

    bool operator==(const TableInfo &) const = default;
};

struct FunctionInfo {
    QString name;
    QString returnType;
    QString arguments;
    QString schema;

    /// Overloads share it.
    QString id() const { return schema + '.' + name; }
    bool operator==(const FunctionInfo &) const = default;
};

struct ProcedureInfo {
    QString name;
    QString arguments;
    QString schema;

    QString id() const { return schema + '.' + name; }
    bool operator==(const ProcedureInfo &) const = default;
};

/// One namespace: a PostgreSQL schema, a MySQL or MongoDB database, SQLite's "main".
struct SchemaEntry {
    QString name;
    QList<TableInfo> tables;
    QList<TableInfo> views;
    // Empty after a schema fetch: routines are listed on demand.
    QList<FunctionInfo> functions;
    QList<ProcedureInfo> procedures;

    QString id() const { return name; }
    bool operator==(const SchemaEntry &) const = default;
};

struct SchemaInfo {
    QList<SchemaEntry> schemas;

    // Those of all entries, joined in the order of `schemas`.
    QList<TableInfo> tables() const;
    QList<TableInfo> views() const;
    /// A table, collection or view; null when there is none.
    const TableInfo *find(const QString &schema, const QString &name) const;

    bool operator==(const SchemaInfo &) const = default;
};
