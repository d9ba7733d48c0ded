#include "editor/highlighting/Spans.h"

#include <algorithm>

namespace {

/// In the order of Span.
constexpr QStringView openers[] = { u"", u"--", u"/*", u"E'", u"'", u"\"", u"`" };

/// What a line must follow to be read as the rest of the span.
QString leadInto(Span span, DatabaseType dialect)
{
    if (span == Span::none)
        return {};
    return span == Span::lineComment && dialect == DatabaseType::mongodb ? "// " : openers[int(span)].toString() + ' ';
}

Span spanOpenedBy(QStringView text)
{
    const auto found = std::find_if(std::begin(openers) + 1, std::end(openers), [text](QStringView opener) {
        return text.startsWith(opener, Qt::CaseInsensitive);
    });
    return found == std::end(openers) ? Span::none : Span(found - std::begin(openers));
}

}

LineSpans::LineSpans(const QString &line, DatabaseType dialect, Span openBefore, bool isContinued)
{
    const QString lead = leadInto(openBefore, dialect);
    QString text = lead + line;
    ranges = verbatimRanges(text, dialect);
    while (!ranges.isEmpty() && !ranges.last().isTerminated && text.at(ranges.last().start) == '$') {
        const qsizetype start = ranges.last().start;
        text[text.indexOf('$', start + 1)] = ' ';
        text[start] = ' ';
        ranges = verbatimRanges(text, dialect);
    }
    if (ranges.isEmpty())
        return;

    const TextRange &last = ranges.last();
    const Span span = spanOpenedBy(QStringView(text).sliced(last.start));
    const bool endsWithLine = dialect == DatabaseType::mongodb && !last.isComment;
    if (last.isComment && span != Span::blockComment)
        openAfter = isContinued && last.end == text.size() ? Span::lineComment : Span::none;
    else if (!last.isTerminated && (isContinued || !endsWithLine))
        openAfter = span;
    closes = openBefore != Span::none && (ranges.size() > 1 || openAfter == Span::none);

    for (TextRange &range : ranges) {
        range.start = std::max<qsizetype>(range.start - lead.size(), 0);
        range.end -= lead.size();
    }
}
