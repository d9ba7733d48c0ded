#include "ai/service/StatementSafety.h"

#include "model/sql/SQLEffects.h"
#include "model/sql/SQLLexer.h"

#include <QRegularExpression>

namespace {

using enum StatementSafety;

StatementSafety classifyShellCommand(const QString &text)
{
    static const QRegularExpression drop(R"(\.drop(Database)?\()");
    static const QRegularExpression write(
        R"(\.((delete|insert|update)(One|Many)|remove|replaceOne|findOneAnd\w+|bulkWrite)\()");
    return text.contains(drop) ? dangerous : text.contains(write) ? moderate : safe;
}

bool changesData(const SQLToken &token) { return token.isAnyWord({ u"INSERT", u"UPDATE", u"DELETE", u"MERGE" }); }

StatementSafety classifySQL(const QList<SQLToken> &statement, DatabaseType dialect)
{
    const SQLToken &first = statement.first();
    if (first.kind == SQLToken::Kind::executableComment && destructiveKeyword(first.text, dialect))
        return dangerous;
    if (first.isAnyWord({ u"CREATE", u"DROP", u"ALTER", u"TRUNCATE" }))
        return dangerous;
    if (changesData(first) || first.isWord(u"REPLACE"))
        return moderate;
    return first.isWord(u"WITH") && std::ranges::any_of(statement, changesData) ? moderate : safe;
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
