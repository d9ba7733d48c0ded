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

bool looksLikeSQL(const QString &text)
{
    static const QRegularExpression beginning(
        R"((?i)^\s*(SELECT|WITH|INSERT|UPDATE|DELETE|CREATE|ALTER|DROP|TRUNCATE|EXPLAIN)( |\r?\n|\s*$))");
    return beginning.match(text).hasMatch();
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
