#include "drift/check/source/SourceCode.h"

#include "drift/check/ORMSchemaInfo.h"
#include "drift/check/source/SourceFiles.h"

#include <QRegularExpression>

namespace {

using enum SourceLanguage;
using Kind = SourceToken::Kind;

constexpr int deepestNesting = 100;
constexpr int mostTokens = 3'000'000;

class Scanner {
public:
    Scanner(const QString &text, SourceLanguage language, const QString &path)
        : m_text(text),
          m_language(language),
          m_path(path)
    {
    }

    /// Up to and past `closing`, or to the end of the text for 0.
    std::vector<SourceToken> readLevel(char16_t closing)
    {
        const qsizetype opening = m_position;
        if (++m_depth > deepestNesting)
            fail("brackets are nested too deeply", opening);
        std::vector<SourceToken> tokens;
        for (;;) {
            const bool startsLine = skipBlanksAndComments() || m_depth + tokens.size() == 1;
            if (peek() == closing)
                break;
            if (atEnd())
                fail("a bracket is never closed", opening);
            if (++m_tokenCount > mostTokens)
                fail("the file is too long", m_position);
            SourceToken token { .startsLine = startsLine, .column = int(m_position - m_lineStart) };
            const qsizetype start = m_position;
            token.kind = readToken(token, tokens);
            token.text = QStringView(m_text).sliced(start, m_position - start);
            tokens.push_back(std::move(token));
        }
        ++m_position;
        --m_depth;
        return tokens;
    }

private:
    [[noreturn]] void fail(const QString &reason, qsizetype position) const
    {
        const qsizetype line = QStringView(m_text).left(position).count('\n') + 1;
        throw ORMSchemaParserError::parseError(QString("%1, line %2: %3").arg(m_path, QString::number(line), reason));
    }

    bool atEnd() const { return m_position >= m_text.size(); }
    char16_t peek(qsizetype ahead = 0) const
    {
        return m_position + ahead < m_text.size() ? m_text[m_position + ahead].unicode() : 0;
    }
    bool isAt(QStringView text) const { return QStringView(m_text).mid(m_position).startsWith(text); }
    void skipToLineEnd()
    {
        const qsizetype end = m_text.indexOf('\n', m_position);
        m_position = end < 0 ? m_text.size() : end;
    }
    void skipCommentUpTo(QStringView closing)
    {
        const qsizetype end = m_text.indexOf(closing, m_position + 2);
        if (end < 0)
            fail("a comment is never closed", m_position);
        m_position = end + closing.size();
    }

    /// Tells whether it passed the end of a line.
    bool skipBlanksAndComments()
    {
        const bool hasSlashComments = m_language == php || m_language == typeScript;
        bool passedLineEnd = false;
        for (;;) {
            const char16_t next = peek();
            if (next == '\n') {
                m_position = std::max(m_position + 1, m_hereDocumentEnd);
                m_lineStart = m_position;
                passedLineEnd = true;
            } else if (QChar::isSpace(next)) {
                ++m_position;
            } else if (next == '\\' && peek(1) == '\n') {
                m_position += 2;
            } else if (next == '#' ? hashStartsComment() : next == '/' && hasSlashComments && peek(1) == '/') {
                skipToLineEnd();
            } else if (next == '/' && hasSlashComments && peek(1) == '*') {
                skipCommentUpTo(u"*/");
            } else if (m_language == ruby && m_position == m_lineStart && isAt(u"=begin")) {
                skipCommentUpTo(u"\n=end");
            } else {
                return passedLineEnd;
            }
        }
    }

    bool hashStartsComment() const
    {
        if (m_language == python)
            return m_openStrings == 0; // f"{number:#x}"
        return m_language == ruby || (m_language == php && peek(1) != '[');
    }

    bool isWordCharacter(char16_t character) const
    {
        return QChar::isLetterOrNumber(character) || character == '_' || character == '$'
            || (character == '\\' && m_language == php);
    }

    Kind readToken(SourceToken &token, SourceTokens before)
    {
        const char16_t first = peek();
        if (first >= '0' && first <= '9') {
            while (isWordCharacter(peek()) || (peek() == '.' && QChar::isDigit(peek(1)))
                   || ((peek() == '-' || peek() == '+') && peek(-1) == 'e' && QChar::isDigit(peek(1))))
                ++m_position;
            return Kind::number;
        }
        if (isWordCharacter(first))
            return readWord(token);
        if (first == '"' || first == '\'' || (first == '`' && m_language != python))
            return readString(token, {});
        if (const qsizetype bracket = QStringView(u"([{)]}").indexOf(first); bracket >= 0) {
            if (bracket >= 3)
                fail(QString("\"%1\" closes nothing").arg(QChar(first)), m_position);
            ++m_position;
            token.children = readLevel(u")]}"[bracket]);
            return Kind::group;
        }
        if (first == '<' && readHereDocument(token))
            return Kind::string;
        if (first != '/' || !readRegularExpression(before))
            readSymbol();
        return Kind::symbol;
    }

    Kind readWord(SourceToken &token)
    {
        const qsizetype start = m_position;
        while (isWordCharacter(peek()))
            ++m_position;
        if (m_language == python && (peek() == '"' || peek() == '\'')) {
            static const QStringList prefixes { "r", "u", "b", "f", "t", "br", "rb", "fr", "rf" };
            if (const QString word = m_text.sliced(start, m_position - start).toLower(); prefixes.contains(word))
                return readString(token, word);
        }
        return Kind::word;
    }

    void readSymbol()
    {
        static constexpr QStringView symbols[] { u"?->", u"===", u"!==", u"...", u"->", u"::", u"=>", u"==", u"!=" };
        for (const QStringView symbol : symbols) {
            if (peek() == symbol.front() && isAt(symbol)) {
                m_position += symbol.size();
                return;
            }
        }
        ++m_position;
    }

