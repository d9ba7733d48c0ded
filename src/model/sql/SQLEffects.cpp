#include "model/sql/SQLEffects.h"

#include "model/sql/SQLLexer.h"

/// Behind the mark and the version number, which may touch the first word.
static QStringView codeOf(QStringView executableComment)
{
    const QStringView content = executableComment.mid(executableComment.indexOf(u'!') + 1);
    return { std::ranges::find_if(content, [](QChar c) { return !c.isDigit(); }), content.end() };
}

std::optional<QString> destructiveKeyword(QStringView sql, DatabaseType dialect)
{
    bool followsOn = false;
    SQLLexer lexer(sql, dialect);
    while (const auto token = lexer.next()) {
        if (token->isComment())
            continue;
        if (token->isAnyWord({ u"DROP", u"TRUNCATE" }) || (token->isWord(u"DELETE") && !followsOn))
            return token->text.toString().toUpper();
        if (token->kind == SQLToken::Kind::executableComment) {
            if (auto keyword = destructiveKeyword(codeOf(token->text), dialect))
                return keyword;
        }
        followsOn = token->isWord(u"ON");
    }
    return std::nullopt;
}

bool mayChangeData(QStringView statement, DatabaseType dialect)
{
    if (!SQLLexer::firstWord(statement, dialect).isAnyWord({ u"SELECT", u"WITH", u"VALUES", u"TABLE" }))
        return true;
    bool isLockClause = false; // FOR UPDATE, FOR NO KEY UPDATE
    for (SQLLexer lexer(statement, dialect); const auto token = lexer.next();) {
        if (token->isComment())
            continue;
        if (token->kind == SQLToken::Kind::executableComment || (token->isWord(u"UPDATE") && !isLockClause)
            || token->isAnyWord({ u"INSERT", u"DELETE", u"MERGE", u"INTO" }))
            return true;
        isLockClause = token->isAnyWord({ u"FOR", u"KEY" });
    }
    return false;
}

bool mayChangeSchema(QStringView sql, DatabaseType dialect)
{
    bool startsStatement = true;
    SQLLexer lexer(sql, dialect);
    while (const auto token = lexer.next()) {
        if (token->isComment())
            continue;
        // Only PostgreSQL keeps such a change open from one run to the next.
        const bool mayTakeBack = dialect == DatabaseType::postgresql && token->isAnyWord({ u"ROLLBACK", u"ABORT" });
        if (startsStatement && (mayTakeBack || token->isAnyWord({ u"CREATE", u"ALTER", u"DROP", u"RENAME" })))
            return true;
        startsStatement = token->isSymbol(';');
    }
    return false;
}
