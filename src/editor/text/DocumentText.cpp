#include "editor/text/DocumentText.h"

#include "editor/text/StandIns.h"

#include <QPlainTextEdit>
#include <QScrollBar>

static QTextCursor cursorOver(QTextDocument &document, qsizetype anchor, qsizetype caret)
{
    // The count includes the paragraph end that closes a document, so an empty one gives 0 here.
    const qsizetype length = document.characterCount() - 1;
    QTextCursor cursor(&document);
    cursor.setPosition(int(std::clamp<qsizetype>(anchor, 0, length)));
    cursor.setPosition(int(std::clamp<qsizetype>(caret, 0, length)), QTextCursor::KeepAnchor);
    return cursor;
}

QString wholeText(const QTextDocument &document) { return withoutStandIns(document.toRawText(), document, 0); }

QString selectedText(const QTextCursor &cursor)
{
    return withoutStandIns(cursor.selectedText(), *cursor.document(), cursor.selectionStart());
}

QString shownTextBetween(QTextDocument &document, int start, int end)
{
    return cursorOver(document, start, end).selectedText().replace(QChar::ParagraphSeparator, '\n');
}

void selectRange(QPlainTextEdit &view, qsizetype anchor, qsizetype caret)
{
    view.setTextCursor(cursorOver(*view.document(), anchor, caret));
}

void replaceAsOneStep(QPlainTextEdit &view, int start, int end, const QString &text)
{
    QTextDocument &document = *view.document();
    QTextCursor cursor = cursorOver(document, start, end);
    // Qt merges adjacent insertions into one step, even across edit blocks, unless the document is unmodified.
    document.setModified(false);
    insertWithStandIns(cursor, text);
    // Once more, so that what is typed next is not merged into this step either.
    document.setModified(false);
    view.setTextCursor(cursor); // not sooner: Qt would look for it in lines that are not laid out yet, and crash
}

void loadText(QPlainTextEdit &view, const QString &text)
{
    // Switching undo off also drops the steps recorded so far.
    view.setUndoRedoEnabled(false);
    QTextCursor cursor = cursorOver(*view.document(), 0, view.document()->characterCount());
    insertWithStandIns(cursor, text);
    view.setUndoRedoEnabled(true);
    selectRange(view, 0, 0);
}

void keepWrappedLinesInPlace(QPlainTextEdit &view)
{
    QScrollBar *bar = view.horizontalScrollBar();
    // setRange emits rangeChanged again, but not once the range is 0 to 0, so this comes to an
    // end.
    QObject::connect(bar, &QScrollBar::rangeChanged, bar, [bar, &view] {
        if (view.lineWrapMode() != QPlainTextEdit::NoWrap)
            bar->setRange(0, 0);
    });
}

QString oneLinePreview(const QString &text, int limit)
{
    QString line;
    for (const QStringView piece : QStringView(text).tokenize(u'\n')) {
        const QStringView words = piece.trimmed();
        if (line.size() > limit)
            break;
        if (!line.isEmpty() && !words.isEmpty())
            line += ' ';
        // One character beyond the limit shows that the text is too long, and the rest of a huge
        // line is not copied. With a limit of 5, "SELECT" stays whole here and is returned as
        // "SELEC...".
        line += words.left(limit + 1);
    }
    if (line.size() <= limit)
        return line;
    // The cut would split a surrogate pair, so it moves before the pair.
    if (line[limit].isLowSurrogate())
        --limit;
    return line.left(limit) + "...";
}
