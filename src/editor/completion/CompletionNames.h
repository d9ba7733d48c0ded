#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

#include <QHash>
#include <QMap>

/// The names of a database, arranged once so that completion has nothing to sort at a keystroke.
class CompletionNames {
public:
    CompletionNames() = default;
    CompletionNames(const SchemaInfo &schema, QString database, DatabaseType dialect);

    struct Table {
        QString schema;
        QString name;
        /// What SQL finds it by: "orders", "sales.orders", "\"Order Details\"".
        QString sql;
        bool needsSchema = false;
        QList<ColumnDefinition> columns;

        QString shownName() const { return needsSchema ? schema + '.' + name : name; }
    };
    struct Spelling {
        QString sql;
        /// What is typed of it, besides `sql` itself; it may be empty.
        QString name;
    };
    struct Column {
        QString name;
        QString table;
    };

    /// In any case. Without a schema it is the table that SQL finds by the bare name; failing that, any of this name.
    /// Null when there is none.
    const Table *findTable(const QString &schema, const QString &name) const;
    /// As the database spells it, for one that is typed in any case.
    std::optional<QString> findSchema(const QString &name) const;
    /// A name as SQL takes it.
    QString written(const QString &name) const;

    QString database;
    DatabaseType dialect = DatabaseType::postgresql;
    /// Sorted by `sql`.
    QList<Table> tables;
    /// Each as it is found, and with its schema. Sorted.
    QList<Spelling> tableSpellings;
    /// Without their schemas, sorted by name.
    QMap<QString, QList<Spelling>> tablesBySchema;
    /// Each name once, with the first table that has it.
    QList<Column> distinctColumns;

private:
    /// Places in `tables`, by the name in lower case.
    QMultiHash<QString, qsizetype> m_tablesByName;
};
