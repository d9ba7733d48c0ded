#pragma once

#include <QClipboard>

class QLineEdit;

// A spreadsheet ends each copied cell with a line break. A field of one line would take it in unseen, and what was
// stored or looked for with it is never found. So one break at the end is dropped; those within a text stay.

/// False when there is nothing to drop, and the field can paste as it always does.
bool pasteWithoutBreak(QLineEdit *field, QClipboard::Mode mode = QClipboard::Clipboard);

/// For keys, mouse and context menu.
void dropBreaksOnPaste(QLineEdit *field);
