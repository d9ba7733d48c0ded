#include "editor/text/VerbatimText.h"

#include "model/SQLLexer.h"

namespace {

/// Where the string or comment ends that begins at `start`; `start` itself when none begins there.
qsizetype endOfShellVerbatim(QStringView text, qsizetype start)
{
    const auto find = [&](QStringView closer, qsizetype lengthIncluded) {
        const qsizetype place = text.indexOf(closer, start + 2);
        return place < 0 ? text.size() : place + lengthIncluded;
    };
    if (text.sliced(start).startsWith(u"//"))
        return find(u"\n", 0);
    if (text.sliced(start).startsWith(u"/*"))
        return find(u"*/", 2);
    const QChar quote = text[start];
    if (quote != '"' && quote != '\'')
        return start;
    // A string ends with its line at the latest, so a quote inside a regular expression misleads no further.
    qsizetype end = start + 1;
    while (end < text.size() && text[end] != quote && text[end] != '\n')
        end += text[end] == '\\' ? 2 : 1;
    return std::min(end + 1, text.size());
}

}

QList<TextRange> verbatimRanges(QStringView text, DatabaseType dialect)
{
    QList<TextRange> ranges;
    if (dialect == DatabaseType::mongodb) {
        for (qsizetype start = 0; start < text.size();) {
            const qsizetype end = endOfShellVerbatim(text, start);
            if (end > start)
                ranges.append({ start, end });
            start = std::max(end, start + 1);
        }
        return ranges;
    }
    using enum SQLToken::Kind;
    for (SQLLexer lexer(text, dialect); const auto token = lexer.next();) {
        if (token->kind != word && token->kind != number && token->kind != symbol)
            ranges.append({ token->position, token->end() });
    }
    return ranges;
}
