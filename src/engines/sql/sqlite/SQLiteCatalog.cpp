#include "engines/sql/sqlite/SQLiteCatalog.h"

#include "model/sql/SQLExpression.h"
#include "model/sql/SQLLexer.h"
#include "model/sql/SQLNames.h"
#include "model/sqlite/SQLiteConnection.h"

#include <QHash>
#include <QRegularExpression>

// Every query names "main": a temporary table of the same name would else answer in place of the file's.

namespace {

// In LIKE an underscore stands for any character, so without the escape a table named
// "sqliteXdata" would be left out as well.
constexpr auto tablesQuery = R"(SELECT name, type, sql FROM main.sqlite_master
WHERE type IN ('table', 'view')
AND name NOT LIKE 'sqlite\_%' ESCAPE '\'
ORDER BY type, name)";

/// Whether a column of this type stores 5 and '5' just as they are written. For ANY that holds in a STRICT table.
bool convertsNothing(const QString &type)
{
    // SQLite looks for these words before it looks for BLOB, so a type such as "TEXTBLOB" converts
    // to text although it contains BLOB.
    static const QRegularExpression converting("INT|CHAR|CLOB|TEXT");
    const QString name = type.toUpper();
    return name.isEmpty() || name == "ANY" || (name.contains("BLOB") && !name.contains(converting));
}

/// With its parentheses. No PRAGMA tells it, only the text of CREATE TABLE.
QString generatingExpression(const QString &createTable, qint64 column)
{
    // Commas at depth 1 separate the columns; the one in DECIMAL(10, 2) lies deeper and does not
    // count. For column 1 of "CREATE TABLE t (a INT, b INT AS (a * 2))" the comma after the first
    // INT makes the place 1, AS sets the start, and the parenthesis that closes the expression
    // ends it: "(a * 2)". A parenthesis has the depth of what surrounds it, so those nested in the
    // expression are passed over.
    qint64 place = 0;
    std::optional<qsizetype> start;
    for (const SQLToken &token : SQLLexer::tokenize(createTable, DatabaseType::sqlite)) {
        if (token.depth != 1)
            continue;
        place += token.isSymbol(',');
        if (place == column && token.isWord(u"AS"))
            start = token.end();
        else if (start && token.isSymbol(')'))
            return createTable.sliced(*start, token.end() - *start).trimmed();
    }
    return {};
}

QString collationClause(SQLiteConnection &connection, const QString &table, const QString &column)
{
    // Stays null, or becomes BINARY, where SQLite finds no such column, as in a view. Neither
    // gives a clause, since BINARY is what a column has without one.
    const char *collation = nullptr;
    sqlite3_table_column_metadata(connection.handle(), "main", table.toUtf8(), column.toUtf8(), nullptr, &collation,
                                  nullptr, nullptr, nullptr);
    if (!collation || qstricmp(collation, "BINARY") == 0)
        return {};
    return " COLLATE " + quotedWhereNeeded(collation, DatabaseType::sqlite);
}

// If the lookup fails, the answer is no.
bool isAutoincrement(SQLiteConnection &connection, const QString &table, const QString &column)
{
    int isAutoincrement = 0;
    sqlite3_table_column_metadata(connection.handle(), "main", table.toUtf8(), column.toUtf8(), nullptr, nullptr,
                                  nullptr, nullptr, &isAutoincrement);
    return isAutoincrement;
}

