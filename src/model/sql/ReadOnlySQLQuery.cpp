/*
 * Checks that a text is one reading query and caps the rows it returns. prepare() throws where a
 * check fails; otherwise it lowers the LIMIT or FETCH that is there, appends a LIMIT or puts the
 * query in brackets with a LIMIT outside. withRowLimit() only appends, and returns nothing where
 * it cannot. Both look for keywords in the tokens without comments but edit the text by token
 * positions, so the text must be the very one that was tokenized.
 */
#include "model/sql/ReadOnlySQLQuery.h"

#include "model/sql/SQLLexer.h"

using enum ReadOnlySQLQueryError::Kind;
using Tokens = QList<SQLToken>;

namespace {

void require(bool holds, ReadOnlySQLQueryError::Kind otherwise)
{
    if (!holds)
        throw ReadOnlySQLQueryError(otherwise);
}

bool isForbiddenControl(QChar c) { return (c < u' ' || c == u'\x7F') && c != u'\t' && c != u'\n' && c != u'\r'; }

bool isWellFormed(const Tokens &tokens)
{
    // A negative depth means a bracket closed that was never opened. An opening bracket as the
    // last token is tested apart, since its own depth can still be 0.
    const auto isSound = [](const SQLToken &token) { return token.isTerminated && token.depth >= 0; };
    return !tokens.isEmpty() && std::ranges::all_of(tokens, isSound) && tokens.last().depth == 0
        && !tokens.last().isSymbol('(');
}

bool mayWrite(const SQLToken &token)
{
    return token.kind == SQLToken::Kind::executableComment
        || token.isAnyWord({ u"INSERT", u"UPDATE", u"DELETE", u"MERGE",   u"CREATE",   u"ALTER", u"DROP",   u"TRUNCATE",
                             u"GRANT",  u"REVOKE", u"CALL",   u"EXECUTE", u"DO",       u"COPY",  u"VACUUM", u"ATTACH",
                             u"DETACH", u"PRAGMA", u"BEGIN",  u"COMMIT",  u"ROLLBACK", u"INTO" });
}

bool mayWriteAnywhere(const Tokens &code)
{
    // Goes through every depth, because a WITH clause in PostgreSQL can hold a DELETE.
    for (qsizetype index = 0; index < code.size(); ++index) {
        // MySQL's function that shortens a number
        const bool isFunction = code[index].isWord(u"TRUNCATE") && code.value(index + 1).isSymbol('(');
        if (mayWrite(code[index]) && !isFunction)
            return true;
    }
    return false;
}

bool hasAtTopLevel(const Tokens &tokens, std::initializer_list<QStringView> words)
{
    return std::ranges::any_of(tokens,
                               [words](const SQLToken &token) { return token.depth == 0 && token.isAnyWord(words); });
}

bool startsAsQuery(const Tokens &code)
{
    const auto first = std::ranges::find_if(code, [](const SQLToken &token) { return !token.isSymbol('('); });
    // WITH alone is not enough, as it may lead to a DELETE. The SELECT must be outside the
    // brackets of the clause.
    return first != code.end()
        && (first->isWord(u"SELECT") || (first->isWord(u"WITH") && hasAtTopLevel(code, { u"SELECT" })));
}

/// The clause that starts with FETCH FIRST or FETCH NEXT.
Tokens fetchClause(const Tokens &code)
{
    // A FETCH in a subquery has a greater depth and says nothing about the rows of the whole.
    for (qsizetype index = 0; index + 1 < code.size(); ++index) {
        if (code[index].depth == 0 && code[index].isWord(u"FETCH") && code[index + 1].isAnyWord({ u"FIRST", u"NEXT" }))
            return code.mid(index);
    }
    return {};
}

/// False behind a clause that must come last. `code` has no limit at its top level.
bool mayEndInLimit(const Tokens &code, DatabaseType dialect)
{
    const auto limitsRows = [](const SQLToken &token) { return token.isAnyWord({ u"LIMIT", u"FETCH" }); };
    switch (dialect) {
    // The LIMIT would be a second one for the query in the brackets.
    case DatabaseType::postgresql: return !code.first().isSymbol('(') || std::ranges::none_of(code, limitsRows);
    // In MySQL both of these follow the place of LIMIT, so one appended behind them would be a
    // syntax error.
    case DatabaseType::mysql: return !hasAtTopLevel(code, { u"OFFSET", u"PROCEDURE" });
    // SQLite takes no LIMIT behind VALUES, as in "SELECT 1 UNION VALUES (2)".
    default: return !hasAtTopLevel(code, { u"VALUES" });
    }
}

/// For a query that can take no LIMIT at its end.
QString limitFromOutside(const QString &sql, qint64 limit, DatabaseType dialect)
{
    // MySQL keeps the order of the rows only so, and PostgreSQL takes no second LIMIT behind a bracket.
    const bool isBracketEnough = dialect == DatabaseType::mysql;
    // The line break keeps a line comment at the end of the query from swallowing the bracket.
    return (isBracketEnough ? "(" : "SELECT * FROM (") + sql + (isBracketEnough ? "\n)" : "\n) AS limited") + " LIMIT "
        + QString::number(limit);
}

/// The text up to and with the last of the tokens, then the clause.
QString appendLimit(const QString &sql, const Tokens &tokens, qint64 limit)
{
    // On the same line, the clause would become part of the comment.
    const char separator = tokens.last().kind == SQLToken::Kind::lineComment ? '\n' : ' ';
    // Cutting at the last token drops a semicolon behind it: "SELECT 1;" with 100 becomes "SELECT
    // 1 LIMIT 100".
    return sql.left(tokens.last().end()) + separator + "LIMIT " + QString::number(limit);
}

QString lowerNumber(QString sql, const SQLToken &number, qint64 limit)
{
    bool isInteger = false;
    const qint64 existing = number.text.toLongLong(&isInteger);
    // Also fails for 2.5, 1e3 and numbers too large for 64 bits.
    require(isInteger, unsupportedLimit);
    // With a limit of 100, "LIMIT 500" becomes "LIMIT 100" and "LIMIT 20" stays.
    return existing <= limit ? sql : sql.replace(number.position, number.text.size(), QString::number(limit));
}

/// `clause` starts with the word FETCH.
QString lowerFetch(const QString &sql, const Tokens &clause, qint64 limit, DatabaseType dialect)
{
    const auto endsAt = [&clause](qsizetype rows) {
        return clause.value(rows).isAnyWord({ u"ROW", u"ROWS" }) && clause.value(rows + 1).isWord(u"ONLY");
    };
    if (endsAt(2)) // one row
        return sql;
    // "FETCH FIRST 50 ROWS ONLY" has its number at index 2 and can be edited in place. Other
    // forms, such as WITH TIES, may give more rows than their number, so they are limited from
    // outside.
    return clause.value(2).kind == SQLToken::Kind::number && endsAt(3) ? lowerNumber(sql, clause[2], limit)
                                                                       : limitFromOutside(sql, limit, dialect);
}

/// `clause` starts with the word LIMIT. Only a plain number says how many rows come.
QString lowerLimit(const QString &sql, const Tokens &clause, qint64 limit)
{
    // MySQL and SQLite also take the offset first: LIMIT 10, 5
    const bool hasOffsetFirst = clause.value(2).isSymbol(',');
    // In "LIMIT 10, 5" the count is at index 3, in "LIMIT 5 OFFSET 10" at index 1.
    const SQLToken rows = clause.value(hasOffsetFirst ? 3 : 1);
    require(rows.kind == SQLToken::Kind::number, unsupportedLimit);
    // Since index 1 is a number by now, a size other than 2 means that clause[2] exists.
    require(clause.size() == (hasOffsetFirst ? 4 : 2) || (!hasOffsetFirst && clause[2].isWord(u"OFFSET")),
            unsupportedLimit);
    require(!hasAtTopLevel(clause.mid(1), { u"LIMIT" }), unsupportedLimit);
    return lowerNumber(sql, rows, limit);
}

}

