#include "drift/check/compare/ExpressionIdentity.h"

#include "model/sql/SQLLexer.h"

#include <QLocale>
#include <QRegularExpression>

namespace {

using Kind = SQLToken::Kind;

/// Digit by digit, so that long numbers stay apart.
std::optional<QString> numberByValue(QString text)
{
    static const QRegularExpression number(R"(^([+-]?)(?=\.?\d)0*+(\d*+)(?:\.(\d*+))?([eE][+-]?\d+)?$)");
    const auto parts = number.match(text);
    if (!parts.hasMatch())
        return std::nullopt;
    if (parts.hasCaptured(4))
        return QString::number(text.toDouble(), 'f', QLocale::FloatingPointShortest);
    QString fraction = parts.captured(3);
    while (fraction.endsWith('0'))
        fraction.chop(1);
    text = (parts.capturedLength(2) == 0 ? "0" : parts.captured(2)) + (fraction.isEmpty() ? "" : '.' + fraction);
    return parts.capturedView(1) == u"-" && text != u"0" ? '-' + text : text;
}

QString unquoted(const SQLToken &token)
{
    const QChar quote = token.kind == Kind::string ? '\'' : '"';
    const qsizetype start = token.text.indexOf(quote) + 1;
    return token.text.mid(start, token.text.size() - start - 1).toString().replace(QString(2, quote), quote);
}

/// Gives the index behind the type that starts at `index`.
qsizetype skipType(const QList<SQLToken> &tokens, qsizetype index)
{
    ++index;
    while (index < tokens.size()) {
        const SQLToken &token = tokens[index];
        if (token.isSymbol('.') || (token.isSymbol('[') && tokens.value(index + 1).isSymbol(']'))) {
            index += 2;
        } else if (token.isSymbol('(')) {
            while (index < tokens.size() && !tokens[index++].isSymbol(')')) { }
        } else if (token.isAnyWord({ u"varying", u"precision", u"with", u"without", u"time", u"zone" })) {
            ++index;
        } else {
            break;
        }
    }
    return index;
}

QStringList significantWords(const QString &expression, const QString &tableName)
{
    const QList<SQLToken> tokens = SQLLexer::tokenize(expression, DatabaseType::postgresql);
    QStringList words;
    for (qsizetype index = 0; index < tokens.size();) {
        const SQLToken &token = tokens[index++];
        const SQLToken next = tokens.value(index);
        if (token.isSymbol(':') && next.isSymbol(':')) {
            index = skipType(tokens, index + 1);
        } else if (token.kind == Kind::string || token.kind == Kind::number) {
            const QString content = token.kind == Kind::string ? unquoted(token) : token.text.toString();
            const auto number = numberByValue(content);
            if (number && number->startsWith('-'))
                words << "-" << number->sliced(1);
            else
                words << (number ? *number : '\'' + literalIdentity(content) + '\'');
        } else if (token.kind == Kind::word || token.kind == Kind::quotedName) {
            const QString name = token.kind == Kind::word ? token.text.toString().toLower() : unquoted(token);
            const bool typesLiteral
                = next.kind == Kind::string && token.isAnyWord({ u"interval", u"date", u"timestamp", u"timestamptz" });
            if (next.isSymbol('.') && (name == u"pg_catalog" || name.compare(tableName, Qt::CaseInsensitive) == 0)) {
                ++index;
                if (words.endsWith(".")) // the table's schema
                    words.resize(std::max<qsizetype>(words.size() - 2, 0));
            } else if (!typesLiteral && !(token.isWord(u"array") && next.isSymbol('['))) {
                words << name;
            }
        } else if (!token.isComment() && !QStringView(u"()[]").contains(token.text)) {
            words << token.text.toString();
        }
    }
    return words;
}

}

QStringList expressionIdentity(const QString &expression, const QString &tableName)
{
    // IN becomes "=", because that is what the server makes of a list with one element.
    static const std::pair<QStringList, QStringList> operators[] {
        { { "!", "~", "~", "*" }, { "not", "ilike" } },
        { { "!", "~", "~" }, { "not", "like" } },
        { { "~", "~", "*" }, { "ilike" } },
        { { "~", "~" }, { "like" } },
        { { "!", "=" }, { "<>" } },
        { { "<", ">", "all" }, { "<>" } },
        { { "<", ">" }, { "<>" } },
        { { "not", "in" }, { "<>" } },
        { { "=", "any" }, { "=" } },
        { { "in" }, { "=" } },
    };
    const QStringList words = significantWords(expression, tableName);
    QStringList identity;
    for (qsizetype index = 0; index < words.size();) {
        const auto spelling = std::ranges::find_if(operators, [&](const auto &each) {
            return each.first.first() == words[index] && words.mid(index, each.first.size()) == each.first;
        });
        if (spelling != std::end(operators)) {
            identity << spelling->second;
            index += spelling->first.size();
        } else if (words[index] == u"between" && words.value(index + 2) == u"and" && index > 0) {
            identity << ">" << "=" << words[index + 1] << "and" << words[index - 1] << "<" << "=";
            index += 3;
        } else {
            identity << words[index++];
        }
    }
    return identity;
}

QStringList indexKeyIdentity(const QString &key, const QString &tableName)
{
    QStringList words = expressionIdentity(key, tableName);
    while (words.size() > 1) {
        const QString &last = words.last();
        if (last == u"asc" || last == u"desc" || last.endsWith(u"_ops"))
            words.removeLast();
        else if (const QString &before = words[words.size() - 2]; before == u"nulls" || before == u"collate")
            words.resize(words.size() - 2);
        else
            break;
    }
    return words;
}

QString literalIdentity(QString literal)
{
    if (const auto number = numberByValue(literal))
        return *number;
    if (literal.startsWith('{') || literal.startsWith('[')) {
        literal = literal.simplified().remove(' ').remove('"');
        if (!literal.contains(':'))
            return literal;
        // jsonb puts the members of an object into an order of its own.
        static const QRegularExpression separator("[{},]");
        QStringList members = literal.split(separator, Qt::SkipEmptyParts);
        members.sort();
        return '{' + members.join(',') + '}';
    }
    static const QRegularExpression paddedTime(R"((?<=\d\d-\d\d) 00:00:00(\.0+)?(\+00)?$|(?<=:\d\d)(\.0+)?(\+00)?$)");
    return literal.remove(paddedTime);
}
