#include "engines/sql/mysql/MySQLCatalog.h"

#include "engines/sql/mysql/MySQLDeclarations.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "model/editing/SQLMutationBuilder.h"

#include <QHash>
#include <QRegularExpression>

namespace {

constexpr auto tablesQuery = R"(SELECT TABLE_NAME, TABLE_TYPE, TABLE_SCHEMA <=> DATABASE()
FROM information_schema.TABLES
WHERE TABLE_SCHEMA = %1 AND TABLE_TYPE <> 'SEQUENCE'
ORDER BY TABLE_NAME)";

constexpr auto collationQuery = "SELECT DEFAULT_COLLATION_NAME FROM information_schema.SCHEMATA WHERE SCHEMA_NAME = %1";

// What stands in /*! … */ is read only by the servers that have that column.
constexpr auto columnsQuery = R"(SELECT TABLE_NAME, COLUMN_NAME, COLUMN_TYPE, DATA_TYPE,
       IS_NULLABLE, COLUMN_DEFAULT, ORDINAL_POSITION, COLUMN_KEY, EXTRA, COLLATION_NAME,
       COALESCE(NULL /*!50706 , GENERATION_EXPRESSION */ /*M!100205 , GENERATION_EXPRESSION */)
FROM information_schema.COLUMNS
WHERE TABLE_SCHEMA = %1
ORDER BY TABLE_NAME, ORDINAL_POSITION)";

constexpr auto indexesQuery = R"(SELECT TABLE_NAME, INDEX_NAME, COLUMN_NAME, NON_UNIQUE,
       INDEX_TYPE, SUB_PART, COLLATION, COALESCE(NULL /*!80013 , EXPRESSION */)
FROM information_schema.STATISTICS
WHERE TABLE_SCHEMA = %1
ORDER BY TABLE_NAME, INDEX_NAME, SEQ_IN_INDEX)";

// Both sides name the database: MariaDB would else open every table of the server.
constexpr auto foreignKeysQuery = R"(SELECT kcu.TABLE_NAME, kcu.CONSTRAINT_NAME, kcu.COLUMN_NAME,
       kcu.REFERENCED_TABLE_SCHEMA, kcu.REFERENCED_TABLE_NAME, kcu.REFERENCED_COLUMN_NAME,
       rc.DELETE_RULE, rc.UPDATE_RULE
FROM information_schema.KEY_COLUMN_USAGE kcu
JOIN information_schema.REFERENTIAL_CONSTRAINTS rc
    ON rc.CONSTRAINT_NAME = kcu.CONSTRAINT_NAME
    AND rc.TABLE_NAME = kcu.TABLE_NAME
WHERE kcu.TABLE_SCHEMA = %1
  AND rc.CONSTRAINT_SCHEMA = %1
  AND kcu.REFERENCED_TABLE_NAME IS NOT NULL
ORDER BY kcu.TABLE_NAME, kcu.CONSTRAINT_NAME, kcu.ORDINAL_POSITION)";

constexpr auto routinesQuery = R"(SELECT ROUTINE_NAME, DATA_TYPE, ROUTINE_TYPE
FROM information_schema.ROUTINES
WHERE ROUTINE_SCHEMA = %1
ORDER BY ROUTINE_NAME)";

QString about(const QString &database, const QString &query)
{
    return query.arg(SQLMutationBuilder(DatabaseType::mysql).literal(DatabaseValue::text(database)));
}

struct Row {
    std::shared_ptr<const ResultRows> rows;
    qsizetype row;

    /// As text.
    std::optional<QString> cell(int column) const
    {
        return rows->isNull(row, column) ? std::nullopt : std::optional(fromUtf8(rows->bytes(row, column)));
    }
    QString text(int column, const QString &forNull = {}) const { return cell(column).value_or(forNull); }
};

QList<Row> rowsOf(const QueryResult &result)
{
    QList<Row> rows;
    for (qsizetype row = 0; row < result.rows->count(); ++row)
        rows.append({ result.rows, row });
    return rows;
}

QString unescapedLabel(QStringView label)
{
    static const QHash<QChar, QChar> controls { { '0', '\0' }, { 'n', '\n' }, { 'r', '\r' } };
    QString text;
    for (qsizetype at = 0; at < label.size(); ++at) {
        const bool isEscape = (label[at] == '\\' || label[at] == '\'') && at + 1 < label.size();
        at += isEscape;
        text += isEscape ? controls.value(label[at], label[at]) : label[at];
    }
    return text;
}

/// The labels of "enum('small','x''y')"; nothing for any other type.
std::optional<QStringList> parseEnumValues(const QString &columnType)
{
    if (!columnType.startsWith("enum(", Qt::CaseInsensitive))
        return std::nullopt;
    static const QRegularExpression quotedLabel("'((?:[^']|'')*+)'");
    QStringList labels;
    for (const auto &match : quotedLabel.globalMatch(columnType))
        labels << unescapedLabel(match.capturedView(1));
    return labels.isEmpty() ? std::nullopt : std::optional(labels);
}

using TablesByName = QHash<QString, TableInfo>;

