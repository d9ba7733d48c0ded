#include "engines/sql/sqlite/SQLiteCatalog.h"

#include "model/sqlite/SQLiteConnection.h"

// Every query names "main": a temporary table of the same name would else answer in place of the file's.

namespace {

constexpr auto tablesQuery = R"(SELECT name, type FROM main.sqlite_master
WHERE type IN ('table', 'view')
AND name NOT LIKE 'sqlite\_%' ESCAPE '\'
ORDER BY type, name)";

QList<ColumnDefinition> readColumns(SQLiteConnection &connection, const QString &table)
{
    QList<ColumnDefinition> columns;
    auto row = connection.prepare(
        R"(SELECT name, type, "notnull", dflt_value, pk, cid FROM pragma_table_info(?, 'main'))", table);
    while (row.step()) {
        const bool hasType = !row.text(1).isEmpty();
        columns << ColumnDefinition { .name = row.text(0),
                                      .dataType = hasType ? row.text(1) : "TEXT",
                                      .isNullable = row.integer(2) == 0,
                                      .defaultValue = row.optionalText(3),
                                      .isPrimaryKey = row.integer(4) > 0,
                                      .position = int(row.integer(5)) };
        // Unlike one that is declared TEXT, it converts nothing.
        if (!hasType)
            columns.last().underlyingDataType = "ANY";
    }
    return columns;
}

QStringList readNames(SQLiteStatement row)
{
    QStringList names;
    while (row.step())
        names << row.text(0);
    return names;
}

QList<IndexInfo> readIndexes(SQLiteConnection &connection, const QString &table)
{
    QList<IndexInfo> indexes;
    auto row = connection.prepare(R"(SELECT name, "unique" FROM pragma_index_list(?, 'main'))", table);
    while (row.step()) {
        const QString name = row.text(0);
        if (name.startsWith("sqlite_autoindex_"))
            continue;
        const QStringList columns
            = readNames(connection.prepare("SELECT name FROM pragma_index_info(?, 'main') WHERE name NOT NULL", name));
        indexes << IndexInfo {
            .name = name, .columns = columns, .isUnique = row.integer(1) == 1, .indexType = "btree"
        };
    }
    return indexes;
}

QStringList readPrimaryKey(SQLiteConnection &connection, const QString &table)
{
    return readNames(
        connection.prepare("SELECT name FROM pragma_table_info(?, 'main') WHERE pk > 0 ORDER BY pk", table));
}

QList<ForeignKeyInfo> readForeignKeys(SQLiteConnection &connection, const QString &table)
{
    QList<ForeignKeyInfo> keys;
    // A key may spell its parent in another case than the parent does itself.
    auto row = connection.prepare(R"(
        SELECT id, seq, "from",
               coalesce((SELECT name FROM main.sqlite_master WHERE type = 'table' AND name = "table" COLLATE NOCASE),
                        "table"),
               "to", on_delete, on_update
        FROM pragma_foreign_key_list(?, 'main'))",
                                  table);
    while (row.step()) {
        const QString parent = row.text(3);
        // A key that names no columns points to the parent's primary key.
        const QString target = row.isNull(4) ? readPrimaryKey(connection, parent).value(row.integer(1)) : row.text(4);
        keys << ForeignKeyInfo { .name = QString("fk_%1_%2_%3").arg(table, row.text(2), row.text(0)),
                                 .sourceColumn = row.text(2),
                                 .referencedTable = parent,
                                 .referencedColumn = target,
                                 .onDelete = row.text(5),
                                 .onUpdate = row.text(6),
                                 .continuesUnnamedKey = row.integer(1) > 0 };
    }
    return keys;
}

TableInfo readTable(SQLiteConnection &connection, const QString &name, SchemaTableKind kind)
{
    TableInfo table { .name = name, .schema = "main", .kind = kind };
    try {
        table.columns = readColumns(connection, name);
        table.indexes = readIndexes(connection, name);
        table.foreignKeys = readForeignKeys(connection, name);
    } catch (const SQLiteError &error) {
        // A view of a dropped table, or a virtual table whose module we lack, must not hide the rest of the file.
        if (error.code() != SQLITE_ERROR)
            throw;
    }
    return table;
}

}

SchemaInfo SQLiteCatalog::readSchema(SQLiteConnection &connection)
{
    SchemaEntry entry { .name = "main" };
    for (auto row = connection.prepare(tablesQuery); row.step();) {
        if (row.text(1) == "view")
            entry.views << readTable(connection, row.text(0), SchemaTableKind::view);
        else
            entry.tables << readTable(connection, row.text(0), SchemaTableKind::table);
    }
    return { { entry } };
}
