#include "inspectors/InspectorTextView.h"

#include "ui/DesignTokens.h"

#include <QStringTokenizer>
#include <QSyntaxHighlighter>

using namespace DesignTokens;

namespace {

// Wrapping a line without blanks takes quadratic time: 11 s for an embedded picture of 300 kB.
constexpr qsizetype longestWrappedLine = 10'000;
// Colours cost 0.2 s for each megabyte.
constexpr qsizetype longestColoredText = 2'000'000;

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

bool hasOverlongLine(const QString &text)
{
    for (const QStringView line : qTokenize(text, u'\n')) {
        if (line.size() > longestWrappedLine)
            return true;
    }
    return false;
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

InspectorTextView::InspectorTextView(QWidget *parent) : QPlainTextEdit(parent), m_highlighter(new Highlighter(this))
{
    setReadOnly(true);
    setUndoRedoEnabled(false);
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    setFrameShape(QFrame::NoFrame);
    setFont(Font::monoSmall());
    viewport()->setAutoFillBackground(false);
    document()->setDocumentMargin(12);
}

void InspectorTextView::setContent(JSONRenderedDocument content)
{
    m_highlighter->setDocument(nullptr);
    clear();
    setLineWrapMode(hasOverlongLine(content.text) ? NoWrap : WidgetWidth);
    setPlainText(content.text);
    if (content.tokens.empty() || content.text.size() > longestColoredText)
        return;
    m_highlighter->tokens = std::move(content.tokens);
    m_highlighter->setDocument(document());
    m_highlighter->rehighlight();
}

void InspectorTextView::changeEvent(QEvent *event)
{
    QPlainTextEdit::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        m_highlighter->rehighlight();
}
