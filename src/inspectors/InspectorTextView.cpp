#include "inspectors/InspectorTextView.h"

#include "platform/text/CountText.h"
#include "ui/look/DesignTokens.h"

#include <QStringTokenizer>
#include <QSyntaxHighlighter>

using namespace DesignTokens;

namespace {

// Wrapping a line without blanks takes quadratic time: 11 s for an embedded picture of 300 kB.
constexpr qsizetype longestWrappedLine = 10'000;
// A line is laid out in one piece: 6 s for one of 10 MB.
constexpr qsizetype longestShownLine = 500'000;
constexpr qsizetype portionSize = 16'000;

DynamicColor colorOf(JSONToken::Kind kind)
{
    switch (kind) {
    case JSONToken::Kind::key: return Color::purple;
    case JSONToken::Kind::string: return Color::success;
    case JSONToken::Kind::number: return Color::info;
    case JSONToken::Kind::keyword: return Color::warning;
    case JSONToken::Kind::shellLiteral: return Color::systemTeal;
    case JSONToken::Kind::punctuation: return Color::tertiaryLabel;
    }
    Q_UNREACHABLE();
}

qsizetype longestLineOf(const QString &text)
{
    qsizetype longest = 0;
    for (const QStringView line : qTokenize(text, u'\n'))
        longest = std::max(longest, line.size());
    return longest;
}

QString withOverlongLinesCut(const QString &text)
{
    QString result;
    for (const QStringView line : qTokenize(text, u'\n')) {
        result += line.left(longestShownLine);
        if (line.size() > longestShownLine)
            result += "… (" + counted(line.size() - longestShownLine, "more character") + ')';
        result += '\n';
    }
    return result.chopped(1);
}

}

class InspectorTextView::Highlighter final : public QSyntaxHighlighter {
public:
    using QSyntaxHighlighter::QSyntaxHighlighter;

    std::vector<JSONToken> tokens;

protected:
    void highlightBlock(const QString &line) override
    {
        const qsizetype start = currentBlock().position();
        for (auto token = std::ranges::lower_bound(tokens, start, {}, &JSONToken::start);
             token != tokens.end() && token->start < start + line.size(); ++token)
            setFormat(int(token->start - start), int(token->length), QColor(colorOf(token->kind)));
    }
};

InspectorTextView::InspectorTextView(QWidget *parent) : TextField(parent), m_highlighter(new Highlighter(this))
{
    setReadOnly(true);
    setUndoRedoEnabled(false);
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    setFrameShape(QFrame::NoFrame);
    setFont(Font::monoSmall());
    viewport()->setAutoFillBackground(false);
    document()->setDocumentMargin(12);
    connect(&m_appendTimer, &QTimer::timeout, this, &InspectorTextView::appendPortion);
}

void InspectorTextView::setContent(JSONRenderedDocument content)
{
    const qsizetype longestLine = longestLineOf(content.text);
    const bool isCut = longestLine > longestShownLine;
    const bool isColored = !isCut && !content.tokens.empty();
    m_text = isCut ? withOverlongLinesCut(content.text) : std::move(content.text);
    m_rest = m_text;

    clear();
    setLineWrapMode(longestLine > longestWrappedLine ? NoWrap : WidgetWidth);
    m_highlighter->setDocument(nullptr);
    setPlainText(takePortion());
    if (isColored) {
        m_highlighter->tokens = std::move(content.tokens);
        m_highlighter->setDocument(document());
        m_highlighter->rehighlight();
    }
    m_appendTimer.start();
}

QString InspectorTextView::takePortion()
{
    const qsizetype lineEnd = m_rest.indexOf('\n', portionSize);
    const QStringView portion = lineEnd < 0 ? m_rest : m_rest.first(lineEnd);
    m_rest = m_rest.sliced(portion.size());
    return portion.toString();
}

void InspectorTextView::appendPortion()
{
    if (m_rest.isEmpty()) {
        m_appendTimer.stop();
        return;
    }
    QTextCursor end(document());
    end.movePosition(QTextCursor::End);
    end.insertText(takePortion());
}

void InspectorTextView::changeEvent(QEvent *event)
{
    TextField::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        m_highlighter->rehighlight();
}
