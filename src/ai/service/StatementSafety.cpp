#include "ai/service/StatementSafety.h"

#include "model/sql/PlainReading.h"
#include "model/sql/SQLEffects.h"

#include <QRegularExpression>

namespace {

using enum StatementSafety;

/// Whether each bracket, wherever it stands, belongs to a method that reads or to a value.
bool hasOnlyReadingCalls(const QString &text)
{
    static const QStringList known { "find",  "findOne",    "aggregate",  "countDocuments", "estimatedDocumentCount",
                                     "count", "distinct",   "sort",       "limit",          "skip",
                                     "hint",  "project",    "projection", "getCollection",  "explain",
                                     "Date",  "toArray",    "ObjectId",   "ISODate",        "NumberDecimal",
                                     "UUID",  "NumberLong", "NumberInt" };
    static const QRegularExpression call(R"((\w*)\()");
    for (const auto &match : call.globalMatch(text)) {
        if (!known.contains(match.captured(1)))
            return false;
    }
    return true;
}

StatementSafety classifyShellCommand(const QString &text)
{
    static const QRegularExpression drop(R"(\.drop(Database)?\()");
    static const QRegularExpression write(
        R"(\.((delete|insert|update)(One|Many)?|remove|replaceOne|findOneAnd\w+|bulkWrite)\(|\$(out|merge)\b)");
    // Either can spell what the others look for.
    static const QRegularExpression escape(R"(\\[ux]|`)");
    if (text.contains(drop))
        return dangerous;
    if (text.contains(write))
        return moderate;
    return hasOnlyReadingCalls(text) && !text.contains(escape) ? safe : unclear;
}

bool isDestructiveComment(const SQLToken &token)
{
    return token.kind == SQLToken::Kind::executableComment && destructiveKeyword(token.text, DatabaseType::mysql);
}

StatementSafety classifySQL(const QList<SQLToken> &statement, DatabaseType dialect)
{
    if (plainlyReads(statement, dialect))
        return safe;
    const SQLEffects effects = effectsOf(statement, dialect);
    if (effects.changesSchema || statement.first().isWord(u"TRUNCATE")
        || std::ranges::any_of(statement, isDestructiveComment))
        return dangerous;
    return effects.changesData && (effects.isQuery || effects.changesRows) ? moderate : unclear;
}

}

StatementSafety classifyStatement(const QString &text, DatabaseType dialect)
{
    if (dialect == DatabaseType::mongodb)
        return classifyShellCommand(text);
    StatementSafety worst = safe;
    for (const QList<SQLToken> &statement : SQLLexer::statements(text, dialect))
        worst = std::max(worst, classifySQL(statement, dialect));
    return worst;
}
