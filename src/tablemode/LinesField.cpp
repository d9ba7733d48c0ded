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
