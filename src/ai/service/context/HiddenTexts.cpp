#include "ai/service/context/HiddenTexts.h"

#include "model/sql/SQLLexer.h"
#include "model/sql/SQLNames.h"
#include "model/sql/SQLSecrets.h"

#include <QRegularExpression>
#include <QSet>
#include <functional>

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

namespace {

/// What stands for a secret meanwhile. No text holds it.
constexpr QChar secret(0xFFFC);

bool isAnySymbol(const SQLToken &token, QStringView symbols)
{
    return token.kind == Kind::symbol && !token.text.isEmpty() && symbols.contains(token.text.front());
}

/// The shell's strings and comments are much like MySQL's, but it also has { name: /^ev/i } and "//".
Tokens tokensOf(const QString &query, DatabaseType dialect)
{
    if (dialect != DatabaseType::mongodb)
        return SQLLexer::tokenize(query, dialect);
    static const QRegularExpression pattern(R"(//[^\n]*|/(?:\\.|[^/\\\n])+/)");
    Tokens tokens;
    for (SQLLexer lexer(query, DatabaseType::mysql); auto token = lexer.next(); tokens << *token) {
        token->position = token->text.data() - query.constData();
        if (!token->isSymbol('/'))
            continue;
        const auto match = pattern.match(query, token->position, {}, QRegularExpression::AnchorAtOffsetMatchOption);
        const bool isComment = match.capturedView().startsWith(u"//");
        if (!isComment && (!match.hasMatch() || !isAnySymbol(tokens.value(tokens.size() - 1), u":(,[")))
            continue;
        token->kind = isComment ? Kind::lineComment : Kind::string;
        token->text = QStringView(query).sliced(token->position, match.capturedLength());
        lexer = SQLLexer(QStringView(query).sliced(token->end()), DatabaseType::mysql);
    }
    return tokens;
}

struct Parts {
    QString quote;
    QString content;
    QString end;
};

Parts partsOf(const QString &text)
{
    static const QRegularExpression opening(R"(^(?:--|//|#|/\*|\$\w*\$|[Ee]?'|["`[]|/(?=.)))");
    const QString quote = opening.match(text).captured();
    const bool isLine = quote.isEmpty() || quote == "--" || quote == "//" || quote == "#";
    const qsizetype closing = isLine ? 0 : quote.startsWith('$') || quote == "/*" ? quote.size() : 1;
    const qsizetype end = std::min(closing, text.size() - quote.size());
    return { quote, text.sliced(quote.size()).chopped(end), text.last(end) };
}

/// In lower case. Those of the query are its aliases, and the fields that the shell makes.
QSet<QString> namesIn(const SchemaInfo &schema, const Tokens &query, bool isShell)
{
    QSet<QString> names;
    for (const SchemaEntry &entry : schema.schemas) {
        names << entry.name.toLower();
        for (const TableInfo &table : entry.tables + entry.views) {
            names << table.name.toLower();
            for (const ColumnDefinition &column : table.columns) {
                names << column.name.toLower();
                for (const QString &label : column.enumValues.value_or(QStringList()))
                    names << label.toLower();
            }
        }
    }
    for (qsizetype index = 0; index < query.size(); ++index) {
        const bool isName = query[index].kind != Kind::string
            && query.value(index - 1).isAnyWord({ u"AS", u"FROM", u"JOIN", u"INTO", u"UPDATE", u"TABLE" });
        if (isShell ? query.value(index + 1).isSymbol(':') : isName)
            names << partsOf(query[index].text.toString()).content.toLower();
    }
    return names;
}

/// orders, public.orders, $total
bool isNamed(const QString &text, const QSet<QString> &names)
{
    static const QRegularExpression sigil(R"(^\$+)");
    return std::ranges::all_of(text.toLower().remove(sigil).split('.'),
                               [&names](const QString &part) { return names.contains(part); });
}

bool isKeyword(const QString &text)
{
    static const QRegularExpression letters("^[A-Za-z]+$");
    return text.contains(letters) && quotedWhereNeeded(text.toLower(), DatabaseType::sqlite) != text.toLower();
}

/// VALUES (eve, hunter7), PASSWORD hunter7: the quotes were forgotten. A shorter number is no password.
bool isBareValue(const Tokens &tokens, qsizetype index, bool isShell, QStringView function)
{
    static const QRegularExpression takesValues("(?i)^(?:values?|in|row|=|sha\\d*|md5|password)$|crypt|hmac");
    const SQLToken &token = tokens[index], sign = tokens.value(index - 1), next = tokens.value(index + 1);
    const bool isGiven = isAnySymbol(sign, isShell ? u":" : u"=<>") || sign.isAnyWord({ u"LIKE", u"ILIKE" })
        || (isAnySymbol(sign, u"(,") && function.contains(takesValues))
        || (sign.isWord(u"BY") && tokens.value(index - 2).isWord(u"IDENTIFIED"))
        || (sign.isWord(u"PASSWORD") && tokens.value(1).isAnyWord({ u"USER", u"ROLE" }));
    if (token.kind == Kind::number) {
        const bool isWhole = next.kind != Kind::word || next.position > token.end(); // not 7abc
        return isGiven && (!isWhole || (token.text.size() > 3 && !token.text.contains('.')));
    }
    const bool isPrefix = next.kind == Kind::string && tokens.last().isTerminated; // DATE '2024-01-01', not hunter7'
    return token.kind == Kind::word && isGiven && !isPrefix && !isAnySymbol(next, u"(.:")
        && !isKeyword(token.text.toString()) && !token.isAnyWord({ u"TRUE", u"FALSE" });
}

/// 'O'Brien', 'secret', or ‘secret’: from there on nothing tells the texts from what stands between them.
bool hasStrayQuote(const Tokens &tokens, qsizetype index)
{
    const SQLToken &token = tokens[index], next = tokens.value(index + 1);
    const bool touchesNext = (next.kind == Kind::word || next.kind == Kind::number) && next.position == token.end();
    if (token.kind == Kind::word)
        return QStringView(u"‘’“”„").contains(token.text.front());
    return token.kind == Kind::string
        && (!tokens.last().isTerminated || (touchesNext && !QStringView(u"$/").contains(token.text.back())));
}

/// What `textFor` has nothing for stays.
QString withReplaced(const QRegularExpression &part, const QString &text,
                     const std::function<QString(const QRegularExpressionMatch &)> &textFor)
{
    QString replaced;
    qsizetype end = 0;
    for (const auto &match : part.globalMatch(text)) {
        const QString own = textFor(match);
        replaced += QStringView(text).sliced(end, match.capturedStart() - end);
        replaced += own.isEmpty() ? match.captured() : own;
        end = match.capturedEnd();
    }
    return replaced + text.sliced(end);
}

const QRegularExpression &mark()
{
    static const QRegularExpression mark(R"(\bhidden_text_(\d+)\b)");
    return mark;
}

}

QString HiddenTexts::hideIn(const QString &query, DatabaseType dialect, const SchemaInfo &schema)
{
    const bool isShell = dialect == DatabaseType::mongodb;
    const QString open = withoutSecrets(query, dialect, QString("'%1'").arg(secret));
    const Tokens tokens = tokensOf(open, dialect);
    const bool mayHold = open.contains(secret) || mayHoldSecret(open, tokens, dialect);
    if (!mayHold && m_texts.isEmpty())
        return open;
    const QSet<QString> names = namesIn(schema, tokens, isShell);
    QHash<int, QStringView> functions; // by the depth of their parentheses
    const auto isTold = [&](qsizetype index, const QString &content) {
        const SQLToken &token = tokens[index], next = tokens.value(index + 1);
        switch (token.kind) {
        case Kind::symbol: return true;
        case Kind::number:
        case Kind::word:
            return isNamed(content, names) || !isBareValue(tokens, index, isShell, functions.value(token.depth - 1));
        case Kind::quotedName:
            return isNamed(content, names) || isAnySymbol(next, u".(") || tokens.value(index - 1).isSymbol('.');
        case Kind::string: return content.isEmpty() || (isShell && next.isSymbol(':'));
        default: return false;
        }
    };
    QString told;
    qsizetype end = 0;
    for (qsizetype index = 0; index < tokens.size(); ++index) {
        const SQLToken &token = tokens[index];
        const QString text = token.text.toString();
        told += QStringView(open).sliced(end, token.position - end);
        end = token.end();
        if (token.isSymbol('(') && !tokens.value(index - 1).isSymbol(',')) // or it is the next row
            functions[token.depth] = tokens.value(index - 1).text;
        if (mayHold && hasStrayQuote(tokens, index)) {
            static const QRegularExpression word(R"([^\s'"`‘’“”„,;:=<>*(){}[\]]+)");
            return told + withReplaced(word, open.sliced(token.position), [&](const auto &match) {
                       const QString text = match.captured();
                       return isNamed(text, names) || isKeyword(text) ? QString() : markFor(text);
                   });
        }
        const auto [quote, content, closing] = partsOf(text);
        if (quote.startsWith('$') && tokens.value(index - 1).isAnyWord({ u"AS", u"DO" })) // the body of a function
            told += quote + hideIn(content, dialect, schema) + closing;
        else if (mayHold ? isTold(index, content) : quote.isEmpty() || !m_numbers.contains(text))
            told += text;
        else if (token.kind != Kind::word && token.kind != Kind::number)
            told += markFor(text);
        else { // P@ssw0rd!
            const auto isBetween = [](QChar c) { return c.isSpace() || QStringView(u"'\"`,;:()").contains(c); };
            end = std::find_if(open.cbegin() + token.position, open.cend(), isBetween) - open.cbegin();
            while (index + 1 < tokens.size() && tokens[index + 1].position < end)
                end = std::max(end, tokens[++index].end());
            told += markFor(open.sliced(token.position, end - token.position));
        }
    }
    return told + open.sliced(end);
}

