#include "ai/service/context/HiddenTexts.h"

#include "model/sql/SQLLexer.h"
#include "model/sql/SQLSecrets.h"
#include "platform/text/Redaction.h"

#include <QRegularExpression>
#include <functional>

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

namespace {

/// What stands for a secret meanwhile. No text holds it.
constexpr QChar secret(0xFFFC);

const QRegularExpression &mark()
{
    static const QRegularExpression mark(R"(\bhidden_text_(\d+)\b)");
    return mark;
}

/// The shell's strings and comments are much like MySQL's.
Tokens tokensOf(QStringView query, DatabaseType dialect)
{
    return SQLLexer::tokenize(query, dialect == DatabaseType::mongodb ? DatabaseType::mysql : dialect);
}

/// INSERT INTO staff VALUES ('eve', …): which of them is the password, only the server knows.
bool givesUnnamedValues(const Tokens &statement)
{
    const auto begin = std::ranges::find_if(
        statement, [](const SQLToken &token) { return token.isAnyWord({ u"INSERT", u"REPLACE" }); });
    const auto values = std::find_if(begin, statement.end(), [](const SQLToken &token) {
        return token.depth == 0 && token.isAnyWord({ u"VALUES", u"VALUE", u"SELECT" });
    });
    return values != statement.end() && !std::prev(values)->isSymbol(')');
}

/// crypt('…', …), sha2('…', 256), db.auth("…", "…")
bool hidesItsText(const SQLToken &function, const SQLToken &next)
{
    static const QRegularExpression name("(?i)crypt|hmac|digest|md5|^sha|^auth$");
    return function.kind == Kind::word && next.isSymbol('(') && function.text.contains(name);
}

bool mayHoldSecret(const QString &query, const Tokens &tokens, DatabaseType dialect)
{
    for (qsizetype index = 1; index < tokens.size(); ++index) {
        if (hidesItsText(tokens[index - 1], tokens[index]))
            return true;
    }
    return namesSecret(query) || std::ranges::any_of(SQLLexer::statements(query, dialect), givesUnnamedValues);
}

/// A number, or a word or name that may be meant as a text: password = 12, VALUES ("eve", "secret")
bool isBareSecret(const Tokens &tokens, qsizetype index, bool isAmongValues)
{
    const SQLToken sign = tokens.value(index - 1), next = tokens.value(index + 1);
    const Kind kind = tokens[index].kind;
    const bool mayBeText = kind == Kind::quotedName
        || (kind == Kind::word && !tokens[index].isAnyWord({ u"NULL", u"DEFAULT", u"TRUE", u"FALSE" }));
    const bool isGiven = (sign.isSymbol('=') || sign.isSymbol(':')) && namesSecret(tokens.value(index - 2).text);
    const bool isValue = isAmongValues && (sign.isSymbol('(') || sign.isSymbol(','));
    return ((isGiven && kind == Kind::number) || (mayBeText && (isGiven || isValue))) && next.kind != Kind::string
        && !next.isSymbol('(') && !next.isSymbol('.');
}

/// 'O'Brien', 'secret': from there on nothing tells the texts from what stands between them.
bool hasStrayQuote(const Tokens &tokens, qsizetype index)
{
    const SQLToken &token = tokens[index], next = tokens.value(index + 1);
    const bool touchesNext = (next.kind == Kind::word || next.kind == Kind::number) && next.position == token.end();
    return token.kind == Kind::string && (!tokens.last().isTerminated || (touchesNext && !token.text.endsWith(u'$')));
}

QString withoutQuotes(const QString &text)
{
    return text.startsWith(u'\'') || text.startsWith(u'"') ? text.sliced(1).chopped(1) : text;
}

/// A mark for which there is no text stays.
QString withMarksReplaced(const QString &text, const std::function<QString(QStringView)> &textFor)
{
    QString replaced;
    qsizetype end = 0;
    for (const auto &match : mark().globalMatch(text)) {
        const QString own = textFor(match.capturedView(1));
        replaced += QStringView(text).sliced(end, match.capturedStart() - end);
        replaced += own.isEmpty() ? match.captured() : own;
        end = match.capturedEnd();
    }
    return replaced + text.sliced(end);
}

}

