#include "tablemode/LinesField.h"

#include "editor/text/DocumentText.h"
#include "ui/look/DesignTokens.h"

LinesField::LinesField(QWidget *parent) : TextField(parent)
{
    constexpr int shownLines = 6;
    setTabChangesFocus(true);
    setFont(DesignTokens::Font::monoSmall());
    setFixedHeight(shownLines * fontMetrics().lineSpacing() + 2 * int(document()->documentMargin()) + 2 * frameWidth());
    connect(this, &QPlainTextEdit::textChanged, this, [this] { emit edited(text()); });
}

void LinesField::setText(const QString &text)
{
    const QSignalBlocker isNoEdit(this);
    loadText(*this, text);
}

QString LinesField::text() const { return wholeText(*document()); }

/// As a field for one line does: people type over a value without looking.
void LinesField::focusInEvent(QFocusEvent *event)
{
    TextField::focusInEvent(event);
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        selectAll();
}

void LinesField::keyPressEvent(QKeyEvent *event)
{
    const QTextCursor cursor = textCursor();
    const bool isWholeSelected = cursor.selectionEnd() - cursor.selectionStart() == document()->characterCount() - 1;
    if (event->matches(QKeySequence::InsertLineSeparator)) {
        insertPlainText("\n"); // Qt would type U+2028
    } else if (event->matches(QKeySequence::InsertParagraphSeparator) && (isWholeSelected || !isFor(text()))) {
        event->ignore();
        emit returnPressed();
    } else {
        TextField::keyPressEvent(event);
    }
}
