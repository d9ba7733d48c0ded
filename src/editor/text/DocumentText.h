#pragma once

#include <QString>

class QPlainTextEdit;
class QTextCursor;
class QTextDocument;

// Qt's own ways to and from plain text change no-break spaces and carriage returns, and with them what a statement
// means. These do not.

QString wholeText(const QTextDocument &document);
QString selectedText(const QTextCursor &cursor);
/// One character for each position of the document, so with its stand-ins.
QString shownTextBetween(QTextDocument &document, int start, int end);

/// Places outside the text count as its ends.
void selectRange(QPlainTextEdit &view, qsizetype anchor, qsizetype caret);

/// One step to undo, apart from what is typed before and after it. The caret ends behind the new text.
void replaceAsOneStep(QPlainTextEdit &view, int start, int end, const QString &text);

/// In place of all text, with nothing left to undo. The caret stands at the start.
void loadText(QPlainTextEdit &view, const QString &text);

/// A blank where a line wraps reaches beyond the edge, and would let the caret push all text sideways.
void keepWrappedLinesInPlace(QPlainTextEdit &view);

/// For a row of a list: the text on one line, cut to `limit` characters and then followed by "...".
QString oneLinePreview(const QString &text, int limit);
