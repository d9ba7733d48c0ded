#include "ai/chat/conversation/WholeStatements.h"

#include "ai/service/context/HiddenTexts.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "model/sql/SQLEffects.h"

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

namespace {

constexpr auto lacksText = "It lacks a text of yours that the assistant was not told.";

bool isMark(const SQLToken &token) { return !token.isComment() && HiddenTexts::areIn(token.text); }

/// "SELECT a, ... FROM film"
bool leavesOut(const SQLToken &token, QStringView code)
{
    return (token.kind == Kind::word && token.text.contains(u'…'))
        || (token.kind == Kind::symbol && code.sliced(token.position).startsWith(u"..."));
}

bool isOpen(const SQLToken &token) { return !token.isTerminated || token.depth < 0; }

bool goesOn(const Tokens &statement)
{
    const SQLToken &last = statement.last();
    return last.depth != 0 || last.isSymbol('(')
        || (last.kind == Kind::symbol && last.text.size() == 1 && !QStringView(u")]*?").contains(last.text))
        || last.isAnyWord({ u"WHERE", u"AND", u"OR", u"SET", u"FROM", u"JOIN", u"BY", u"HAVING", u"LIMIT" });
}

/// UPDATE or DELETE of all rows.
bool hasNoCondition(const Tokens &statement)
{
    const auto hasWord = [&](std::initializer_list<QStringView> words) {
        return std::ranges::any_of(
            statement, [words](const SQLToken &token) { return token.depth == 0 && token.isAnyWord(words); });
    };
    return statement.first().isAnyWord({ u"UPDATE", u"DELETE", u"WITH", u"EXPLAIN" })
        && hasWord({ u"UPDATE", u"DELETE" }) && !hasWord({ u"WHERE" });
}

QString doubtAboutSQL(const QString &code, DatabaseType dialect, bool mayGoOn)
{
    const Tokens tokens = SQLLexer::tokenize(code, dialect);
    const QList<Tokens> statements = SQLLexer::statements(code, dialect);
    // The semicolons in a routine end no statement of ours.
    const bool isRoutine = !statements.isEmpty() && statements.first().first().isWord(u"CREATE")
        && std::ranges::any_of(statements.first(), [](const SQLToken &token) { return token.isWord(u"BEGIN"); })
        && statements.last().first().isWord(u"END");
    const auto isKnown = [dialect](const Tokens &statement) { return effectsOf(statement, dialect).isKnown; };

    if (std::ranges::any_of(tokens, isMark))
        return lacksText;
    if (std::ranges::any_of(tokens, [&](const SQLToken &token) { return leavesOut(token, code); }))
        return "It leaves something out (“...”).";
    if (std::ranges::any_of(tokens, isOpen))
        return "A quotation mark, bracket or comment in it has no partner.";
    if (statements.isEmpty() || !(isRoutine || std::ranges::all_of(statements, isKnown)))
        return "Not all of it is SQL.";
    if (!isRoutine && std::ranges::any_of(statements, goesOn))
        return "A statement in it breaks off.";
    if (mayGoOn && std::ranges::any_of(statements, hasNoCondition))
        return "It is about all rows, and a WHERE may be missing.";
    return {};
}

QString doubtAboutShell(const QString &code)
{
    try {
        MongoShellParser::parse(code);
        return HiddenTexts::areIn(code) ? lacksText : "";
    } catch (const MongoShellParserError &error) {
        return error.message();
    }
}

}

QString doubtAbout(const QString &code, AIQueryLanguage language, DatabaseType dialect, bool mayGoOn)
{
    return language == AIQueryLanguage::mongoShell ? doubtAboutShell(code)
                                                   : doubtAboutSQL(code, sqlDialect(dialect), mayGoOn);
}
