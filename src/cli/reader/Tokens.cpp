#include "cli/reader/Tokens.h"

#include <algorithm>

namespace reader {

namespace {

using enum Token::Kind;

constexpr int deepestNesting = 100;

class Tokenizer {
public:
    Tokenizer(QStringView source, Language language) : m_rest(source), m_language(language) { }

    std::vector<Token> readAll()
    {
        std::vector<Token> tokens = readUntilClosed(0);
        return m_isTooDeep ? std::vector<Token>() : std::move(tokens);
    }

private:
    bool take(QStringView start)
    {
        if (!m_rest.startsWith(start))
            return false;
        m_rest = m_rest.sliced(start.size());
        return true;
    }

    QString takeFirst(qsizetype count)
    {
        const QStringView taken = m_rest.left(count);
        m_rest = m_rest.sliced(taken.size());
        return taken.toString();
    }

    QString takeWhile(bool (*fits)(QChar))
    {
        return takeFirst(std::find_if_not(m_rest.begin(), m_rest.end(), fits) - m_rest.begin());
    }

    void skipSpaceAndComments()
    {
        const bool isJavaScript = m_language == Language::javaScript;
        while (!m_rest.isEmpty()) {
            if (take(u"\n")) {
                m_indent = 0;
            } else if (take(u"\\\n") || take(u"\\\r\n")) {
                continue;
            } else if (m_rest.front().isSpace()) {
                takeFirst(1);
                m_indent += m_indent >= 0;
            } else if (m_rest.startsWith(isJavaScript ? u"//" : u"#")) {
                takeWhile([](QChar c) { return c != '\n'; });
            } else if (isJavaScript && take(u"/*")) {
                const qsizetype end = m_rest.indexOf(u"*/");
                takeFirst(end < 0 ? m_rest.size() : end + 2);
            } else {
                return;
            }
        }
    }

    std::vector<Token> readUntilClosed(int depth)
    {
        std::vector<Token> tokens;
        m_isTooDeep |= depth > deepestNesting;
        for (skipSpaceAndComments(); !m_rest.isEmpty() && !m_isTooDeep; skipSpaceAndComments()) {
            const int indent = std::exchange(m_indent, -1);
            if (depth > 0 && (take(u")") || take(u"]") || take(u"}")))
                break;
            const bool expectsOperand = tokens.empty() || tokens.back().kind == symbol;
            tokens.push_back(readToken(depth, expectsOperand));
            tokens.back().indent = indent;
        }
        return tokens;
    }

    Token readToken(int depth, bool expectsOperand)
    {
        const QChar first = m_rest.front();
        if (QStringView(u"([{").contains(first))
            return { group, takeFirst(1), readUntilClosed(depth + 1) };
        if (beginsText())
            return readText(depth, {});
        if (first.isDigit())
            return { number, takeWhile([](QChar c) { return c.isLetterOrNumber() || c == '_'; }) };
        if (first.isLetter() || first == '_' || first == '$') {
            const QString name = takeWhile([](QChar c) { return c.isLetterOrNumber() || c == '_' || c == '$'; });
            const bool isPrefix = m_language == Language::python && name.size() <= 2 && beginsText()
                && std::ranges::all_of(name.toLower(), [](QChar c) { return QStringView(u"frbu").contains(c); });
            return isPrefix ? readText(depth, name.toLower()) : Token { word, name };
        }
        if (m_language == Language::javaScript && first == '/' && expectsOperand) {
            readText(depth, "r"); // a regular expression, which may hold quotes and brackets
            return { symbol, "/…/" };
        }
        for (const QStringView sign :
             { u"===", u"!==", u"...", u"||=", u"&&=", u"?\?=", u"==", u"!=", u"<=", u">=", u"=>", u"||",
               u"&&",  u"??",  u"?.",  u"**",  u"+=",  u"|=",   u"-=", u"*=", u"%=", u"/=", u"++", u"--" }) {
            if (take(sign))
                return { symbol, sign.toString() };
        }
        return { symbol, takeFirst(1) };
    }

    bool beginsText() const { return !m_rest.isEmpty() && QStringView(u"\"'`").contains(m_rest.front()); }

    /// What begins an insertion in a text with these quotes; empty where there are none.
    QStringView insertionMark(const QString &quote, const QString &prefix) const
    {
        switch (m_language) {
        case Language::javaScript: return quote == "`" ? u"${" : u"";
        case Language::python: return prefix.contains('f') ? u"{" : u"";
        case Language::ruby: return quote == "\"" ? u"#{" : u"";
        }
        return {};
    }

    Token readText(int depth, const QString &prefix)
    {
        const bool isTripled = m_language == Language::python && m_rest.startsWith(QString(3, m_rest.front()));
        const QString quote = takeFirst(isTripled ? 3 : 1);
        const QStringView mark = insertionMark(quote, prefix);
        std::vector<Token> parts { { text } };
        // A quote that is not closed spoils only its line.
        while (!m_rest.isEmpty() && !m_isTooDeep && !take(quote)
               && (isTripled || quote == "`" || m_rest.front() != '\n')) {
            if (mark == u"{" && (m_rest.startsWith(u"{{") || m_rest.startsWith(u"}}"))) {
                parts.back().text += takeFirst(2).front();
            } else if (!mark.isEmpty() && take(mark)) {
                parts.push_back({ group, "{", readUntilClosed(depth + 1) });
                parts.push_back({ text });
            } else if (take(u"\\")) {
                const QString escaped = takeFirst(1);
                const QStringView standingForThemselves = m_language == Language::javaScript ? u"\\\"'`$#/" : u"\\\"'";
                if (prefix.contains('r'))
                    parts.back().text += '\\' + escaped;
                else if (standingForThemselves.contains(escaped))
                    parts.back().text += escaped;
                else // an insertion of nothing, which is unknown
                    parts.insert(parts.end(), { { group, "{" }, { text } });
            } else {
                parts.back().text += takeFirst(1);
            }
        }
        return parts.size() == 1 ? std::move(parts.front()) : Token { textWithInsertions, {}, std::move(parts) };
    }

    QStringView m_rest;
    Language m_language;
    int m_indent = 0;
    bool m_isTooDeep = false;
};

}

std::vector<Token> tokenize(const QString &source, Language language) { return Tokenizer(source, language).readAll(); }

size_t find(Tokens tokens, std::initializer_list<QStringView> any)
{
    const auto isOne = [&](const Token &token) {
        return std::ranges::any_of(any, [&](QStringView wanted) { return token.is(wanted); });
    };
    return size_t(std::ranges::find_if(tokens, isOne) - tokens.begin());
}

bool Token::changesOperand() const
{
    static const QStringList signs { "=", "+=", "-=", "*=", "/=", "%=", "|=", "||=", "&&=", "?\?=", "++", "--" };
    return kind == Kind::symbol && signs.contains(text);
}

std::vector<Tokens> split(Tokens tokens, QStringView separator)
{
    std::vector<Tokens> parts;
    while (!tokens.empty()) {
        const size_t end = find(tokens, { separator });
        if (end > 0)
            parts.push_back(tokens.first(end));
        tokens = tokens.subspan(std::min(end + 1, tokens.size()));
    }
    return parts;
}

}
