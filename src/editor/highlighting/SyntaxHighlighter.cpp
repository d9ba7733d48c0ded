#include "editor/highlighting/SyntaxHighlighter.h"

#include "editor/text/StandIns.h"
#include "model/UserSettings.h"

#include <QPlainTextEdit>
#include <QTextBlock>

using namespace DesignTokens;

namespace {

/// A quote or comment that is still open after so many lines is taken for a long one, not for a forgotten one.
constexpr int mostLinesAhead = 300;
constexpr int notColored = -1;

QList<QTextLayout::FormatRange> formatsOf(const QList<SyntaxRole> &roles)
{
    QList<QTextLayout::FormatRange> formats;
    const auto last = roles.end();
    for (auto start = roles.begin(), end = start; start != last; start = end) {
        end = std::find_if(start, last, [start](SyntaxRole role) { return role != *start; });
        if (*start == SyntaxRole::plain)
            continue;
        QTextCharFormat format;
        format.setForeground(QColor(syntaxColor(*start)));
        formats.append({ int(start - roles.begin()), int(end - start), format });
    }
    return formats;
}

}

DynamicColor syntaxColor(SyntaxRole role)
{
    switch (role) {
    case SyntaxRole::comment: return { 0x65717D, 0x8A93A0 };
    case SyntaxRole::string: return { 0x287A3F, 0x98C379 };
    case SyntaxRole::number: return { 0x9A4D10, 0xD19A66 };
    case SyntaxRole::keyword: return { 0x7B2D9E, 0xC678DD };
    case SyntaxRole::function: return { 0x155D9B, 0x61AFEF };
    case SyntaxRole::type: return { 0x846000, 0xE5C07B };
    case SyntaxRole::operatorSign: return { 0x08717B, 0x56B6C2 };
    case SyntaxRole::plain: break;
    }
    return Color::label;
}

SyntaxHighlighter::SyntaxHighlighter(QPlainTextEdit *view, DatabaseType dialect)
    : QObject(view),
      m_view(view),
      m_dialect(dialect),
      m_lines(view->blockCount())
{
    const auto followSetting = [this] {
        m_isEnabled = settings().value(UserSettings::editorSyntaxHighlight);
        m_view->viewport()->update();
    };
    followSetting();
    settings().observe(UserSettings::editorSyntaxHighlight, this, followSetting);

    connect(view->document(), &QTextDocument::contentsChange, this, &SyntaxHighlighter::forgetChangedLines);
    forgetChangedLines(0, 0, view->document()->characterCount()); // what another view has coloured
    // Colouring asks for a new painting: done before the one that an edit causes, it costs no second one.
    connect(view, &QPlainTextEdit::textChanged, this, &SyntaxHighlighter::colorVisibleLines);
    view->viewport()->installEventFilter(this);
}

void SyntaxHighlighter::setDialect(DatabaseType dialect)
{
    if (std::exchange(m_dialect, dialect) == dialect)
        return;
    forgetChangedLines(0, 0, m_view->document()->characterCount());
    m_view->viewport()->update();
}

bool SyntaxHighlighter::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Paint)
        colorVisibleLines();
    return false;
}

void SyntaxHighlighter::forgetChangedLines(int position, int, int added)
{
    const QTextDocument *document = m_view->document();
    QTextBlock block = document->findBlock(position);
    auto line = m_lines.begin() + block.blockNumber();
    const int newLines = document->blockCount() - int(m_lines.size());
    line = newLines > 0 ? m_lines.insert(line, newLines, LineSummary()) : m_lines.erase(line, line - newLines);
    for (; block.isValid() && block.position() <= position + added; block = block.next()) {
        *line++ = LineSummary();
        block.setUserState(notColored);
    }
}

LineSpans SyntaxHighlighter::spansOf(const QTextBlock &block, Span openBefore) const
{
    return { blockText(block), m_dialect, openBefore, continuesLine(block.next()) };
}

auto SyntaxHighlighter::summaryOf(int line, Span openBefore) -> const LineSummary &
{
    LineSummary &summary = m_lines[line];
    if (summary.openBefore != openBefore) {
        const LineSpans spans = spansOf(m_view->document()->findBlockByNumber(line), openBefore);
        summary = { openBefore, spans.openAfter, spans.closes };
    }
    return summary;
}

bool SyntaxHighlighter::isClosedAfter(int line, Span open)
{
    for (int later = line + 1; open != Span::none && later < std::ssize(m_lines); ++later) {
        if (later > line + mostLinesAhead || summaryOf(later, open).closes)
            return true;
    }
    return false;
}

void SyntaxHighlighter::colorVisibleLines()
{
    const int first = m_view->cursorForPosition({ 0, 0 }).blockNumber();
    const int last = m_view->cursorForPosition(m_view->viewport()->rect().bottomRight()).blockNumber();

    Span open = Span::none;
    for (int line = 0; line <= last; ++line) {
        const Span openBefore = std::exchange(open, summaryOf(line, open).openAfter);
        if (line >= first)
            colorLine(m_view->document()->findBlockByNumber(line), openBefore, isClosedAfter(line, open));
    }
}

void SyntaxHighlighter::colorLine(QTextBlock block, Span openBefore, bool isClosedLater)
{
    // All that the colours depend on besides the line's text.
    const int circumstances
        = int(openBefore) | isClosedLater << 8 | DynamicColor::darkAppearance << 9 | m_isEnabled << 10;
    if (block.userState() == circumstances)
        return;
    block.setUserState(circumstances);

    QList<QTextLayout::FormatRange> formats;
    if (m_isEnabled) {
        QList<TextRange> ranges = spansOf(block, openBefore).ranges;
        // A quote that has just been typed does not turn all the rest into a string.
        if (!ranges.isEmpty() && !ranges.last().isTerminated && !isClosedLater)
            ranges.removeLast();
        formats = formatsOf(syntaxRoles(block.text(), m_dialect, ranges));
    }
    if (formats == block.layout()->formats())
        return;
    block.layout()->setFormats(formats);
    m_view->document()->markContentsDirty(block.position(), block.length());
}
