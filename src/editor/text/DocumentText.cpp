#include "editor/text/DocumentText.h"

#include <QPlainTextEdit>

static QString withLineFeeds(QString raw) { return std::move(raw.replace(QChar::ParagraphSeparator, '\n')); }

static QTextCursor cursorOver(QTextDocument &document, qsizetype anchor, qsizetype caret)
{
    const qsizetype length = document.characterCount() - 1;
    QTextCursor cursor(&document);
    cursor.setPosition(int(std::clamp<qsizetype>(anchor, 0, length)));
    cursor.setPosition(int(std::clamp<qsizetype>(caret, 0, length)), QTextCursor::KeepAnchor);
    return cursor;
}

QString wholeText(const QTextDocument &document) { return withLineFeeds(document.toRawText()); }

QString selectedText(const QTextCursor &cursor) { return withLineFeeds(cursor.selectedText()); }

QString textBetween(QTextDocument &document, int start, int end)
{
    return selectedText(cursorOver(document, start, end));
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
    cursor.beginEditBlock();
    cursor.insertText(text);
    view.setTextCursor(cursor); // inside the block, so that those who hear of the change find the caret in place
    cursor.endEditBlock();
    document.setModified(false);
    view.ensureCursorVisible();
}

QString oneLinePreview(const QString &text, int limit)
{
    const QStringView trimmed = QStringView(text).trimmed();
    if (trimmed.size() > limit && trimmed[limit].isLowSurrogate())
        --limit;
    const QString line = trimmed.left(limit).toString().replace('\n', ' ');
    return trimmed.size() > limit ? line + "..." : line;
}
