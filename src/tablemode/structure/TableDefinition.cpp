#include "tablemode/structure/TableDefinition.h"

#include "model/editing/SQLMutationBuilder.h"
#include "tablemode/structure/PostgreSQLDefinition.h"

namespace {

// Indexes that SQLite makes by itself have no text.
constexpr auto sqliteQuery = R"(SELECT sql FROM main.sqlite_master
WHERE tbl_name = %1 AND sql NOT NULL
ORDER BY type NOT IN ('table', 'view'), type, rowid)";

QString leftOut(DatabaseType type)
{
    switch (type) {
    case DatabaseType::mysql: return "-- Left out: triggers and grants.\n\n";
    case DatabaseType::postgresql:
        return "-- Left out: owner, grants, triggers, rules, policies, statistics, tablespaces, compression,\n"
               "-- replica identity, clustering and invalid indexes.\n\n";
    default: return {};
    }
}

/// SQLite keeps a comment at the end of a view.
QString ended(const QString &statement)
{
    return statement + (statement.section('\n', -1).contains("--") ? "\n;" : ";");
}

}

QString TableDefinition::query(const TableInfo &table, DatabaseType type)
{
    const SQLMutationBuilder sql(type);
    const QString name = sql.literal(DatabaseValue::text(table.name));
    switch (type) {
    case DatabaseType::mysql:
        return QString(table.isView() ? "SHOW CREATE VIEW " : "SHOW CREATE TABLE ")
            + sql.qualifiedTableName(table.schema, table.name);
    case DatabaseType::sqlite: return QString(sqliteQuery).arg(name);
    default: return QString(postgreSQLDefinitionQuery).arg(sql.literal(DatabaseValue::text(table.schema)), name);
    }
}

QString TableDefinition::script(const QueryResult &answer, DatabaseType type)
{
    if (answer.rowCount == 0)
        throw DatabaseError::queryFailed("The database no longer has it.");
    const int column = type == DatabaseType::mysql ? 1 : 0; // after the name
    QStringList statements;
    for (qsizetype row = 0; row < answer.rowCount; ++row)
        statements << ended(answer.rows->value(row, column).description());
    return leftOut(type) + statements.join("\n\n");
}