    /// `prefix` is Python's: "r", "f".
    Kind readString(SourceToken &token, const QString &prefix)
    {
        const qsizetype start = m_position;
        const char16_t quote = peek();
        const bool isTriple = m_language == python && peek(1) == quote && peek(2) == quote;
        const QStringView closing = QStringView(m_text).sliced(start, isTriple ? 3 : 1);
        const bool spansLines = isTriple || quote == '`' || m_language == ruby || m_language == php;
        const bool isVerbatim = quote == '\'' && (m_language == ruby || m_language == php);
        const bool isFormatted = prefix.contains('f') || prefix.contains('t');

        m_position += closing.size();
        while (peek() != quote || !isAt(closing)) {
            const char16_t next = peek();
            if (atEnd() || (next == '\n' && !spansLines))
                fail("a string is never closed", start);
            if (next == '\\' && !(isFormatted && peek(1) == '{')) {
                const char16_t escaped = peek(1);
                const bool staysAsWritten = prefix.contains('r') || (isVerbatim && escaped != quote && escaped != '\\');
                token.value += staysAsWritten ? m_text.mid(m_position, 2) : unescaped(escaped);
                m_position += 2;
            } else if (isFormatted && next == '{' && peek(1) == '{') {
                token.value += '{';
                m_position += 2;
            } else if (const int opening = isFormatted ? next == '{' : interpolationOpening(quote)) {
                token.isInterpolated = true;
                m_position += opening;
                ++m_openStrings;
                readLevel('}');
                --m_openStrings;
            } else {
                token.isInterpolated |= m_language == php && !isVerbatim && next == '$' && QChar::isLetter(peek(1));
                token.value += QChar(next);
                ++m_position;
            }
        }
        m_position += closing.size();
        return Kind::string;
    }

    QString unescaped(char16_t escaped) const
    {
        switch (escaped) {
        case 'n': return "\n";
        case 'r': return "\r";
        case 't': return "\t";
        case '\n': return {};
        default: return m_language == php && QChar::isLetter(escaped) ? QString('\\') + escaped : QString(escaped);
        }
    }

    /// The length of what opens code inside a string here; 0 for nothing.
    int interpolationOpening(char16_t quote) const
    {
        if (m_language == typeScript)
            return quote == '`' && peek() == '$' && peek(1) == '{' ? 2 : 0;
        if (m_language == ruby)
            return quote != '\'' && peek() == '#' && peek(1) == '{' ? 2 : 0;
        return m_language == php && quote != '\'' && peek() == '{' && peek(1) == '$' ? 1 : 0;
    }

    bool readHereDocument(SourceToken &token)
    {
        static const QRegularExpression rubyOpening(R"(^<<[-~]?(['"]?)([A-Z_]\w*)\1)");
        static const QRegularExpression phpOpening(R"(^<<< *(['"]?)(\w+)\1)");
        if ((m_language != ruby && m_language != php) || peek(1) != '<')
            return false;
        const auto opening = (m_language == ruby ? rubyOpening : phpOpening).match(m_text.mid(m_position, 100));
        if (!opening.hasMatch())
            return false;

        const QString mark = opening.captured(2);
        const qsizetype start = m_position;
        skipToLineEnd();
        const qsizetype bodyStart = std::max(m_position + 1, m_hereDocumentEnd);
        for (m_position = bodyStart;; ++m_position) {
            if (atEnd())
                fail("a string is never closed", start);
            const qsizetype lineStart = m_position;
            while (peek() == ' ' || peek() == '\t')
                ++m_position;
            if (isAt(mark) && (m_language == php ? !isWordCharacter(peek(mark.size())) : peek(mark.size()) < ' ')) {
                token.value = m_text.sliced(bodyStart, lineStart - bodyStart).trimmed();
                break;
            }
            skipToLineEnd();
        }
        m_position += mark.size();
        // In Ruby the line of the opening goes on, and the body is passed at its end.
        if (m_language == ruby)
            m_hereDocumentEnd = std::exchange(m_position, start + opening.capturedLength());
        return true;
    }

    /// A "/" begins one where no value stands before it and a second one follows on the line.
    bool readRegularExpression(SourceTokens before)
    {
        if ((m_language != typeScript && m_language != ruby) || m_position < m_endOfFailedSearch)
            return false;
        if (!before.empty() && before.back().kind != Kind::symbol && !before.back().is(u"return"))
            return false;
        bool isInClass = false;
        qsizetype length = 1;
        for (; peek(length) != 0 && peek(length) != '\n'; ++length) {
            const char16_t next = peek(length);
            if (next == '\\') {
                ++length;
            } else if (next == '[' || next == ']') {
                isInClass = next == '[';
            } else if (next == '/' && !isInClass) {
                m_position += length + 1;
                return true;
            }
        }
        m_endOfFailedSearch = m_position + length;
        return false;
    }

    const QString &m_text;
    SourceLanguage m_language;
    const QString &m_path;
    qsizetype m_position = 0;
    qsizetype m_lineStart = 0;
    qsizetype m_hereDocumentEnd = 0;
    /// Keeps a line full of "/" from being searched again and again.
    qsizetype m_endOfFailedSearch = 0;
    int m_depth = 0;
    int m_openStrings = 0;
    int m_tokenCount = 0;
};

}

SourceCode::SourceCode(QString text, SourceLanguage language, QString path)
    : m_path(std::move(path)),
      m_text(std::move(text)),
      m_tokens(Scanner(m_text, language, m_path).readLevel(0))
{
}

SourceCode SourceCode::read(const QString &path, SourceLanguage language)
{
    return SourceCode(readSourceText(path), language, path);
}