// Generated columns are among the result, as table_xinfo lists them, unlike table_info. A column
// that is the row's number counts as NOT NULL even where the declaration does not say so: "id
// INTEGER PRIMARY KEY" has no index of its own with the origin 'pk'.
QList<ColumnDefinition> readColumns(SQLiteConnection &connection, const QString &table, const QString &createTable)
{
    // The order is that of the numbers 0 to 3 that table_xinfo gives in "hidden", so it must not
    // change.
    enum Hidden { no, byVirtualTable, generatedVirtual, generatedStored };
    QList<ColumnDefinition> columns;
    // A primary key without an index is the row's own number, which is never NULL.
    auto row = connection.prepare(R"(
        SELECT name, type, "notnull" OR is_row_number, dflt_value, pk, cid, hidden, is_row_number
        FROM (SELECT *, pk > 0 AND NOT EXISTS (SELECT 1 FROM pragma_index_list(?1, 'main') WHERE origin = 'pk')
                        AS is_row_number
              FROM pragma_table_xinfo(?1, 'main')))",
                                  table);
    while (row.step()) {
        const auto hidden = Hidden(row.integer(6));
        if (hidden == byVirtualTable)
            continue;
        const QString type = row.text(1);
        // The position counts from 0, as generatingExpression() does, whereas the place in the
        // primary key counts from 1 and is 0 outside of it. Without AUTOINCREMENT SQLite may give
        // the number of a deleted last row to a new one.
        ColumnDefinition column { .name = row.text(0),
                                  .dataType = type.isEmpty() ? "TEXT" : type,
                                  .isNullable = row.integer(2) == 0,
                                  .defaultValue = row.optionalText(3),
                                  .isPrimaryKey = row.integer(4) > 0,
                                  .position = int(row.integer(5)),
                                  .declaredType = (type + collationClause(connection, table, row.text(0))).trimmed(),
                                  .primaryKeyPosition = int(row.integer(4)),
                                  .reusesNumbers
                                  = row.integer(7) == 1 && !isAutoincrement(connection, table, row.text(0)) };
        // A column without a type is shown as TEXT but stores what it gets, so this must go by the
        // declared type and not by dataType.
        if (convertsNothing(type))
            column.underlyingDataType = "ANY";
        // A default that is a single token, such as 5, needs no clause beyond defaultValue. "1 +
        // 2" has three and becomes "DEFAULT (1 + 2)".
        if (hidden != no) {
            column.valueClause = "GENERATED ALWAYS AS " + generatingExpression(createTable, column.position)
                + (hidden == generatedStored ? " STORED" : " VIRTUAL");
        } else if (SQLLexer::tokenize(row.text(3), DatabaseType::sqlite).size() > 1) {
            // An expression is told without the parentheses that it needs.
            column.valueClause = "DEFAULT (" + row.text(3) + ')';
        }
        columns << column;
    }
    return columns;
}

// Takes the statement over, runs it to its end and collects its first column.
QStringList readNames(SQLiteStatement row)
{
    QStringList names;
    while (row.step())
        names << row.text(0);
    return names;
}

/// Read in one go: the list of all objects has no index to find one by.
struct ObjectList {
    // By the index's name. An index that SQLite made for a UNIQUE constraint has no text in the
    // file.
    QHash<QString, QString> indexDefinitions;
    /// By their names in lower case. As in SQLite, that is the case of ASCII letters only.
    QHash<QString, QString> tableNames;

    static QString lowercased(const QString &name) { return QString::fromUtf8(name.toUtf8().toLower()); }
};

ObjectList readObjectList(SQLiteConnection &connection)
{
    ObjectList objects;
    for (auto row = connection.prepare("SELECT type, name, sql FROM main.sqlite_master"); row.step();) {
        if (row.text(0) == "index")
            objects.indexDefinitions.insert(row.text(1), row.text(2));
        else if (row.text(0) == "table")
            objects.tableNames.insert(ObjectList::lowercased(row.text(1)), row.text(1));
    }
    return objects;
}

/// What no PRAGMA tells, only the text of CREATE INDEX.
struct IndexText {
    /// With collations, but without the direction.
    QStringList keys;
    std::optional<QString> condition;
};

// For "CREATE INDEX i ON t (a COLLATE NOCASE DESC, lower(b))" the keys are "a COLLATE NOCASE" and
// "lower(b)". Only the outer parentheses have depth 0, so those of lower() do not end a key. The
// search ends at WHERE, or parentheses in the condition would add keys.
IndexText readIndexText(const QString &createIndex)
{
    static const QRegularExpression direction(R"(\s+(ASC|DESC)$)", QRegularExpression::CaseInsensitiveOption);
    IndexText found;
    qsizetype start = 0;
    for (const SQLToken &token : SQLLexer::tokenize(createIndex, DatabaseType::sqlite)) {
        if (token.depth == 0 && token.isWord(u"WHERE")) {
            found.condition = withSingleBlanks(createIndex.sliced(token.end()));
            break;
        }
        const bool isComma = token.depth == 1 && token.isSymbol(',');
        // The key before a comma must be taken before the start moves behind that comma.
        if (isComma || (token.depth == 0 && token.isSymbol(')')))
            found.keys << createIndex.sliced(start, token.position - start).trimmed().remove(direction);
        if (isComma || (token.depth == 0 && token.isSymbol('(')))
            start = token.end();
    }
    return found;
}

