#include "bridge/tools/AgentSQL.h"

#include "model/sql/ReadOnlySQLQuery.h"
#include "model/sql/SQLLexer.h"

bool isWriteStatement(const QString &sql)
{
    static constexpr std::array writeKeywords
        = { u"INSERT", u"UPDATE", u"DELETE", u"DROP", u"ALTER", u"TRUNCATE", u"CREATE", u"GRANT", u"REVOKE" };
    const QStringView text = QStringView(sql).trimmed();
    return std::ranges::any_of(writeKeywords,
                               [text](QStringView word) { return text.startsWith(word, Qt::CaseInsensitive); });
}

static bool isReadingStatement(const QList<SQLToken> &tokens, DatabaseType dialect)
{
    // A read-only transaction does not keep MySQL from writing INTO a file.
    const auto mayWriteFile = [](const SQLToken &token) {
        return token.isWord(u"INTO") || token.kind == SQLToken::Kind::executableComment;
    };
    if (dialect == DatabaseType::mysql && std::ranges::any_of(tokens, mayWriteFile))
        return false;

    const auto first = std::ranges::find_if(tokens, [](const SQLToken &token) { return !token.isSymbol('('); });
    if (first == tokens.end())
        return false;
    if (first->isWord(u"PRAGMA"))
        return std::ranges::none_of(tokens, [](const SQLToken &token) { return token.isSymbol('='); });
    return first->isAnyWord({ u"SELECT", u"WITH", u"VALUES", u"TABLE", u"SHOW", u"DESCRIBE", u"DESC", u"EXPLAIN" });
}

bool looksLikeReading(const QString &sql, DatabaseType dialect)
{
    return std::ranges::all_of(SQLLexer::statements(sql, dialect), [dialect](const QList<SQLToken> &tokens) {
        return isReadingStatement(tokens, dialect);
    });
}

QString limitedSQL(const QString &sql, qint64 limit, DatabaseType dialect)
{
    const QString trimmed = sql.trimmed();
    if (trimmed.contains("LIMIT", Qt::CaseInsensitive))
        return trimmed;
    return ReadOnlySQLQuery::withRowLimit(trimmed, limit, dialect).value_or(trimmed);
}
