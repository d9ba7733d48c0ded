#include "engines/mongo/shell/ShellTextCursor.h"

#include <QTextBoundaryFinder>

qsizetype perceivedLength(QStringView text)
{
    qsizetype length = 0;
    for (QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text); finder.toNextBoundary() > 0;)
        ++length;
    return length;
}

QStringView withoutBlanks(QStringView text)
{
    while (text.startsWith(' ') || text.startsWith('\t'))
        text = text.sliced(1);
    while (text.endsWith(' ') || text.endsWith('\t'))
        text.chop(1);
    return text;
}

bool isWordCharacter(char32_t character)
{
    return QChar::isLetterOrNumber(character) || QChar::isMark(character) || character == '_';
}

char32_t ShellTextCursor::current() const
{
    if (atEnd())
        return 0;
    const QChar first = m_text[m_index];
    if (first.isHighSurrogate() && m_index + 1 < m_text.size() && m_text[m_index + 1].isLowSurrogate())
        return QChar::surrogateToUcs4(first, m_text[m_index + 1]);
    return first.unicode();
}

void ShellTextCursor::advance()
{
    if (!atEnd())
        m_index += QChar::requiresSurrogates(current()) ? 2 : 1;
}

void ShellTextCursor::skipWhitespace() { takeWhile(QChar::isSpace); }

bool ShellTextCursor::take(char32_t character)
{
    const bool standsHere = current() == character;
    if (standsHere)
        advance();
    return standsHere;
}

QStringView ShellTextCursor::takeWhile(bool (*belongs)(char32_t))
{
    const qsizetype start = m_index;
    while (!atEnd() && belongs(current()))
        advance();
    return textSince(start);
}

std::optional<QStringView> ShellTextCursor::takeDelimited()
{
    const char32_t delimiter = current();
    advance();
    const qsizetype start = m_index;
    while (!take(delimiter)) {
        if (atEnd() || (delimiter == '/' && current() == '\n'))
            return std::nullopt;
        take('\\');
        advance();
    }
    return textSince(start).chopped(1);
}

bool ShellTextCursor::takeComment()
{
    const QStringView rest = m_text.sliced(m_index);
    const bool isLine = rest.startsWith(u"//");
    if (!isLine && !rest.startsWith(u"/*"))
        return false;
    const qsizetype end = isLine ? rest.indexOf('\n') : rest.indexOf(u"*/", 2) + 2;
    if (!isLine && end < 2 + 2)
        return false;
    m_index += end < 0 ? rest.size() : end;
    return true;
}

ShellTextSpan ShellTextCursor::spanAt(qsizetype index, qsizetype length) const
{
    const QStringView before = m_text.first(index);
    return { before.count(u'\n') + 1, perceivedLength(before.sliced(before.lastIndexOf(u'\n') + 1)) + 1, length };
}
