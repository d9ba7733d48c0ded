#include "editor/text/DocumentText.h"
#include "editor/text/QueryTextView.h"
#include "editor/text/StandIns.h"
#include "support/Testing.h"

#include <QApplication>
#include <QClipboard>
#include <QRandomGenerator>
#include <QTest>
#include <QTextBlock>

TEST(StandIns, EditingAndUndoingKeepEveryCharacter)
{
    // Each takes one position in the document.
    const QStringList pieces { "\r\n", "\r", "\n", "a", "␍", QChar(0x2029), QChar(0xFDD0) };
    QRandomGenerator random(3);
    QueryTextView view(EditorLanguage::sql);
    QStringList expected;
    for (int step = 0; step < 400; ++step) {
        const int start = random.bounded(int(expected.size()) + 1);
        const int removed = std::min(random.bounded(5) / 3 * 2, int(expected.size()) - start);
        selectRange(view, start, start + removed);
        ASSERT_EQ(selectedText(view.textCursor()), expected.mid(start, removed).join("")) << step;

        const QString piece = pieces[random.bounded(pieces.size())];
        QApplication::clipboard()->setText(piece);
        if (piece == "a")
            QTest::keyClick(&view, 'a');
        else if (piece == "\n")
            QTest::keyClick(&view, step % 2 ? Qt::Key_Return : Qt::Key_Enter,
                            step % 3 ? Qt::NoModifier : Qt::ShiftModifier);
        else
            view.paste();
        expected.remove(start, removed);
        expected.insert(start, piece);
        ASSERT_EQ(wholeText(*view.document()), expected.join("")) << step;
    }
    while (view.document()->isUndoAvailable())
        view.undo();
    EXPECT_EQ(wholeText(*view.document()), "");
    while (view.document()->isRedoAvailable())
        view.redo();
    EXPECT_EQ(wholeText(*view.document()), expected.join(""));
}

TEST(StandIns, AVeryLongLineIsShownInPiecesAndStaysOneLine)
{
    for (const QString &line : { QString("(1,'a b'),").repeated(2000), "x" + QString("😀").repeated(10'000) }) {
        QueryTextView view(EditorLanguage::sql);
        loadText(view, line + "\nend");
        const QTextDocument &document = *view.document();
        for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
            EXPECT_TRUE(block.length() < 5000 && block.text().isValidUtf16());
        EXPECT_TRUE(wholeText(document) == line + "\nend");
        EXPECT_EQ(lineNumberOf(document.lastBlock()), 2);

        const int firstPiece = document.begin().length() - 1;
        selectRange(view, firstPiece + 1, firstPiece + 1);
        QTest::keyClick(&view, Qt::Key_Return);
        EXPECT_TRUE(wholeText(document) == line.first(firstPiece) + '\n' + line.sliced(firstPiece) + "\nend");
    }
}
