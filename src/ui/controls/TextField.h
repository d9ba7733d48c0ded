#pragma once

#include "ui/overlays/LongPaste.h"

#include <QKeyEvent>
#include <QMimeData>
#include <QTextDocument>

/// A field for several lines, or a text to read, on QTextEdit or QPlainTextEdit. These copy a no-break space as a blank,
/// and in Qt 6.4 they end the program when what is pasted has no format at all, as with an empty clipboard on X11.
template <typename TextEdit> class TextField : public TextEdit {
public:
    using TextEdit::TextEdit;

protected:
    void keyPressEvent(QKeyEvent *event) override
    {
        // Tab itself may belong to the text.
        if (event->key() == Qt::Key_Tab && event->modifiers() & Qt::ControlModifier)
            QAbstractScrollArea::focusNextPrevChild(true); // that of a text view refuses
        else
            TextEdit::keyPressEvent(event);
    }

    QMimeData *createMimeDataFromSelection() const override
    {
        QString text = this->textCursor().selectedText();
        text.replace(QChar::ParagraphSeparator, '\n').replace(QChar::LineSeparator, '\n');
        auto *data = new QMimeData;
        data->setText(text);
        return data;
    }

    void insertFromMimeData(const QMimeData *source) override
    {
        if (!source || source->formats().isEmpty())
            return;
        const QString text = source->text();
        if (!askBeforeLongPaste(this, text, [this, text] { this->insertPlainText(text); }))
            TextEdit::insertFromMimeData(source);
    }
};

/// Before the first text. Qt counts the margin as an edit, and undoing it would take a text away that was put there next.
inline void setTextMargin(QTextDocument &document, qreal margin)
{
    document.setDocumentMargin(margin);
    document.clearUndoRedoStacks();
}
