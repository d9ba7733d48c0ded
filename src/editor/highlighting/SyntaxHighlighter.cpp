#include "editor/highlighting/SyntaxHighlighter.h"

#include "model/UserSettings.h"

#include <QPlainTextEdit>
#include <QTextBlock>

using namespace DesignTokens;

namespace {

/// Qt takes seconds to lay out a line with many thousands of colours, as database dumps have them.
constexpr int mostColoredCharacters = 10'000;
constexpr int notColored = -1;

QList<QTextLayout::FormatRange> formatsOf(const QList<SyntaxRole> &roles)
{
    QList<QTextLayout::FormatRange> formats;
    const auto last = roles.begin() + std::min<qsizetype>(roles.size(), mostColoredCharacters);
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

SyntaxHighlighter::SyntaxHighlighter(QPlainTextEdit *view, EditorLanguage language)
    : QObject(view),
      m_view(view),
      m_language(language),
      m_lines(1)
{
    const auto followSetting = [this] {
        m_isEnabled = settings().value(UserSettings::editorSyntaxHighlight);
        m_view->viewport()->update();
    };
    followSetting();
    settings().observe(UserSettings::editorSyntaxHighlight, this, followSetting);

    summariseChangedLines(0, 0, view->document()->characterCount());
    connect(view->document(), &QTextDocument::contentsChange, this, &SyntaxHighlighter::summariseChangedLines);
    // Colouring asks for a new painting: done before the one that an edit causes, it costs no second one.
    connect(view, &QPlainTextEdit::textChanged, this, &SyntaxHighlighter::colorVisibleLines);
    view->viewport()->installEventFilter(this);
}

bool SyntaxHighlighter::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Paint)
        colorVisibleLines();
    return false;
}

void SyntaxHighlighter::summariseChangedLines(int position, int, int added)
{
    const QTextDocument *document = m_view->document();
    QTextBlock block = document->findBlock(position);
    auto line = m_lines.begin() + block.blockNumber();
    const int newLines = document->blockCount() - int(m_lines.size());
    line = newLines > 0 ? m_lines.insert(line, newLines, LineSummary()) : m_lines.erase(line, line - newLines);
    for (; block.isValid() && block.position() <= position + added; block = block.next()) {
        *line++ = LineSummary(block.text());
        block.setUserState(notColored);
    }
}

void SyntaxHighlighter::colorVisibleLines()
{
    const int first = m_view->cursorForPosition({ 0, 0 }).blockNumber();
    const int last = m_view->cursorForPosition(m_view->viewport()->rect().bottomRight()).blockNumber();

    std::vector<Spans> closedLater(last - first + 1);
    Spans closed = 0;
    for (int line = int(m_lines.size()) - 1; line >= first; --line) {
        if (line <= last)
            closedLater[line - first] = closed;
        closed |= m_lines[line].closes;
    }

    Spans open = 0;
    for (int line = 0; line <= last; ++line) {
        if (line >= first)
            colorLine(m_view->document()->findBlockByNumber(line), open, closedLater[line - first]);
        open = m_lines[line].openAfter(open);
    }
}

void SyntaxHighlighter::colorLine(QTextBlock block, Spans openBefore, Spans closedLater)
{
    // All that the colours depend on besides the line's text.
    const int circumstances = openBefore | closedLater << 8 | DynamicColor::darkAppearance << 16 | m_isEnabled << 17;
    if (block.userState() == circumstances)
        return;
    block.setUserState(circumstances);

    QList<QTextLayout::FormatRange> formats;
    if (m_isEnabled)
        formats = formatsOf(syntaxRoles(block.text(), m_language, openBefore, closedLater));
    if (formats == block.layout()->formats())
        return;
    block.layout()->setFormats(formats);
    m_view->document()->markContentsDirty(block.position(), block.length());
}
