#pragma once

#include <QString>

class QPlainTextEdit;
class QTextCursor;
class QTextDocument;

// Qt's own ways to plain text turn no-break spaces into blanks, which changes what a statement means. These do not.

QString wholeText(const QTextDocument &document);
QString selectedText(const QTextCursor &cursor);
QString textBetween(QTextDocument &document, int start, int end);

/// Places outside the text count as its ends.
void selectRange(QPlainTextEdit &view, qsizetype anchor, qsizetype caret);

/// One step to undo, apart from what is typed before and after it. The caret ends behind the new text.
void replaceAsOneStep(QPlainTextEdit &view, int start, int end, const QString &text);

/// For a row of a list: the text on one line, cut to `limit` characters and then followed by "...".
QString oneLinePreview(const QString &text, int limit);
