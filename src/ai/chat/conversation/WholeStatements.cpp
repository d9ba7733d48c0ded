#include "ai/chat/conversation/WholeStatements.h"

#include "engines/mongo/shell/MongoShellParser.h"
#include "model/sql/SQLEffects.h"

#include <QRegularExpression>

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

namespace {

/// What begins a later part of a statement, and never ends one.
constexpr auto clauses = "WHERE|AND|OR|SET|FROM|(?:(?:LEFT|RIGHT|FULL|INNER|CROSS|OUTER) )*JOIN|USING|UNION|"
                         "(?:GROUP |ORDER )?BY|HAVING|LIMIT|OFFSET|RETURNING";

bool isLowered(const SQLToken &token)
{
    return token.kind == Kind::word
        && std::ranges::any_of(token.text, [](QChar character) { return character.isLower(); });
}

/// "SELECT ... FROM film", "-- … and so on", "WHERE title = '...'"
bool leavesOut(const SQLToken &token, QStringView code)
{
    const auto isMark = [](QStringView text) { return text == u"..." || text == u"…"; };
    if (token.kind == Kind::string || token.kind == Kind::quotedName)
        return token.text.size() > 2 && isMark(token.text.sliced(1).chopped(1));
    return token.text.contains(u'…') || token.text.contains(u"...") || code.sliced(token.position).startsWith(u"...");
}

/// "UPDATE film SET rate = 1 only for film 7: WHERE id = 7". Where keywords are in capitals, three words in a row are
/// none, and no colon of SQL stands before a space.
bool holdsProse(const Tokens &statement)
{
    int words = 0;
    SQLToken before;
    for (const SQLToken &token : statement) {
        words = token.depth == 0 && isLowered(token) ? words + 1 : 0;
        if ((before.isSymbol(':') && token.position > before.end()) || (words == 3 && !isLowered(statement.first())))
            return true;
        before = token;
    }
    return false;
}

bool isWhole(const Tokens &statement, DatabaseType dialect)
{
    static const QRegularExpression clause(QString(R"(\A(?:%1)\z)").arg(clauses),
                                           QRegularExpression::CaseInsensitiveOption);
    const auto isSound = [](const SQLToken &token) { return token.isTerminated && token.depth >= 0; };
    const SQLToken &last = statement.last();
    const SQLEffects effects = effectsOf(statement, dialect);
    const bool goesOn = last.depth != 0 || (last.kind == Kind::symbol && !QStringView(u")]*?").contains(last.text))
        || (last.kind == Kind::word && last.text.contains(clause));
    return effects.isKnown && !goesOn && std::ranges::all_of(statement, isSound)
        && !((effects.isQuery || effects.changesRows) && holdsProse(statement));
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

bool isWholeSQL(const QString &code, DatabaseType dialect, const QString &besides)
{
    static const QRegularExpression laterPart(QString(R"(^\s*[,)]|(?:^|:)\s*(?:(?:%1)|(?i:where))\b)").arg(clauses),
                                              QRegularExpression::MultilineOption);
    const Tokens tokens = SQLLexer::tokenize(code, dialect);
    const QList<Tokens> statements = SQLLexer::statements(code, dialect);
    // The semicolons in a routine end no statement of ours.
    const bool isRoutine = !statements.isEmpty() && statements.first().first().isWord(u"CREATE")
        && std::ranges::any_of(statements.first(), [](const SQLToken &token) { return token.isWord(u"BEGIN"); })
        && statements.last().first().isWord(u"END");
    if (statements.isEmpty() || std::ranges::any_of(tokens, [&](auto &token) { return leavesOut(token, code); })
        || !(isRoutine || std::ranges::all_of(statements, [&](auto &each) { return isWhole(each, dialect); })))
        return false;

    QString comments;
    bool isEnded = false;
    for (const SQLToken &token : tokens) {
        if (token.isComment())
            comments += token.text;
        else
            isEnded = token.isSymbol(';');
    }
    if (isRoutine || std::ranges::none_of(statements, hasNoCondition))
        return isEnded || !besides.contains(laterPart);
    return !(comments + besides).contains("where", Qt::CaseInsensitive) && (isEnded || besides.trimmed().isEmpty());
}

bool isMongoRequest(const QString &code)
{
    try {
        MongoShellParser::parse(code);
        return true;
    } catch (const MongoShellParserError &) {
        return false;
    }
}

}

bool areSurelyWhole(const QString &code, AIQueryLanguage language, DatabaseType dialect, const QString &besides)
{
    return language == AIQueryLanguage::mongoShell ? isMongoRequest(code)
                                                   : isWholeSQL(code, sqlDialect(dialect), besides);
}
