#include "ai/chat/conversation/AIQueryLanguage.h"

#include "ai/service/AIResponse.h"
#include "model/sql/ReadOnlySQLQuery.h"

#include <QRegularExpression>

DatabaseType sqlDialect(DatabaseType dialect)
{
    return dialect == DatabaseType::mongodb ? DatabaseType::postgresql : dialect;
}

static bool isSingleQuery(const QString &code, DatabaseType dialect)
{
    try {
        ReadOnlySQLQuery::prepare(code, 1, dialect);
        return true;
    } catch (const ReadOnlySQLQueryError &) {
        return false;
    }
}

std::optional<AIQueryLanguage> detectQueryLanguage(const QString &text, DatabaseType dialect)
{
    // Text about a command names it too, but does not begin with it.
    static const QRegularExpression command(R"(\A(?:\s|//[^\n]*+|/\*(?s:.*?)\*/)*+db(?:\s*\.\s*[\w$-]+)+\()");
    if (text.contains(command))
        return AIQueryLanguage::mongoShell;
    return looksLikeSQL(text, sqlDialect(dialect)) ? std::optional(AIQueryLanguage::sql) : std::nullopt;
}

AIQueryLanguage codeBlockLanguage(const QString &info, DatabaseType dialect)
{
    static const QStringList sqlNames { "sql",   "postgresql", "postgres", "psql",   "pgsql",
                                        "mysql", "mariadb",    "sqlite",   "sqlite3" };
    static const QStringList shellNames { "mongo", "mongoshell", "mongodb" };
    const QString name = info.section(' ', 0, 0);
    if (sqlNames.contains(name, Qt::CaseInsensitive))
        return AIQueryLanguage::sql;
    const bool isShell = shellNames.contains(name, Qt::CaseInsensitive) || dialect == DatabaseType::mongodb;
    return isShell ? AIQueryLanguage::mongoShell : AIQueryLanguage::sql;
}

ProposedQuery::ProposedQuery(QString code, AIQueryLanguage language, DatabaseType dialect)
    : code(std::move(code)),
      language(language),
      dialect(dialect),
      safety(classifyStatement(this->code,
                               language == AIQueryLanguage::sql ? sqlDialect(dialect) : DatabaseType::mongodb)),
      isRunnable(language == AIQueryLanguage::sql && dialect != DatabaseType::mongodb
                 && isSingleQuery(this->code, dialect))
{
}
