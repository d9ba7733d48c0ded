#include "ai/chat/conversation/BareStatements.h"

#include "ai/chat/conversation/AIQueryLanguage.h"
#include "model/sql/SQLEffects.h"

#include <QRegularExpression>

namespace {

bool isBlank(const QString &line) { return QStringView(line).trimmed().isEmpty(); }

/// Sentences begin with "Select" too, but not with "SELECT".
bool isShouted(const SQLToken &token)
{
    return token.kind == SQLToken::Kind::word && token.text.size() > 1
        && std::ranges::none_of(token.text, [](QChar c) { return c.isLower(); });
}

class Lines {
public:
    Lines(const QString &text, DatabaseType dialect) : m_lines(text.split('\n')), m_dialect(dialect) { }

    QString withFences()
    {
        QStringList shown;
        for (qsizetype line = 0; line < m_lines.size();) {
            breakBehindIntroduction(line);
            const qsizetype end = endOfScript(line);
            if (end == line) {
                shown << m_lines[line++];
                continue;
            }
            const QStringList script = m_lines.mid(line, end - line);
            const bool isEndSure = textFrom(end) == m_lines.size() || endsInSemicolon(script.join('\n'));
            shown << (script.first().startsWith("db.") ? "```mongodb" : "```sql") + (isEndSure ? QString() : guessedEnd)
                  << script << "```";
            line = end;
        }
        return shown.join('\n');
    }

private:
    /// The next line that is not blank.
    qsizetype textFrom(qsizetype line) const
    {
        while (line < m_lines.size() && isBlank(m_lines[line]))
            ++line;
        return line;
    }

    /// False for most prose, and for tables and lists.
    bool mayBeginStatement(const QString &line) const
    {
        const std::optional<SQLToken> first = SQLLexer(line, m_dialect).next();
        return first
            && (first->isComment() || first->isSymbol('(')
                || (first->kind == SQLToken::Kind::word && (effectsOf(*first).isKnown || line.startsWith("db."))));
    }

    /// Empty when the text begins with anything else.
    SQLToken firstWord(const QString &text) const
    {
        SQLLexer lexer(text, m_dialect);
        std::optional<SQLToken> first = lexer.next();
        while (first && first->isComment())
            first = lexer.next();
        return first && first->kind == SQLToken::Kind::word ? *first : SQLToken();
    }

    bool beginsStatement(const QString &text) const
    {
        const SQLToken word = firstWord(text);
        return isShouted(word) && effectsOf(word).isKnown;
    }

    /// "Here it is: SELECT 1"
    void breakBehindIntroduction(qsizetype line)
    {
        static const QRegularExpression introduction(R"(^(\w[^:]*:)\s+([A-Z]+\s.*)$)");
        const auto match = introduction.match(m_lines[line]);
        if (match.hasMatch() && beginsStatement(match.captured(2))) {
            m_lines[line] = match.captured(1);
            m_lines.insert(line + 1, match.captured(2));
        }
    }

    /// Whether the statement in `text` goes on behind a blank line.
    bool goesOnBehind(const QString &text, qsizetype blank) const
    {
        // Models write "#" for every server.
        static const QRegularExpression comments(R"(\A(?:\s|(?:--|#)[^\n]*+|/\*(?s:.*?)(?:\*/|\z))*+)");
        if (isShouted(firstWord(text)) && !SQLLexer::tokenize(text, m_dialect).last().isTerminated)
            return true;
        const QString next = m_lines.mid(blank).join('\n').remove(comments);
        const SQLToken word = firstWord(next);
        return next.startsWith(',') || (text.startsWith("db.") && next.startsWith('.')) || word.isWord(u"WHERE")
            || (isShouted(word) && !effectsOf(word).isKnown);
    }

    bool endsInSemicolon(const QString &text) const
    {
        return QStringView(text).trimmed().endsWith(u';') && SQLLexer::tokenize(text, m_dialect).last().isSymbol(';');
    }

    /// The line behind the statement that begins in this one, or the same line when none does.
    qsizetype endOfStatement(qsizetype begin) const
    {
        if (!mayBeginStatement(m_lines[begin]))
            return begin;
        QString text;
        qsizetype end = begin;
        bool hasSemicolon = false;
        while (end < m_lines.size() && !hasSemicolon
               && (!isBlank(m_lines[end]) || (end > begin && goesOnBehind(text, end)))) {
            text += m_lines[end++] + '\n';
            hasSemicolon = endsInSemicolon(text);
        }
        const bool isAnnounced = begin > 0 && m_lines[begin - 1].trimmed().endsWith(':');
        const bool isUnlikeProse = hasSemicolon || isAnnounced || text.startsWith("db.") || isShouted(firstWord(text));
        const bool isStatement = (hasSemicolon && beginsStatement(text))
            || (isUnlikeProse && detectQueryLanguage(text.trimmed(), m_dialect));
        return isStatement ? end : begin;
    }

    /// Statements that follow each other stay together.
    qsizetype endOfScript(qsizetype begin) const
    {
        qsizetype end = endOfStatement(begin);
        while (end > begin) {
            const qsizetype next = textFrom(end);
            const qsizetype nextEnd = next < m_lines.size() ? endOfStatement(next) : next;
            if (nextEnd == next)
                break;
            end = nextEnd;
        }
        return end;
    }

    QStringList m_lines;
    DatabaseType m_dialect;
};

}

QString withStatementsFenced(const QString &text, DatabaseType dialect)
{
    return text.contains("```") ? text : Lines(text, dialect).withFences();
}