QString HiddenTexts::hideIn(const QString &query, DatabaseType dialect)
{
    const bool isShell = dialect == DatabaseType::mongodb;
    const QString open = withoutSecrets(query, dialect, QString("'%1'").arg(secret));
    const Tokens tokens = tokensOf(open, dialect);
    const bool mayHold = mayHoldSecret(open, tokens, dialect);
    QString told;
    qsizetype end = 0;
    bool isAmongValues = false;
    for (qsizetype index = 0; index < tokens.size(); ++index) {
        const SQLToken &token = tokens[index];
        const QString text = token.text.toString();
        told += QStringView(open).sliced(end, token.position - end);
        end = token.end();
        if (mayHold && hasStrayQuote(tokens, index))
            return told + markFor(secret);
        if (token.kind == Kind::word && token.depth == 0)
            isAmongValues = token.isAnyWord({ u"VALUES", u"VALUE" });
        const bool isField = isShell && tokens.value(index + 1).isSymbol(':');
        const bool isString = token.kind == Kind::string && text.size() > 2 && !isField;
        if (isString && (mayHold || text.contains(secret) || m_texts.contains(text) || maskSecrets(text) != text))
            told += markFor(text);
        else if (mayHold && !isField && isBareSecret(tokens, index, isAmongValues))
            told += markFor(text);
        else if (token.isComment() || token.kind == Kind::executableComment)
            told += mayHold ? QString() : maskSecrets(text);
        else
            told += text;
    }
    return told + open.sliced(end);
}

QString HiddenTexts::markFor(const QString &text)
{
    const bool isSecret = text.contains(secret);
    qsizetype index = isSecret ? -1 : m_texts.indexOf(text);
    if (index < 0) {
        index = m_texts.size();
        m_texts << (isSecret ? QString() : text);
    }
    return QString("'hidden_text_%1'").arg(index + 1);
}

QString HiddenTexts::textOf(QStringView number) const { return m_texts.value(number.toLongLong() - 1); }

bool HiddenTexts::areIn(QStringView text) { return text.contains(u"hidden_text", Qt::CaseInsensitive); }

QString HiddenTexts::putBackIn(const QString &markdown, DatabaseType dialect) const
{
    if (m_texts.isEmpty()) // an answer that grows is read again and again
        return markdown;
    constexpr QLatin1String fence("```");
    QStringList pieces = markdown.split(fence);
    for (qsizetype index = 0; index < pieces.size(); ++index) {
        const bool isCode = index % 2 == 1;
        pieces[index] = isCode
            ? putBackInQuery(pieces[index], dialect)
            : withMarksReplaced(pieces[index], [this](QStringView number) { return withoutQuotes(textOf(number)); });
    }
    return pieces.join(fence);
}

QString HiddenTexts::putBackInQuery(const QString &query, DatabaseType dialect) const
{
    static const QRegularExpression onlyMark(R"(^(['"`]?)hidden_text_(\d+)\1$)");
    QString shown;
    qsizetype end = 0;
    for (const SQLToken &token : tokensOf(query, dialect)) {
        const QString text = token.text.toString();
        const QString own = textOf(onlyMark.match(text).capturedView(2));
        // As in '%hidden_text_1%': what stands between quotes goes between the same ones.
        const auto fitting = [&](QStringView number) {
            const QString part = textOf(number);
            return part.startsWith(text.front()) && !text.front().isLetter() ? withoutQuotes(part) : QString();
        };
        shown += QStringView(query).sliced(end, token.position - end);
        if (!own.isEmpty())
            shown += own;
        else if (token.kind == Kind::string && text.startsWith(u'$')) // the body of a function
            shown += '$' + putBackInQuery(text.sliced(1), dialect);
        else
            shown += token.kind == Kind::string ? withMarksReplaced(text, fitting) : text;
        end = token.end();
    }
    return shown + query.sliced(end);
}
