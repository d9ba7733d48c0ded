#include "tablemode/structure/TableDefinition.h"

#include "model/editing/SQLMutationBuilder.h"
#include "tablemode/structure/PostgreSQLDefinition.h"

#include <QRegularExpression>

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
        return "-- Left out: owner, grants, triggers, rules, row security, publications, statistics, tablespaces,\n"
               "-- compression, replica identity, clustering and invalid indexes.\n\n";
    default: return {};
    }
}

/// SQLite keeps a comment at the end of a view.
QString ended(const QString &statement)
{
    return statement + (statement.section('\n', -1).contains("--") ? "\n;" : ";");
}

/// MariaDB writes the bytes of a default as they are, also where they are no text.
QString withBytesAsHex(std::string_view sent)
{
    static const QRegularExpression quoted(R"(`[^`]*`|'((?:[^'\\]|''|\\.)*+)')",
                                           QRegularExpression::DotMatchesEverythingOption);
    static const QHash<char, char> controls { { '0', '\0' }, { 'n', '\n' }, { 'r', '\r' } };
    const QByteArray definition(sent.data(), qsizetype(sent.size()));
    const QString text = QString::fromLatin1(definition);
    QByteArray readable;
    qsizetype end = 0;
    for (const QRegularExpressionMatch &match : quoted.globalMatch(text)) {
        const QByteArray written = match.captured(1).toLatin1();
        if (written.isValidUtf8())
            continue;
        QByteArray bytes;
        for (qsizetype at = 0; at < written.size(); ++at) {
            const bool isEscaped = written[at] == '\\' || written[at] == '\'';
            at += isEscaped;
            bytes += isEscaped ? controls.value(written[at], written[at]) : written[at];
        }
        readable += definition.mid(end, match.capturedStart() - end) + "X'" + bytes.toHex() + '\'';
        end = match.capturedEnd();
    }
    return QString::fromUtf8(readable + definition.mid(end));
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
    if (answer.rows->count() == 0)
        throw DatabaseError::queryFailed("The database no longer has it.");
    const int column = type == DatabaseType::mysql ? 1 : 0; // after the name
    QStringList statements;
    for (qsizetype row = 0; row < answer.rows->count(); ++row)
        statements << ended(type == DatabaseType::mysql ? withBytesAsHex(answer.rows->bytes(row, column))
                                                        : answer.rows->value(row, column).description());
    return leftOut(type) + statements.join("\n\n");
}
