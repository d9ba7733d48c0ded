#include "model/sql/StatementPlace.h"

#include "model/sql/SplitSQLStatements.h"
#include "model/sql/SQLEffects.h"

using Tokens = QList<SQLToken>;

namespace {

/// Whether another statement may follow as a part of this one, as the SELECT of an INSERT does.
bool takesStatement(const Tokens &tokens)
{
    const SQLToken &first = tokens.first(), &last = tokens.last();
    if (last.depth > 0 || last.isSymbol('(') || !last.isTerminated
        || last.isAnyWord({ u"AS", u"UNION", u"ALL", u"DISTINCT", u"EXCEPT", u"INTERSECT", u"MINUS", u"FOR" }))
        return true;
    const auto isMainWord = [](const SQLToken &token) {
        return token.depth == 0
            && token.isAnyWord({ u"SELECT", u"VALUES", u"VALUE", u"TABLE", u"SET", u"DEFAULT", u"UPDATE", u"DELETE" });
    };
    // The body of a routine holds statements of its own.
    const auto isBody = [](const SQLToken &token) { return token.isWord(u"BEGIN"); };
    if (first.isAnyWord({ u"CREATE", u"ALTER" }))
        return std::ranges::any_of(tokens, isBody) || last.isAnyWord({ u"ROW", u"DO", u"ALSO", u"INSTEAD" });
    return first.isAnyWord({ u"INSERT", u"REPLACE", u"WITH", u"EXPLAIN" }) && std::ranges::none_of(tokens, isMainWord);
}

/// Nothing for what changes data: it may still wait for its WHERE, and no server runs it together with what follows.
std::optional<qsizetype> missingSemicolon(const Tokens &statement, DatabaseType dialect)
{
    const SQLEffects effects = effectsOf(statement, dialect);
    // Two that change the schema can be one: CREATE SCHEMA s CREATE TABLE t (…).
    const bool isForUser = effects.changesData && !effects.changesSchema;
    return isForUser ? std::nullopt : std::optional(statement.last().end());
}

}

QString withSemicolon(QString statement, DatabaseType dialect)
{
    Tokens code = SQLLexer::tokenize(statement, dialect);
    code.removeIf(std::mem_fn(&SQLToken::isComment));
    const bool isOpen = !code.isEmpty() && !code.last().isSymbol(';');
    return isOpen ? statement.insert(code.last().end(), ';') : statement;
}

/// Whether what takes the place of `replaced` is a part of the same statement as what stays around it. A semicolon in there
/// is one of a body.
static bool isPartOf(const Tokens &before, const Tokens &replaced, const Tokens &behind, DatabaseType dialect)
{
    const auto isSemicolon = [](const SQLToken &token) { return token.isSymbol(';'); };
    if (before.isEmpty() && behind.isEmpty())
        return false;
    const bool goesOn = !behind.isEmpty() // as in UPDATE t SET, FROM t USE INDEX
        && (!effectsOf(behind, dialect).isKnown
            || (behind.first().isWord(u"USE") && behind.value(1).isAnyWord({ u"INDEX", u"KEY" }))
            || (behind.first().isWord(u"SET") && !effectsOf(replaced, dialect).isQuery));
    // The END of a routine may lack its semicolon. Within the body another one follows.
    const auto isEnd = [](const SQLToken &token) { return token.isWord(u"END"); };
    const bool isBehindBody
        = !before.isEmpty() && isEnd(before.last()) && !goesOn && std::ranges::none_of(behind, isEnd);
    if (std::ranges::any_of(before + replaced + behind, isSemicolon))
        return !isBehindBody
            && (!replaced.isEmpty() || (!before.isEmpty() && (!behind.isEmpty() || isSemicolon(before.last()))));
    const auto isRoutine
        = [](const SQLToken &token) { return token.isAnyWord({ u"PROCEDURE", u"FUNCTION", u"TRIGGER" }); };
    const bool isBegun = !before.isEmpty()
        && ((before.first().isWord(u"CREATE") && std::ranges::any_of(before, isRoutine)) || takesStatement(before));
    return !replaced.isEmpty() && (isBegun || goesOn);
}

bool belongsToMore(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect)
{
    return std::ranges::any_of(splitSQLStatements(text, dialect), [&](QStringView statement) {
        const qsizetype offset = statement.begin() - text.begin();
        Tokens before, replaced, behind;
        bool isTokenCut = false;
        for (const SQLToken &token : SQLLexer::tokenize(statement, dialect)) {
            if (token.isComment())
                continue;
            const qsizetype from = offset + token.position, to = offset + token.end();
            (to <= start ? before : from >= end ? behind : replaced) << token;
            isTokenCut |= (from < start && to > start) || (from < end && to > end);
        }
        return isTokenCut || isPartOf(before, replaced, behind, dialect);
    });
}

std::optional<StatementPlace> placeForStatement(QStringView statement, QStringView text, qsizetype caret,
                                                DatabaseType dialect)
{
    if (!effectsOf(SQLLexer::statements(statement, dialect).value(0), dialect).isKnown)
        return std::nullopt;
    StatementPlace place { caret };
    Tokens before, behind;
    bool isInsideWord = false;
    const Tokens tokens = SQLLexer::tokenize(text, dialect);
    auto token = tokens.begin();
    for (; token != tokens.end() && !(token->isSymbol(';') && token->position >= caret); ++token) {
        const bool isAround = token->position < caret && token->end() > caret;
        if (token->isComment()) {
            const bool isOnItsLine = token->kind == SQLToken::Kind::lineComment && token->end() == caret;
            if (isAround || isOnItsLine) // and before its last blanks, which would hide that a new line is needed
                place.position = token->position + token->text.trimmed().size();
        } else if (token->isSymbol(';')) {
            before.clear();
        } else {
            isInsideWord |= isAround;
            (token->end() <= caret ? before : behind) << *token;
        }
    }

    place.isFollowed = !behind.isEmpty();
    if (before.isEmpty() && !isInsideWord)
        return place;
    if (!isInsideWord && takesStatement(before))
        return std::nullopt;
    if (!isInsideWord && (behind.isEmpty() || effectsOf(behind, dialect).isKnown)) {
        place.missingSemicolon = missingSemicolon(before, dialect);
        return place;
    }

    if (behind.first().depth > 0)
        return std::nullopt;
    if (token == tokens.end())
        return StatementPlace { behind.last().end(), missingSemicolon(before + behind, dialect) };
    const auto isCode = [](const SQLToken &other) { return !other.isComment() && !other.isSymbol(';'); };
    return StatementPlace { token->end(), {}, std::any_of(token, tokens.end(), isCode) };
}