void addColumns(TablesByName &tables, const QList<Row> &databases, const QList<Row> &columns,
                const MySQLConnection &connection)
{
    const bool isMariaDB = connection.isMariaDB();
    // The records hold no options of tables, so a column names its collation wherever it is not the database's.
    const QString usualCollation = databases.isEmpty() ? QString() : databases.first().text(0);
    const MySQLDeclarations declarations(isMariaDB);
    for (const Row &row : columns) {
        // MariaDB gives the default as SQL, in which a text is quoted and a bare NULL means none.
        const bool hasNoDefault = isMariaDB && row.text(5) == "NULL";
        const bool hasOwnCollation = row.cell(9) && row.text(9) != usualCollation;
        ColumnDefinition column { .name = row.text(1),
                                  .dataType = row.text(3),
                                  .isNullable = row.text(4, "YES") == "YES",
                                  .defaultValue = hasNoDefault ? std::nullopt : row.cell(5),
                                  .isPrimaryKey = row.text(7) == "PRI",
                                  .position = row.text(6).toInt(),
                                  .enumValues = parseEnumValues(row.text(2)),
                                  .declaredType = row.text(2) + (hasOwnCollation ? " COLLATE " + row.text(9) : "") };
        column.valueClause = !row.text(10).isEmpty() ? declarations.generatedClause(row.text(10), row.text(8))
                                                     : declarations.valueClause(column, row.text(8));
        column.reusesNumbers = column.valueClause == "AUTO_INCREMENT" && connection.reusesNumbers();
        tables[row.text(0)].columns << column;
    }
}

void addIndexes(TablesByName &tables, const QList<Row> &indexes, bool isMariaDB)
{
    const MySQLDeclarations declarations(isMariaDB);
    QStringList parts;
    for (const Row &row : indexes) {
        TableInfo &table = tables[row.text(0)];
        if (table.indexes.isEmpty() || table.indexes.last().name != row.text(1)) {
            table.indexes << IndexInfo { .name = row.text(1),
                                         .isUnique = row.text(3, "1") != "1",
                                         .indexType = row.text(4, "btree").toLower() };
            parts.clear();
        }
        IndexInfo &index = table.indexes.last();
        // A spatial index reports a length that it does not take.
        const QString length = row.cell(5) && index.indexType != "spatial" ? '(' + row.text(5) + ')' : QString();
        index.columns << row.text(2, declarations.expression(row.text(7))) + length;

        const QString part = row.cell(7)
            ? '(' + index.columns.last() + ')'
            : SQLMutationBuilder(DatabaseType::mysql).quoteIdentifier(row.text(2)) + length;
        parts << part + (row.text(6) == "D" ? " DESC" : "");
        index.definition = MySQLDeclarations::indexLine(index, parts);

        const auto column = std::ranges::find(table.columns, row.text(2), &ColumnDefinition::name);
        if (index.name == "PRIMARY" && column != table.columns.end())
            column->primaryKeyPosition = int(parts.size());
    }
}

void addForeignKeys(TablesByName &tables, const QList<Row> &foreignKeys, const QString &database)
{
    for (const Row &row : foreignKeys) {
        // A key into another database must not lead to a table of the same name in this one.
        const bool staysInDatabase = row.text(3).compare(database, Qt::CaseInsensitive) == 0;
        tables[row.text(0)].foreignKeys << ForeignKeyInfo { .name = row.text(1),
                                                            .sourceColumn = row.text(2),
                                                            .referencedSchema
                                                            = staysInDatabase ? std::nullopt : row.cell(3),
                                                            .referencedTable = row.text(4),
                                                            .referencedColumn = row.text(5),
                                                            .onDelete = row.text(6, "NO ACTION"),
                                                            .onUpdate = row.text(7, "NO ACTION") };
    }
}

}

namespace MySQLCatalog {

SchemaInfo readSchema(MySQLConnection &connection, const QString &database)
{
    QStringList queries { tablesQuery, collationQuery, columnsQuery, indexesQuery, foreignKeysQuery };
    for (QString &query : queries)
        query = about(database, query);
    MySQLPipeline answers(connection, queries);
    const QList<Row> tableRows = rowsOf(answers.next());
    const QList<Row> databases = rowsOf(answers.next());
    TablesByName tables;
    addColumns(tables, databases, rowsOf(answers.next()), connection);
    addIndexes(tables, rowsOf(answers.next()), connection.isMariaDB());
    addForeignKeys(tables, rowsOf(answers.next()), database);

    SchemaEntry entry { .name = database };
    for (const Row &row : tableRows) {
        TableInfo table = tables.take(row.text(0));
        table.name = row.text(0);
        table.schema = database;
        table.kind = row.text(1) == "VIEW" ? SchemaTableKind::view : SchemaTableKind::table;
        table.needsSchema = row.text(2) != "1";
        (table.isView() ? entry.views : entry.tables) << table;
    }
    return { { entry } };
}

SchemaInfo readRoutines(MySQLConnection &connection, SchemaInfo schema)
{
    SchemaEntry &entry = schema.schemas.first();
    for (const Row &row : rowsOf(connection.execute(about(entry.name, routinesQuery)))) {
        if (row.text(2) == "FUNCTION")
            entry.functions << FunctionInfo { .name = row.text(0), .returnType = row.text(1), .schema = entry.name };
        else
            entry.procedures << ProcedureInfo { .name = row.text(0), .schema = entry.name };
    }
    return schema;
}

QString readRoutineSource(MySQLConnection &connection, const RoutineRef &routine)
{
    const QString kind = routine.kind == RoutineRef::Kind::function ? "FUNCTION" : "PROCEDURE";
    const QString name = SQLMutationBuilder(DatabaseType::mysql).qualifiedTableName(routine.schema, routine.name);
    const QueryResult result = connection.execute("SHOW CREATE " + kind + ' ' + name);
    constexpr int definition = 2; // NULL for a user who may not see it
    const bool isShown = result.rowCount > 0 && !result.rows->isNull(0, definition);
    return isShown ? fromUtf8(result.rows->bytes(0, definition)) : "-- No source found";
}

}
