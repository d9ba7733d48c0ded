/*
 * Decides where a whole SQL statement can go into a text that already holds SQL, and what has to
 * be added or dropped so that its neighbours stay intact. The tokens between two semicolons are
 * sorted into those before, in and behind a range or caret, and effectsOf then tells whether a run
 * of them begins a statement of its own. Offsets count from the start of the text passed in, so
 * they hold only until it is changed.
 */
#include "model/sql/StatementPlace.h"

#include "model/sql/SplitSQLStatements.h"
#include "model/sql/SQLEffects.h"

using Tokens = QList<SQLToken>;

namespace {

/// Whether another statement may follow as a part of this one, as the SELECT of an INSERT does.
bool takesStatement(const Tokens &tokens)
{
    const SQLToken &first = tokens.first(), &last = tokens.last();
    // Open parentheses, an open quote or a joining word at the end leave room for more, whatever
    // the statement is.
    if (last.depth > 0 || last.isSymbol('(') || !last.isTerminated
        || last.isAnyWord({ u"AS", u"UNION", u"ALL", u"DISTINCT", u"EXCEPT", u"INTERSECT", u"MINUS", u"FOR" }))
        return true;
    const auto isMainWord = [](const SQLToken &token) {
        return token.depth == 0
            && token.isAnyWord({ u"SELECT", u"VALUES", u"VALUE", u"TABLE", u"SET", u"DEFAULT", u"UPDATE", u"DELETE" });
    };
    // The body of a routine holds statements of its own.
    const auto isBody = [](const SQLToken &token) { return token.isWord(u"BEGIN"); };
    if (first.isWord(u"CREATE") && std::ranges::any_of(tokens, isBody))
        return true;
    if (first.isAnyWord({ u"CREATE", u"ALTER" }))
        return last.isAnyWord({ u"BEGIN", u"ATOMIC", u"ROW", u"DO", u"ALSO", u"INSTEAD" });
    // Only words outside parentheses count: INSERT INTO t (a) still waits for its VALUES, and WITH
    // x AS (SELECT 1) for its main query.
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

/// The END of a routine may lack its semicolon.
void leaveRoutine(Tokens &statement)
{
    // With END SELECT 1, the END goes, so that SELECT is judged as the first word.
    if (statement.size() > 1 && statement.first().isWord(u"END") && effectsOf(statement[1], statement.value(2)).isKnown)
        statement.removeFirst();
}

/// The code around a range and in it, from one semicolon to the next.
struct Surroundings {
    Tokens before, replaced, behind;
};

Surroundings surroundingsOf(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect)
{
    Surroundings found;
    // In 'SELECT 1; SELECT 2 WHERE x' with the range 10 to 18, the semicolon at 8 empties
    // `before`, SELECT 2 is replaced and WHERE x stands behind. A token across the start counts as
    // before, one across the end as behind.
    for (const SQLToken &token : SQLLexer::tokenize(text, dialect)) {
        if (token.isSymbol(';') && token.position >= end)
            break;
        if (token.isSymbol(';') && token.position < start)
            found.before.clear();
        else if (!token.isComment())
            (token.position < start ? found.before : token.end() > end ? found.behind : found.replaced) << token;
    }
    leaveRoutine(found.before);
    return found;
}

/// Whether it reaches every row, unless a WHERE follows.
bool lacksWhere(const Tokens &statement)
{
    const auto has = [&](QStringView word) {
        return std::ranges::any_of(statement,
                                   [&](const auto &token) { return token.depth == 0 && token.isWord(word); });
    };
    // A WHERE within a subquery has depth above 0 and limits nothing here. The statement must not
    // be empty.
    return (statement.first().isAnyWord({ u"UPDATE", u"DELETE" }) || has(u"SELECT")) && !has(u"WHERE");
}

}

QString withSemicolon(QString statement, DatabaseType dialect)
{
    Tokens code = SQLLexer::tokenize(statement, dialect);
    code.removeIf(std::mem_fn(&SQLToken::isComment));
    const bool isOpen = !code.isEmpty() && !code.last().isSymbol(';');
    // Behind the last token, not the last character: 'SELECT 1 -- note' gets its semicolon at 8,
    // in front of the comment.
    return isOpen ? statement.insert(code.last().end(), ';') : statement;
}

QString inFrontOfRest(QString statement, QStringView rest, DatabaseType dialect)
{
    Tokens code = SQLLexer::tokenize(statement, dialect);
    code.removeIf(std::mem_fn(&SQLToken::isComment));
    // Elsewhere an UPDATE can take a FROM, which would join every row.
    const bool takesRest = dialect == DatabaseType::mysql || SQLLexer::firstWord(rest, dialect).isWord(u"WHERE");
    // The statement must hold some code, since last() needs a token.
    if (takesRest && code.last().isSymbol(';') && lacksWhere(SQLLexer::statements(statement, dialect).last()))
        statement.remove(code.last().position, 1);
    // The line break keeps a line comment at the end from swallowing the rest.
    return statement + (rest.startsWith('\n') ? "" : "\n");
}

bool isFollowedByRest(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect)
{
    const auto [before, replaced, behind] = surroundingsOf(text, start, end, dialect);
    if (replaced.isEmpty() || replaced.last().isSymbol(';') || behind.isEmpty())
        return false;
    const SQLToken &next = behind.first();
    // USE and SET can begin statements, yet USE INDEX is a hint to the query in front, and SET
    // behind a replaced UPDATE t carries on with it.
    return !effectsOf(behind, dialect).isKnown
        || (next.isWord(u"USE") && behind.value(1).isAnyWord({ u"INDEX", u"KEY" }))
        || (next.isWord(u"SET") && !effectsOf(replaced, dialect).isQuery);
}

bool belongsToMore(QStringView text, qsizetype start, qsizetype end, DatabaseType dialect)
{
    const auto [before, replaced, behind] = surroundingsOf(text, start, end, dialect);
    const auto isRoutine
        = [](const SQLToken &token) { return token.isAnyWord({ u"PROCEDURE", u"FUNCTION", u"TRIGGER" }); };
    // A token reaching across either edge means that the range cuts through a word or quote.
    const bool isCut
        = (!before.isEmpty() && before.last().end() > start) || (!behind.isEmpty() && behind.first().position < end);
    const bool isBegun = !before.isEmpty()
        && (takesStatement(before) || (before.first().isWord(u"CREATE") && std::ranges::any_of(before, isRoutine)));
    const bool isBeforeBody = !behind.isEmpty() && behind.first().isWord(u"BEGIN");
    // `before` starts anew at each semicolon, so only endsInBody, which reads from the start of
    // the text, notices a routine opened earlier.
    return isCut || (isBegun && (!replaced.isEmpty() || isBeforeBody)) || endsInBody(text.first(start), dialect);
}

std::optional<StatementPlace> placeForStatement(QStringView statement, QStringView text, qsizetype caret,
                                                DatabaseType dialect)
{
    const QList<Tokens> statements = SQLLexer::statements(statement, dialect);
    if (!effectsOf(statements.value(0), dialect).isKnown)
        return std::nullopt;
    StatementPlace place { caret };
    Tokens before, behind;
    bool isInsideWord = false;
    const Tokens tokens = SQLLexer::tokenize(text, dialect);
    auto token = tokens.begin();
    // Stops at the semicolon that ends the statement around the caret, or at the end of the text;
    // which of them it was matters below.
    for (; token != tokens.end() && !(token->isSymbol(';') && token->position >= caret); ++token) {
        const bool isAround = token->position < caret && token->end() > caret;
        if (token->isComment()) {
            // Right behind a line comment, new text would still become part of it.
            const bool isOnItsLine = token->kind == SQLToken::Kind::lineComment && token->end() == caret;
            if (isAround || isOnItsLine) // and before its last blanks, which would hide that a new line is needed
                place.position = token->position + token->text.trimmed().size();
        } else if (token->isSymbol(';')) {
            before.clear();
        } else {
            // A word around the caret goes to `behind`, which is therefore not empty when
            // isInsideWord is set.
            isInsideWord |= isAround;
            (token->end() <= caret ? before : behind) << *token;
        }
    }

    leaveRoutine(before);
    place.isFollowed = !behind.isEmpty();
    if (before.isEmpty() && !isInsideWord) {
        place.hasRest
            = place.isFollowed && behind.first().isAnyWord({ u"WHERE", u"FROM" }) && lacksWhere(statements.last());
        return place;
    }
    if (!isInsideWord && takesStatement(before))
        return std::nullopt;
    // The caret stands between two statements, or behind the last one. The semicolon's offset is
    // not beyond the position, so inserting it first shifts the position by one.
    if (!isInsideWord && (behind.isEmpty() || effectsOf(behind, dialect).isKnown)) {
        place.missingSemicolon = missingSemicolon(before, dialect);
        return place;
    }

    // Within parentheses the new statement could be a subquery.
    if (behind.first().depth > 0)
        return std::nullopt;
    // No semicolon ends the statement around the caret, so both offsets are its end: 15 for
    // 'SELECT a FROM t' with the caret in front of FROM.
    if (token == tokens.end())
        return StatementPlace { behind.last().end(), missingSemicolon(before + behind, dialect) };
    const auto isCode = [](const SQLToken &other) { return !other.isComment() && !other.isSymbol(';'); };
    return StatementPlace { token->end(), {}, std::any_of(token, tokens.end(), isCode) };
}