QString HiddenTexts::hideInError(QString message, const QString &toldQuery) const
{
    static const QRegularExpression betweenWords(R"(\W+)", QRegularExpression::UseUnicodePropertiesOption);
    for (const auto &match : mark().globalMatch(toldQuery)) {
        const auto [quote, content, end] = partsOf(textOf(match.capturedView(1)));
        // Without its quotes PostgreSQL has only the first word of P@ssw0rd!, in lower case, and SQLite none around it.
        const QStringList quoted = quote.isEmpty() ? content.split(betweenWords) : QStringList(content);
        for (const QString &part : quoted) {
            if (!part.isEmpty() && message.contains(part, Qt::CaseInsensitive))
                message.replace(QRegularExpression(R"((?<=['"`‘“„]|: ))" + QRegularExpression::escape(part)
                                                       + R"((?=['"`’”“]|$| - ))",
                                                   QRegularExpression::CaseInsensitiveOption),
                                match.captured());
        }
    }
    return message;
}

QString HiddenTexts::markFor(const QString &text)
{
    const auto [quote, content, end] = partsOf(text);
    if (content.isEmpty())
        return text;
    const QString own = content.contains(secret) ? QString() : text;
    qsizetype &number = m_numbers[own];
    if (number == 0 || own.isEmpty()) {
        m_texts << own;
        number = m_texts.size();
    }
    // To MySQL "--" begins no comment without a blank.
    return quote + (quote == "--" ? " " : "") + "hidden_text_" + QString::number(number) + end;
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
        pieces[index] = isCode ? putBackInQuery(pieces[index], dialect)
                               : withReplaced(mark(), pieces[index], [this](const auto &match) {
                                     return partsOf(textOf(match.capturedView(1))).content;
                                 });
    }
    return pieces.join(fence);
}

