#include "ai/chat/answer/ChatText.h"

#include <QAbstractTextDocumentLayout>
#include <QDesktopServices>
#include <QMouseEvent>
#include <QtMath>

using namespace DesignTokens;

ChatText::ChatText(const QFont &font, DynamicColor color) : m_color(color)
{
    setFont(font);
    setReadOnly(true);
    setUndoRedoEnabled(false);
    setTextInteractionFlags(Qt::TextSelectableByMouse);
    setFocusPolicy(Qt::ClickFocus);
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    setFixedHeight(fontMetrics().height());
    viewport()->setAutoFillBackground(false);
    viewport()->setMouseTracking(true);
    document()->setDocumentMargin(0);
    connect(document()->documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            [this](const QSizeF &size) { setFixedHeight(qCeil(size.height())); });
}

void ChatText::setRuns(const StyledText &runs)
{
    const auto [firstChanged, firstNew] = std::ranges::mismatch(std::as_const(m_runs), runs);
    if (firstChanged == m_runs.cend() && firstNew == runs.end())
        return;
    int kept = 0;
    for (const StyledRun &run : std::span(runs.begin(), firstNew))
        kept += int(run.text.size());
    StyledText added(firstNew, runs.end());
    if (firstChanged != m_runs.cend() && !added.isEmpty()) {
        StyledRun beginning = added.first();
        beginning.text.truncate(firstChanged->text.size());
        if (beginning == *firstChanged) {
            kept += int(beginning.text.size());
            added.first().text.remove(0, beginning.text.size());
        }
    }
    m_runs = runs;

    QTextCursor cursor(document());
    cursor.beginEditBlock();
    cursor.setPosition(std::min(kept, document()->characterCount() - 1));
    cursor.movePosition(QTextCursor::End, QTextCursor::KeepAnchor);
    cursor.removeSelectedText();
    for (const StyledRun &run : added)
        cursor.insertText(run.text, formatOf(run));
    cursor.endEditBlock();
}

void ChatText::fitWidth(int widest)
{
    document()->setTextWidth(widest);
    const int needed = std::min(widest, qCeil(document()->idealWidth()) + 1);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setFixedWidth(needed);
    document()->setTextWidth(needed);
}

QTextCharFormat ChatText::formatOf(const StyledRun &run) const
{
    QTextCharFormat format;
    format.setForeground(QColor(run.link.isEmpty() ? m_color : Color::accent));
    if (run.face == StyledRun::Face::code) {
        format.setFont(Font::monospaced(font().pixelSize() - 1));
        format.setBackground(QColor(Color::hover));
    } else if (run.face == StyledRun::Face::strong) {
        format.setFontWeight(QFont::DemiBold);
    }
    format.setFontItalic(run.face == StyledRun::Face::emphasis);
    format.setFontStrikeOut(run.isStruck);
    if (!run.link.isEmpty()) {
        format.setAnchor(true);
        format.setAnchorHref(run.link.toString(QUrl::FullyEncoded));
        // The words of a link need not say where it leads.
        format.setToolTip(format.anchorHref());
    }
    return format;
}

bool ChatText::viewportEvent(QEvent *event)
{
    if (event->type() == QEvent::MouseMove) {
        const bool isOverLink = !anchorAt(static_cast<QMouseEvent *>(event)->pos()).isEmpty();
        viewport()->setCursor(isOverLink ? Qt::PointingHandCursor : Qt::IBeamCursor);
    }
    return QTextEdit::viewportEvent(event);
}

void ChatText::changeEvent(QEvent *event)
{
    QTextEdit::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        setRuns(std::exchange(m_runs, {}));
}

void ChatText::mouseReleaseEvent(QMouseEvent *event)
{
    QTextEdit::mouseReleaseEvent(event);
    const QString link = anchorAt(event->pos());
    if (event->button() == Qt::LeftButton && !link.isEmpty() && !textCursor().hasSelection())
        QDesktopServices::openUrl(link);
}
