#include "engines/sql/mysql/MySQLDeclarations.h"

#include "model/editing/SQLMutationBuilder.h"

#include <QRegularExpression>

QString MySQLDeclarations::expression(QString listed) const
{
    // MySQL escapes it once more, as if for a literal.
    static const QRegularExpression escaped(R"(\\([\\']))");
    return m_isMariaDB ? listed : listed.replace(escaped, "\\1");
}

QString MySQLDeclarations::generatedClause(const QString &listedExpression, const QString &extra) const
{
    return "GENERATED ALWAYS AS (" + expression(listedExpression)
        + (extra.contains("STORED") ? ") STORED" : ") VIRTUAL");
}

std::optional<QString> MySQLDeclarations::valueClause(const ColumnDefinition &column, const QString &extra) const
{
    static const QRegularExpression onUpdate(R"(on update (\w+(\(\d*\))?))", QRegularExpression::CaseInsensitiveOption);
    QStringList clauses;
    if (column.defaultValue)
        clauses << "DEFAULT " + defaultSQL(column, extra);
    if (const auto match = onUpdate.match(extra); match.hasMatch())
        clauses << "ON UPDATE " + match.captured(1);
    if (extra.contains("auto_increment"))
        clauses << "AUTO_INCREMENT";
    return clauses.isEmpty() ? std::nullopt : std::optional(clauses.join(' '));
}

QString MySQLDeclarations::defaultSQL(const ColumnDefinition &column, const QString &extra) const
{
    QString listed = *column.defaultValue;
    const bool isNow
        = listed.startsWith("CURRENT_TIMESTAMP") && (column.dataType == "timestamp" || column.dataType == "datetime");
    if (m_isMariaDB || isNow)
        return listed;
    if (extra.contains("DEFAULT_GENERATED"))
        return '(' + expression(listed) + ')';
    if (column.dataType == "bit" || (column.dataType.endsWith("binary") && listed.startsWith("0x")))
        return listed;
    // Not the builder's literal, which can be a function call: a default takes none.
    return '\'' + listed.replace('\\', "\\\\").replace('\'', "''") + '\'';
}

QString MySQLDeclarations::indexLine(const IndexInfo &index, const QStringList &parts)
{
    const QString list = '(' + parts.join(", ") + ')';
    if (index.name == "PRIMARY")
        return "PRIMARY KEY " + list;
    const bool isSpecial = index.indexType == "fulltext" || index.indexType == "spatial";
    const QString kind = isSpecial ? index.indexType.toUpper() + " KEY " : index.isUnique ? "UNIQUE KEY " : "KEY ";
    return kind + SQLMutationBuilder(DatabaseType::mysql).quoteIdentifier(index.name) + ' ' + list;
}
