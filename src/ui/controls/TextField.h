#pragma once

#include "ui/overlays/LongPaste.h"

#include <QKeyEvent>
#include <QMimeData>
#include <QTextDocument>

/// A field for several lines, on QTextEdit or QPlainTextEdit. In Qt 6.4 these end the program when what is pasted has
/// no format at all, as with an empty clipboard on X11.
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
