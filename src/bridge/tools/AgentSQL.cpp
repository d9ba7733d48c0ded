#include "bridge/tools/AgentSQL.h"

#include "model/sql/ReadOnlySQLQuery.h"

bool isWriteStatement(const QString &sql)
{
    const SQLEffects effects = effectsOf(SQLLexer::firstWord(sql, DatabaseType::postgresql));
    return effects.isKnown && effects.changesData;
}

/// A read-only transaction does not keep MySQL from writing INTO a file.
static bool mayWriteFile(const SQLToken &token)
{
    return token.isWord(u"INTO") || token.kind == SQLToken::Kind::executableComment;
}

/// As SELECT … FOR UPDATE and LOCK IN SHARE MODE do.
static bool locksRows(const QList<SQLToken> &query)
{
    const auto isShare = [](const SQLToken &before, const SQLToken &token) {
        return before.isAnyWord({ u"FOR", u"KEY", u"IN" }) && token.isWord(u"SHARE");
    };
    return std::ranges::any_of(query, [](const SQLToken &token) { return token.isWord(u"UPDATE"); })
        || std::ranges::adjacent_find(query, isShare) != query.end();
}

AgentText readAgentText(const QString &sql, DatabaseType dialect)
{
    AgentText text { .looksLikeReading = true, .mayWrite = false };
    QList<SQLEffects::Transaction> parts;
    for (const QList<SQLToken> &statement : SQLLexer::statements(sql, dialect)) {
        const SQLEffects effects = effectsOf(statement, dialect);
        text.looksLikeReading &= (effects.isQuery || !effects.isKnown)
            && !(dialect == DatabaseType::mysql && std::ranges::any_of(statement, mayWriteFile));
        // These locks are kept only within a transaction, as a change belongs into one.
        text.mayWrite |= !effects.isQuery || effects.changesData || locksRows(statement);
        text.trace = std::max(text.trace, effects.trace);
        parts << effects.transaction;
    }
    text.mayWrite |= parts.size() > 1;
    text.furnishesSession = text.trace != SQLEffects::Trace::none || furnishesSession(sql, dialect);
    const auto ends = [](SQLEffects::Transaction part) { return part > SQLEffects::Transaction::begins; };
    if (parts.value(0) == SQLEffects::Transaction::begins)
        text.part = ends(parts.last()) ? TransactionPart::whole : TransactionPart::beginning;
    else if (ends(parts.value(0)))
        text.part = TransactionPart::end;
    return text;
}

LimitedSQL limitedSQL(const QString &sql, qint64 limit, DatabaseType dialect)
{
    const QString trimmed = sql.trimmed();
    if (ReadOnlySQLQuery::hasRowLimit(trimmed, dialect))
        return { trimmed, std::nullopt };
    return { ReadOnlySQLQuery::withRowLimit(trimmed, limit, dialect).value_or(trimmed), limit };
}