namespace ReadOnlySQLQuery {

QString prepare(const QString &sql, qint64 limit, DatabaseType dialect)
{
    require(limit >= 1, unsupportedLimit);
    QString text = sql.trimmed();
    if (text.endsWith(';'))
        text = text.chopped(1).trimmed();

    const Tokens tokens = SQLLexer::tokenize(text, dialect);
    // One semicolon at the end is already gone, so "SELECT 1;" passes and "SELECT 1;;" does not.
    require(std::ranges::none_of(tokens, [](const SQLToken &token) { return token.isSymbol(';'); }),
            multipleStatements);
    require(isWellFormed(tokens) && std::ranges::none_of(std::as_const(text), isForbiddenControl), malformedSQL);

    Tokens code = tokens;
    code.removeIf(std::mem_fn(&SQLToken::isComment));
    // FOR and LOCK introduce row locks here. The FOR in "substring(a FOR 2)" is inside brackets
    // and does not count.
    require(startsAsQuery(code) && !mayWriteAnywhere(code) && !hasAtTopLevel(code, { u"FOR" })
                && !(dialect == DatabaseType::mysql && hasAtTopLevel(code, { u"LOCK" })),
            notReadOnly);

    const auto clause
        = std::ranges::find_if(code, [](const SQLToken &token) { return token.depth == 0 && token.isWord(u"LIMIT"); });
    if (clause != code.end())
        return lowerLimit(text, Tokens(clause, code.end()), limit);
    if (const Tokens fetch = fetchClause(code); !fetch.isEmpty())
        return lowerFetch(text, fetch, limit, dialect);
    // appendLimit() gets the tokens with comments, as it must see a line comment at the end.
    return mayEndInLimit(code, dialect) ? appendLimit(text, tokens, limit) : limitFromOutside(text, limit, dialect);
}

bool hasRowLimit(const QString &sql, DatabaseType dialect)
{
    const QList<Tokens> statements = SQLLexer::statements(sql, dialect);
    return statements.size() == 1
        && (hasAtTopLevel(statements.first(), { u"LIMIT" }) || !fetchClause(statements.first()).isEmpty());
}

std::optional<QString> withRowLimit(const QString &sql, qint64 limit, DatabaseType dialect)
{
    Tokens tokens;
    bool hasEnded = false;
    for (SQLLexer lexer(sql, dialect); const auto token = lexer.next();) {
        hasEnded |= token->isSymbol(';');
        if (token->kind == SQLToken::Kind::executableComment)
            return std::nullopt;
        // Behind the first semicolon only comments and more semicolons may follow: "SELECT 1; --
        // done" is taken, "SELECT 1; SELECT 2" is not.
        if (!hasEnded)
            tokens.append(*token);
        else if (!token->isComment() && !token->isSymbol(';'))
            return std::nullopt;
    }

    Tokens code = tokens;
    code.removeIf(std::mem_fn(&SQLToken::isComment));
    // The order matters: startsAsQuery() rules out an empty list before mayEndInLimit() reads its
    // first token. Requiring SELECT at depth 0 turns down "(SELECT 1)".
    const bool takesLimit = limit >= 1 && isWellFormed(tokens) && startsAsQuery(code)
        && hasAtTopLevel(code, { u"SELECT" })
        && !hasAtTopLevel(code, { u"LIMIT", u"FETCH", u"INTO", u"FOR", u"LOCK", u"INSERT", u"UPDATE", u"DELETE" })
        && mayEndInLimit(code, dialect);
    return takesLimit ? std::optional(appendLimit(sql, tokens, limit)) : std::nullopt;
}

}
