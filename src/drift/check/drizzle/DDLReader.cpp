/*
 * Takes PostgreSQL statements apart token by token. `splitStatements` refuses text with a quote,
 * comment or parenthesis left open and gives one token list per statement; a reader then shortens
 * `m_rest` from the front, while `m_whole` stays for error messages. Parts are readers of their
 * own over the same tokens, so the lists and the SQL text have to outlive them.
 */
#include "drift/check/drizzle/DDLReader.h"

#include "model/sql/SQLNames.h"
#include "platform/text/Characters.h"

#include <QStringTokenizer>

namespace {

using Kind = SQLToken::Kind;

constexpr qsizetype quotedCharacters = 240;

QString nameOfUnterminated(const SQLToken &token)
{
    if (token.kind == Kind::string)
        return token.text.startsWith('$') ? "dollar-quoted string" : "string literal";
    return token.kind == Kind::quotedName ? "quoted identifier" : "block comment";
}

}

PostgreSQLDDLParserError PostgreSQLDDLParserError::unterminated(const QString &what)
{
    return PostgreSQLDDLParserError("Unterminated PostgreSQL " + what + '.');
}

PostgreSQLDDLParserError PostgreSQLDDLParserError::invalidStatement(const QString &text)
{
    return PostgreSQLDDLParserError("Invalid PostgreSQL DDL: " + firstCharacters(text, quotedCharacters));
}

PostgreSQLDDLParserError PostgreSQLDDLParserError::unsupportedStatement(const QString &text)
{
    return PostgreSQLDDLParserError("Unsupported PostgreSQL DDL in Drizzle export: "
                                    + firstCharacters(text, quotedCharacters));
}

QList<QList<SQLToken>> DDLReader::splitStatements(const QString &sql)
{
    // The lists below leave out comments, so an unclosed one has to be caught in this pass.
    for (SQLLexer lexer(sql, DatabaseType::postgresql); const auto token = lexer.next();) {
        if (!token->isTerminated)
            throw PostgreSQLDDLParserError::unterminated(nameOfUnterminated(*token));
    }
    const auto statements = SQLLexer::statements(sql, DatabaseType::postgresql);
    for (const QList<SQLToken> &statement : statements) {
        if (statement.last().depth != 0 || statement.last().isSymbol('('))
            throw PostgreSQLDDLParserError::unterminated("parenthesized expression");
    }
    return statements;
}

size_t DDLReader::lengthOf(QStringView phrase) const
{
    // Nearly all phrases are ruled out by their first letter.
    if (atEnd() || m_rest[0].text.front().toUpper() != phrase.front())
        return 0;
    size_t length = 0;
    for (const QStringView word : phrase.tokenize(u' ')) {
        // `NOT NULL` gives 2 before NOT, NULL, DEFAULT, and 0 before a lone NOT. A quoted name
        // keeps its quotes in the text and so does not match a plain word.
        if (length == m_rest.size() || m_rest[length++].text.compare(word, Qt::CaseInsensitive) != 0)
            return 0;
    }
    return length;
}

bool DDLReader::isAt(QStringView phrase) const { return lengthOf(phrase) > 0; }

bool DDLReader::isAtAny(std::initializer_list<QStringView> phrases) const
{
    return std::ranges::any_of(phrases, [this](QStringView phrase) { return isAt(phrase); });
}

bool DDLReader::take(QStringView phrase)
{
    const size_t length = lengthOf(phrase);
    m_rest = m_rest.subspan(length);
    return length > 0;
}

void DDLReader::skip()
{
    for (int open = 0; !atEnd();) {
        const SQLToken &token = m_rest.front();
        m_rest = m_rest.subspan(1);
        // `( a [ b ] )` counts 1, 1, 2, 2, 1, 0 and ends at the 0. A lone closing bracket gives -1
        // and is passed as one token.
        open += int(token.isSymbol('(') || token.isSymbol('[')) - int(token.isSymbol(')') || token.isSymbol(']'));
        if (open <= 0)
            break;
    }
}

DDLReader DDLReader::takeUpTo(std::initializer_list<QStringView> phrases)
{
    const auto start = m_rest;
    while (!atEnd() && !isAtAny(phrases))
        skip();
    // The part gets its own `m_whole`, so its errors quote only the part.
    return DDLReader(start.first(start.size() - m_rest.size()));
}

QString DDLReader::takeIdentifier()
{
    if (atEnd() || (m_rest[0].kind != Kind::word && m_rest[0].kind != Kind::quotedName))
        throw invalid();
    const SQLToken &token = std::exchange(m_rest, m_rest.subspan(1)).front();
    // PostgreSQL folds unquoted names to lower case: `Users` becomes users, while `"Users"` stays
    // Users.
    return token.kind == Kind::word ? token.text.toString().toLower() : withoutQuotes(token.text);
}

QualifiedName DDLReader::takeQualifiedName(const QString &usualSchema)
{
    QualifiedName name { usualSchema, takeIdentifier() };
    // The first name turns out to be the schema: `app.users` starts as public and app, then
    // becomes app and users. A third part is refused.
    if (take(u"."))
        name = { name.name, takeIdentifier() };
    if (isAt(u"."))
        throw invalid();
    return name;
}

QString DDLReader::takeStringLiteral()
{
    if (m_rest.size() != 1 || !m_rest[0].text.startsWith('\''))
        throw invalid();
    return withoutQuotes(std::exchange(m_rest, {}).front().text);
}

QList<DDLReader> DDLReader::takeList()
{
    takeUpTo({ u"(" });
    if (!take(u"("))
        throw invalid();
    QList<DDLReader> parts;
    do {
        // Commas in inner brackets do not split: `(a, f(b, c))` gives two parts. An empty part is
        // dropped, so `()` gives an empty list.
        if (const DDLReader part = takeUpTo({ u",", u")" }); !part.atEnd())
            parts.append(part);
    } while (take(u","));
    if (!take(u")"))
        throw invalid();
    return parts;
}

QStringList DDLReader::takeIdentifierList()
{
    QStringList names;
    // Only the first name of a part is taken; in `(a DESC, b)` the DESC is ignored.
    for (DDLReader part : takeList())
        names << part.takeIdentifier();
    return names;
}

QString DDLReader::text() const
{
    QString text;
    for (size_t index = 0; index < m_whole.size(); ++index) {
        // A gap of any length, line breaks included, becomes one blank, and tokens that touch stay
        // together.
        if (index > 0 && m_whole[index].position > m_whole[index - 1].end())
            text += ' ';
        text += m_whole[index].text;
    }
    return text;
}