QString HiddenTexts::putBackInQuery(const QString &query, DatabaseType dialect) const
{
    static const QRegularExpression onlyMark(R"(^hidden_text_(\d+)\z)"), special(R"([^\w\s@.,:-])");
    QString shown;
    qsizetype end = 0;
    for (const SQLToken &token : tokensOf(query, dialect)) {
        const QString text = token.text.toString();
        const auto [quote, content, closing] = partsOf(text);
        const QString whole = textOf(onlyMark.match(token.isComment() ? content.trimmed() : content).capturedView(1));
        const Parts own = partsOf(whole);
        // The model may have mended the quotes: "eve" becomes 'eve'.
        const bool keepsQuotes = own.quote == quote || quote.isEmpty()
            || (!own.quote.isEmpty() && own.content.contains(special) && !token.isComment() && quote != "/");
        shown += QStringView(query).sliced(end, token.position - end);
        if (!whole.isEmpty() && keepsQuotes)
            shown += whole;
        else if (quote.startsWith('$'))
            shown += quote + putBackInQuery(content, dialect) + closing;
        else
            shown += withReplaced(mark(), text, [&](const auto &match) {
                const Parts part = partsOf(textOf(match.capturedView(1)));
                const bool fits = part.quote == quote || part.quote.isEmpty() || !part.content.contains(special);
                return fits ? part.content : QString();
            });
        end = token.end();
    }
    return shown + query.sliced(end);
}
