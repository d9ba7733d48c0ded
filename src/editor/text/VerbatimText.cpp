#include "editor/text/VerbatimText.h"

#include "model/sql/SQLLexer.h"

namespace {

/// The string or comment that begins at `start`; an empty range when none begins there.
TextRange shellVerbatimAt(QStringView text, qsizetype start)
{
    if (text.sliced(start).startsWith(u"//")) {
        const qsizetype lineEnd = text.indexOf('\n', start);
        return { start, lineEnd < 0 ? text.size() : lineEnd, true };
    }
    if (text.sliced(start).startsWith(u"/*")) {
        const qsizetype closer = text.indexOf(u"*/", start + 2);
        return { start, closer < 0 ? text.size() : closer + 2, true, closer >= 0 };
    }
    const QChar quote = text[start];
    if (quote != '"' && quote != '\'' && quote != '/')
        return { start, start };
    // A string or a regular expression ends with its line at the latest, so a stray quote misleads no further.
    qsizetype end = start + 1;
    while (end < text.size() && text[end] != quote && text[end] != '\n')
        end += text[end] == '\\' ? 2 : 1;
    return { start, std::min(end + 1, text.size()), false, end < text.size() && text[end] == quote };
}

}

QList<TextRange> verbatimRanges(QStringView text, DatabaseType dialect)
{
    QList<TextRange> ranges;
    if (dialect == DatabaseType::mongodb) {
        for (qsizetype start = 0; start < text.size();) {
            const TextRange range = shellVerbatimAt(text, start);
            if (range.end > start)
                ranges.append(range);
            start = std::max(range.end, start + 1);
        }
        return ranges;
    }
    using enum SQLToken::Kind;
    for (SQLLexer lexer(text, dialect); const auto token = lexer.next();) {
        if (token->kind != word && token->kind != number && token->kind != symbol)
            ranges.append({ token->position, token->end(), token->isComment() || token->kind == executableComment,
                            token->isTerminated });
    }
    return ranges;
}
