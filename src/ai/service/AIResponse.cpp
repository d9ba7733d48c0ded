#include "ai/service/AIResponse.h"

#include "model/sql/SQLEffects.h"

#include <QRegularExpression>

AIResponse AIResponse::parse(const QString &text, AIRequest::RequestType requestType, DatabaseType databaseType)
{
    if (requestType == AIRequest::RequestType::explainQuery)
        return { text };
    static const QRegularExpression fence("```(?:sql|mongodb)?");
    const auto envelope = AIChartEnvelope::parse(text);
    const QString sql = envelope ? envelope->sql : QString(text).remove(fence).trimmed();
    return { text, databaseType == DatabaseType::postgresql ? fixPostgreSQLIntervalSyntax(sql) : sql,
             envelope ? std::optional(envelope->chart) : std::nullopt };
}

bool looksLikeSQL(const QString &text, DatabaseType dialect)
{
    const QList<QList<SQLToken>> statements = SQLLexer::statements(text, dialect);
    if (statements.isEmpty())
        return false;
    const QList<SQLToken> &first = statements.first();
    const SQLToken &word = first.first();
    const SQLEffects effects = effectsOf(first, dialect);
    const bool beginsBlock = word.isWord(u"DO") && first.last().kind == SQLToken::Kind::string;
    const bool beginsTransaction = effects.transaction == SQLEffects::Transaction::begins
        && (first.size() == 1 || first.last().isWord(u"TRANSACTION"));
    // The other commands begin many a sentence.
    const bool isUnlikeProse = word.isWord(u"PRAGMA") || (effects.isQuery && !word.isWord(u"TABLE"))
        || (effects.isKnown && effects.changesData
            && !(word.isSymbol('(') || word.isAnyWord({ u"DO", u"EXECUTE", u"LOAD", u"LOCK" })));
    if (!isUnlikeProse && !beginsBlock && !beginsTransaction)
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
