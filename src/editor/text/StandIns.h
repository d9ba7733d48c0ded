#pragma once

#include <QString>

class QTextBlock;
class QTextCursor;
class QTextDocument;

// A text document cannot hold every text: it turns each carriage return into a line break, and at each key it lays out
// the whole line anew, for seconds when that is a dump. So it holds stand-ins, whose format tells what they stand for:
// a line break for CR LF, a visible sign for a lone CR or U+2029, and a line break for nothing in a very long line.

/// In place of the selection. All line breaks must come in this way, or they may inherit the format of a stand-in.
void insertWithStandIns(QTextCursor &cursor, const QString &text);

/// How many positions of a document the text takes.
qsizetype lengthWithStandIns(QStringView text);

/// What was inserted, for the raw text that begins at the document's position `start`.
QString withoutStandIns(QString raw, const QTextDocument &document, int start);

/// The block's text with its lone carriage returns, which end a comment for some servers.
QString blockText(const QTextBlock &block);

/// Whether the block is a further piece of a very long line.
bool continuesLine(const QTextBlock &block);
/// Of the line that the block belongs to, from 1.
int lineNumberOf(const QTextBlock &block);