// The index of a primary key is left out, as the columns already tell of that key. Where a key has
// no name, the count of those found so far picks its text: in (a, lower(b)) the second key takes
// number 1 of the keys, "lower(b)".
QList<IndexInfo> readIndexes(SQLiteConnection &connection, const QString &table, const ObjectList &objects)
{
    QList<IndexInfo> indexes;
    auto row
        = connection.prepare(R"(SELECT name, "unique" FROM pragma_index_list(?, 'main') WHERE origin <> 'pk')", table);
    while (row.step()) {
        const QString definition = objects.indexDefinitions[row.text(0)];
        const IndexText text = readIndexText(definition);
        IndexInfo index { .name = row.text(0),
                          .isUnique = row.integer(1) == 1,
                          .indexType = "btree",
                          .predicate = text.condition,
                          .definition = definition };
        // An expression has no name.
        for (auto key = connection.prepare("SELECT name FROM pragma_index_info(?, 'main')", index.name); key.step();)
            index.columns << (key.isNull(0) ? text.keys.value(index.columns.size()) : key.text(0));
        indexes << index;
    }
    return indexes;
}

// In the order of the key, not of the table: PRIMARY KEY (b, a) gives b, then a.
QStringList readPrimaryKey(SQLiteConnection &connection, const QString &table)
{
    return readNames(
        connection.prepare("SELECT name FROM pragma_table_info(?, 'main') WHERE pk > 0 ORDER BY pk", table));
}

// A key over several columns gives one row for each, with the same id and a "seq" from 0. That
// number also finds the column in the parent's primary key if the key names none; past its end the
// name stays empty.
QList<ForeignKeyInfo> readForeignKeys(SQLiteConnection &connection, const QString &table, const ObjectList &objects)
{
    QList<ForeignKeyInfo> keys;
    auto row = connection.prepare(
        R"(SELECT id, seq, "from", "table", "to", on_delete, on_update FROM pragma_foreign_key_list(?, 'main'))",
        table);
    while (row.step()) {
        // A key may spell its parent in another case than the parent does itself.
        const QString parent = objects.tableNames.value(ObjectList::lowercased(row.text(3)), row.text(3));
        // A key that names no columns points to the parent's primary key.
        const QString target = row.isNull(4) ? readPrimaryKey(connection, parent).value(row.integer(1)) : row.text(4);
        // Column customer_id of the table orders gives "fk_orders_customer_id_0" for the id 0. The
        // three parts go in at once, so that a "%2" in a table's name is not filled in.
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

TableInfo readTable(SQLiteConnection &connection, const QString &name, SchemaTableKind kind, const QString &sql,
                    const ObjectList &objects)
{
    // After a plain SQLITE_ERROR the table stays in the list with what was read until then,
    // perhaps only its name. Other errors, such as a held lock or an interrupt, end the reading of
    // the whole schema.
    TableInfo table { .name = name, .schema = "main", .kind = kind };
    try {
        table.columns = readColumns(connection, name, sql);
        table.indexes = readIndexes(connection, name, objects);
        table.foreignKeys = readForeignKeys(connection, name, objects);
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
    const ObjectList objects = readObjectList(connection);
    SchemaEntry entry { .name = "main" };
    for (auto row = connection.prepare(tablesQuery); row.step();) {
        if (row.text(1) == "view")
            entry.views << readTable(connection, row.text(0), SchemaTableKind::view, row.text(2), objects);
        else
            entry.tables << readTable(connection, row.text(0), SchemaTableKind::table, row.text(2), objects);
    }
    return { { entry } };
}
