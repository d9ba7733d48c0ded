#include "ai/service/AIResponse.h"

#include "model/sql/SQLLexer.h"

#include <QRegularExpression>

AIResponse AIResponse::parse(const QString &text, AIRequest::RequestType requestType, DatabaseType databaseType)
{
    if (requestType == AIRequest::RequestType::explainQuery)
        return { text };
    const auto envelope = AIChartEnvelope::parse(text);
    const QString sql = envelope ? envelope->sql : QString(text).remove("```sql").remove("```").trimmed();
    return { text, databaseType == DatabaseType::postgresql ? fixPostgreSQLIntervalSyntax(sql) : sql,
             envelope ? std::optional(envelope->chart) : std::nullopt };
}

bool looksLikeSQL(const QString &text, DatabaseType dialect)
{
    const QList<QList<SQLToken>> statements = SQLLexer::statements(text, dialect);
    if (statements.isEmpty())
        return false;
    const QList<SQLToken> &first = statements.first();
    const auto word = std::ranges::find_if(first, [](const SQLToken &token) { return !token.isSymbol('('); });
    const bool beginsQuery = word != first.end() && word->isAnyWord({ u"SELECT", u"WITH", u"VALUES" });
    const bool beginsBlock = first.first().isWord(u"DO") && first.last().kind == SQLToken::Kind::string;
    const bool beginsTransaction
        = first.first().isAnyWord({ u"BEGIN", u"START" }) && (first.size() == 1 || first.last().isWord(u"TRANSACTION"));
    if (!beginsQuery && !beginsBlock && !beginsTransaction
        && !first.first().isAnyWord({ u"INSERT",  u"UPDATE",   u"DELETE",  u"MERGE",   u"REPLACE", u"CREATE",  u"ALTER",
                                      u"DROP",    u"TRUNCATE", u"RENAME",  u"COMMENT", u"GRANT",   u"REVOKE",  u"CALL",
                                      u"SHOW",    u"DESCRIBE", u"DESC",    u"EXPLAIN", u"PRAGMA",  u"REFRESH", u"COPY",
                                      u"ANALYZE", u"VACUUM",   u"REINDEX", u"OPTIMIZE" }))
        return false;
    // A sentence may begin with such a word too, but no statement ends like one.
    const SQLToken &last = statements.last().last();
    const SQLToken before = statements.last().value(statements.last().size() - 2);
    const bool isQuestion = last.isSymbol('?') && before.kind == SQLToken::Kind::word && before.end() == last.position;
    return !isQuestion && !last.isSymbol('.') && !last.isSymbol('!') && !last.isSymbol(':');
}

QString fixPostgreSQLIntervalSyntax(const QString &sql)
{
    static const QRegularExpression bareInterval(
        R"((?i)INTERVAL\s+(\d+)\s+(DAY|HOUR|MINUTE|SECOND|MONTH|YEAR|WEEK)S?\b)");
    QString fixed;
    qsizetype copied = 0;
    for (const SQLToken &token : SQLLexer::tokenize(sql, DatabaseType::postgresql)) {
        if (!token.isWord(u"INTERVAL"))
            continue;
        const auto match = bareInterval.match(sql, token.position, QRegularExpression::NormalMatch,
                                              QRegularExpression::AnchorAtOffsetMatchOption);
        if (!match.hasMatch())
            continue;
        const QString number = match.captured(1);
        fixed += sql.mid(copied, token.position - copied);
        fixed += "INTERVAL '" + number + ' ' + match.captured(2).toLower() + (number == "1" ? "'" : "s'");
        copied = match.capturedEnd();
    }
    return fixed + sql.mid(copied);
}
