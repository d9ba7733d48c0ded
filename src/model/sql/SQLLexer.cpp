/*
 * Cuts SQL text into tokens by the quoting and comment rules of one dialect, without copying any
 * text. next() skips white space, lets readToken set the kind and move m_position behind the
 * token, and then takes the stretch between as its text. The other ways to read, by statement, as
 * a list or for the first word, are loops around next(). They end because readToken moves at least
 * one character on.
 */
#include "model/sql/SQLLexer.h"

using enum DatabaseType;
using Kind = SQLToken::Kind;

namespace {

bool isSpace(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool isDigit(char16_t c) { return c >= '0' && c <= '9'; }
/// To the servers everything beyond ASCII is a letter, a no-break space too.
bool isLetter(char16_t c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c >= 0x80; }
bool continuesWord(char16_t c) { return isLetter(c) || isDigit(c) || c == '$'; }

}

SQLLexer SQLLexer::insideComment(const SQLToken &executableComment)
{
    const QStringView text = executableComment.text.chopped(executableComment.isTerminated ? 2 : 0);
    SQLLexer lexer(text.sliced(text.indexOf('!') + 1), mysql);
    lexer.m_isInsideComment = true;
    lexer.skipWhile(isDigit); // the version, which may touch the first word
    return lexer;
}

std::optional<SQLToken> SQLLexer::next()
{
    skipWhile(isSpace);
    if (m_position >= m_sql.size())
        return std::nullopt;
    SQLToken token { .position = m_position };
    readToken(token);
    token.text = m_sql.sliced(token.position, m_position - token.position);
    // Needs the text set above. For f(a) the depths are 0 for f, 0 for "(", 1 for a and 0 for ")",
    // because a closing one counts before its depth is noted and an opening one after.
    m_depth -= token.isSymbol(')');
    token.depth = m_depth;
    m_depth += token.isSymbol('(');
    return token;
}

QList<SQLToken> SQLLexer::nextStatement()
{
    QList<SQLToken> statement;
    while (const auto token = next()) {
        // Semicolons in front of a statement are passed over, so ;;SELECT 1; gives SELECT 1.
        // Callers can thus take an empty list for the end of the text.
        if (token->isSymbol(';') && !statement.isEmpty())
            break;
        if (!token->isComment() && !token->isSymbol(';'))
            statement.append(*token);
    }
    return statement;
}

QList<SQLToken> SQLLexer::tokenize(QStringView sql, DatabaseType dialect)
{
    QList<SQLToken> tokens;
    for (SQLLexer lexer(sql, dialect); const auto token = lexer.next();)
        tokens.append(*token);
    return tokens;
}

QList<QList<SQLToken>> SQLLexer::statements(QStringView sql, DatabaseType dialect)
{
    QList<QList<SQLToken>> statements;
    SQLLexer lexer(sql, dialect);
    for (auto statement = lexer.nextStatement(); !statement.isEmpty(); statement = lexer.nextStatement())
        statements.append(std::move(statement));
    return statements;
}

SQLToken SQLLexer::firstWord(QStringView sql, DatabaseType dialect)
{
    SQLLexer lexer(sql, dialect);
    auto token = lexer.next();
    while (token && token->kind != Kind::word) {
        if (token->kind == Kind::executableComment)
            lexer = insideComment(*token);
        token = lexer.next();
    }
    return token.value_or(SQLToken());
}

char16_t SQLLexer::peek(qsizetype ahead) const
{
    return m_position + ahead < m_sql.size() ? m_sql.utf16()[m_position + ahead] : 0;
}

void SQLLexer::skipWhile(bool (*belongs)(char16_t))
{
    while (m_position < m_sql.size() && belongs(peek()))
        ++m_position;
}

bool SQLLexer::skipPast(QStringView closing)
{
    const qsizetype found = m_sql.indexOf(closing, m_position);
    m_position = found < 0 ? m_sql.size() : found + closing.size();
    return found >= 0;
}

bool SQLLexer::startsLineComment() const
{
    const bool isDashes = peek() == '-' && peek(1) == '-';
    // MySQL wants a blank or control character behind the dashes, so 5--3 is a subtraction of -3
    // there. At the end of the text peek gives 0, which passes as well.
    if (m_dialect == mysql)
        return peek() == '#' || (isDashes && (peek(2) <= ' ' || peek(2) == 0x7F));
    return isDashes;
}

QStringView SQLLexer::dollarTag() const
{
    // A digit behind the "$" makes it a parameter such as $1. The shortest tag is $$, with nothing
    // between.
    if (m_dialect != postgresql || peek() != '$' || isDigit(peek(1)))
        return {};
    qsizetype length = 1;
    while (isLetter(peek(length)) || isDigit(peek(length)))
        ++length;
    return peek(length) == '$' ? m_sql.sliced(m_position, length + 1) : QStringView();
}

void SQLLexer::readToken(SQLToken &token)
{
    const char16_t first = peek();
    // Must come before the test for letters, which would take the E for a word and leave a string
    // without backslash escapes.
    if (m_dialect == postgresql && (first == 'E' || first == 'e') && peek(1) == '\'') {
        token.kind = Kind::string;
        token.isTerminated = readEscapeString();
    } else if (isLetter(first) || (m_dialect == mysql && first == '$')) {
        token.kind = Kind::word;
        skipWhile(continuesWord);
    } else if (isDigit(first) || (first == '.' && isDigit(peek(1)))) {
        token.kind = Kind::number;
        readNumber();
    } else if (first == '\'' || (m_dialect == mysql && first == '"')) {
        // The double quote opens a string in MySQL only; for the others it falls through to the
        // quoted names below.
        token.kind = Kind::string;
        token.isTerminated = readQuoted(m_dialect == mysql);
    } else if (first == '"' || (m_dialect != postgresql && first == '`')) {
        token.kind = Kind::quotedName;
        token.isTerminated = readQuoted(false);
    } else if (m_dialect == sqlite && first == '[') {
        token.kind = Kind::quotedName;
        token.isTerminated = skipPast(u"]");
    } else if (startsLineComment()) {
        token.kind = Kind::lineComment;
        readLineComment();
    } else if (first == '/' && peek(1) == '*') {
        const bool isExecutable = m_dialect == mysql && (peek(2) == '!' || (peek(2) == 'M' && peek(3) == '!'));
        // Leaves the kind at symbol and moves past the "/" alone, so the words behind the mark are
        // read as ordinary tokens.
        if (isExecutable && m_isInsideComment)
            return readSymbol();
        token.kind = isExecutable ? Kind::executableComment : Kind::blockComment;
        token.isTerminated = readBlockComment();
    } else if (const QStringView tag = dollarTag(); !tag.isEmpty()) {
        token.kind = Kind::string;
        m_position += tag.size();
        token.isTerminated = skipPast(tag);
    } else {
        readSymbol();
    }
}

void SQLLexer::readLineComment()
{
    if (m_dialect == postgresql)
        skipWhile([](char16_t c) { return c != '\n' && c != '\r'; });
    else
        skipWhile([](char16_t c) { return c != '\n'; });
}

bool SQLLexer::readBlockComment()
{
    m_position += 2;
    if (m_dialect != postgresql)
        return skipPast(u"*/");
    int open = 1;
    while (open > 0 && m_position < m_sql.size()) {
        const int change = (peek() == '/' && peek(1) == '*') - (peek() == '*' && peek(1) == '/');
        open += change;
        m_position += change ? 2 : 1;
    }
    return open == 0;
}

bool SQLLexer::readQuoted(bool hasBackslashEscapes)
{
    const char16_t quote = peek();
    for (++m_position; m_position < m_sql.size(); ++m_position) {
        const char16_t c = peek();
        if ((c == '\\' && hasBackslashEscapes) || (c == quote && peek(1) == quote)) {
            // Steps over the first of two characters; the loop steps over the second.
            ++m_position;
        } else if (c == quote) {
            ++m_position;
            return true;
        }
    }
    // A backslash as the last character moves the position one beyond the end, which would make
    // the slice in next() too long.
    m_position = m_sql.size();
    return false;
}

/// A quote on one of the next lines continues the string, and the backslash escapes with it.
bool SQLLexer::readEscapeString()
{
    ++m_position;
    while (readQuoted(true)) {
        const qsizetype end = m_position;
        for (skipWhile(isSpace); startsLineComment(); skipWhile(isSpace))
            readLineComment();
        const QStringView gap = m_sql.sliced(end, m_position - end);
        // Only a gap with a line break joins two strings. Otherwise the position goes back, so
        // that the gap does not become part of the token.
        if (peek() != '\'' || !(gap.contains('\n') || gap.contains('\r'))) {
            m_position = end;
            return true;
        }
    }
    return false;
}

/// Letters right behind it start a word: servers read "1e0INTO" as two tokens.
void SQLLexer::readNumber()
{
    skipWhile(isDigit);
    if (peek() == '.') {
        ++m_position;
        skipWhile(isDigit);
    }
    const int signLength = peek(1) == '+' || peek(1) == '-';
    // The exponent counts only with a digit: 1e+5 is one number, while 1em is the number 1 and the
    // word em.
    if ((peek() == 'e' || peek() == 'E') && isDigit(peek(1 + signLength))) {
        m_position += 1 + signLength;
        skipWhile(isDigit);
    }
}

void SQLLexer::readSymbol()
{
    const char16_t first = peek();
    ++m_position;
    if (m_dialect == mysql && first == '\\' && peek() == 'N') {
        // It stands for NULL, and a keyword may follow without a blank.
        ++m_position;
    } else if (m_dialect == sqlite && QStringView(u"$@:#").contains(first) && continuesWord(peek())) {
        // A parameter may have a suffix in parentheses, in which quotes mean nothing.
        while (continuesWord(peek()) || (peek() == ':' && peek(1) == ':'))
            m_position += peek() == ':' ? 2 : 1;
        // Reads the suffix as part of the parameter, so the quote in $v(it's) does not open a
        // string. White space ends the suffix early.
        if (peek() == '(') {
            skipWhile([](char16_t c) { return c != ')' && !isSpace(c); });
            m_position += peek() == ')';
        }
    }
}
