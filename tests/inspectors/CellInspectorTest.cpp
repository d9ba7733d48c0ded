/*
 * Opens the cell inspector over a bare window and examines the popover that comes up: its size,
 * summary, coloured text and buttons. The tests build a query result, hand one of its cells to the
 * inspector, and then find the popover through QApplication, since the inspector returns only
 * whether it took the cell. Long values reach the text view after the popover has opened, so those
 * tests wait for the text before they look at it. The popover size is kept in the application
 * settings, which outlive a single popover.
 */
#include "inspectors/CellInspector.h"

#include "inspectors/json/JSONInspectorBody.h"
#include "platform/Settings.h"
#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "ui/look/DesignTokens.h"

#include <QApplication>
#include <QClipboard>
#include <QPlainTextEdit>
#include <QScreen>
#include <QScrollBar>
#include <QSizeGrip>
#include <QTextBlock>

using namespace DesignTokens;
using testing::Contains;

namespace {

class Inspecting : public testing::Test {
protected:
    Inspecting() { showAndActivate(&window, 700, 560); }

    bool inspect(const QueryResult &result, CellLocation cell = {})
    {
        // The rectangle lies within the 700 by 560 window. Its width of 100 also matters to the
        // test about cut text, whose long sentence must not fit.
        return inspector.inspect(result, cell, &window, { 300, 10, 100, 24 });
    }
    bool inspectJSON(const QString &json)
    {
        return inspect(QueryResult::fromValues({ { "data", "jsonb" } }, { { DatabaseValue::json(json) } }));
    }
    // Null when no popup is open, which is how the tests see that the popover has closed. The two
    // helpers below dereference it and so need an open popover.
    static QWidget *popover() { return QApplication::activePopupWidget(); }
    static QPlainTextEdit *textView() { return popover()->findChild<QPlainTextEdit *>(); }
    static QSize bodySize() { return textView()->parentWidget()->size(); }

    // The word must occur in the text, and its first occurrence counts. The cursor that find()
    // returns stands at the end of the match, so the loop skips the ranges that stop before that
    // point and takes the first one that reaches it.
    static QColor colorOf(const QString &word)
    {
        const QTextCursor found = textView()->document()->find(word);
        for (const auto &range : found.block().layout()->formats()) {
            if (range.start + range.length >= found.positionInBlock())
                return range.format.foreground().color();
        }
        return {};
    }

    QWidget window;
    CellInspector inspector { JSONInspectorSurface::sqlTab };
};

}

TEST_F(Inspecting, ShowsJSONInColorsAndCopiesItAsStored)
{
    // The text has 87 characters but 88 bytes, because ë takes two in UTF-8. The summary thus
    // counts the bytes of the stored text and the lines of the indented one. The $oid object stays
    // plain JSON for a jsonb column, which makes 11 lines.
    const QString json = R"({"_id":{"$oid":"507f1f77bcf86cd799439011"},"name":"Zoë","visits":42,"tags":[true,null]})";
    ASSERT_TRUE(inspectJSON(json));
    EXPECT_EQ(bodySize(), QSize(480, 360));
    EXPECT_THAT(visibleTexts(popover()), Contains("88 bytes · 11 lines"));
    savePictures(&window, "json-inspector");
    EXPECT_EQ(colorOf("name"), Color::purple);
    EXPECT_EQ(colorOf("Zoë"), Color::success);
    EXPECT_EQ(colorOf("42"), Color::info);
    EXPECT_EQ(colorOf("null"), Color::warning);

    clickButton(popover(), "Copy");
    EXPECT_EQ(QApplication::clipboard()->text(), json);
    clickButton(popover(), "Close");
    EXPECT_FALSE(popover());

    inspectJSON(json);
    QTest::keyClick(textView(), Qt::Key_Escape);
    EXPECT_FALSE(popover());
}

TEST_F(Inspecting, CopiesSelectedTextWithEveryCharacter)
{
    // Qt's plain text conversion replaces no-break spaces with ordinary ones, so a copy that
    // relied on it would change the value.
    inspectJSON("\"1\u00A0000\"");
    textView()->selectAll();
    textView()->copy();
    EXPECT_EQ(QApplication::clipboard()->text(), "\"1\u00A0000\"");
}

TEST_F(Inspecting, OpensAJSONCellOfEachSQLEngine)
{
    for (const DatabaseType type : { DatabaseType::postgresql, DatabaseType::mysql, DatabaseType::sqlite }) {
        SQLTestDatabase database(type, R"(CREATE TABLE t (data json); INSERT INTO t VALUES ('{"a":[]}'))");
        ASSERT_TRUE(inspect(wait(database.engine->execute("SELECT data FROM t")))) << displayName(type);
        EXPECT_EQ(textView()->toPlainText(), "{\n  \"a\": []\n}");
        // The next round looks up the active popup again, so this one has to go first.
        popover()->close();
    }
}

TEST_F(Inspecting, LeavesOtherCellsToTheGrid)
{
    // Beside the broken JSON and the empty value, the locations lie one step past the end or at a
    // negative index. These must be refused, not read.
    const auto result = QueryResult::fromValues({ { "note", "text" } }, { { DatabaseValue::text("{no") }, { {} } });
    for (const CellLocation cell : { CellLocation { 0, 0 }, { 1, 0 }, { 2, 0 }, { 0, 1 }, { -1, 0 }, { 0, -1 } })
        EXPECT_FALSE(inspect(result, cell));
    EXPECT_FALSE(popover());
}

TEST_F(Inspecting, ShowsATextThatTheGridCutsUnlessItHasAnEditor)
{
    // One text has a line break, the other is too long for the cell. The final true in the second
    // call stands for a cell with an editor, which the inspector then leaves alone.
    for (const QString &text : { QString("two\nlines"), QString("a long sentence that ends out of sight") }) {
        const auto result = QueryResult::fromValues({ { "note", "text" } }, { { DatabaseValue::text(text) } });
        ASSERT_TRUE(inspect(result));
        EXPECT_EQ(textView()->toPlainText(), text);
        popover()->close();
        EXPECT_FALSE(inspector.inspect(result, {}, &window, { 300, 10, 100, 24 }, true));
    }
}

TEST_F(Inspecting, RemembersTheDraggedSizeWithinBounds)
{
    inspectJSON("[1]");
    // The grip moves by 40 and 30, so the body grows from 480 by 360 to 520 by 390.
    dragMouse(popover()->findChild<QSizeGrip *>(), { 2, 2 }, { 42, 32 });
    ASSERT_TRUE(eventually([] { return bodySize() == QSize(520, 390); }));
    popover()->close();

    settings().reload();
    inspectJSON("[2]");
    EXPECT_EQ(bodySize(), QSize(520, 390));

    const SettingKey<QSize> key { "JSONInspectorSize.sqlTab" };
    // A stored size that is too small in one direction is dropped as a whole: the height of 900 is
    // not kept either, and the default size returns.
    settings().setValue(key, { 359, 900 });
    inspectJSON("[3]");
    EXPECT_EQ(bodySize(), QSize(480, 360));

    settings().setValue(key, { 9000, 9000 });
    inspectJSON("[4]");
    // The stored 9000 by 9000 must shrink until the body lies fully on the screen, wherever the
    // popover was placed.
    const QRect body(textView()->mapToGlobal(QPoint()), bodySize());
    EXPECT_TRUE(window.screen()->availableGeometry().contains(body));
}

TEST_F(Inspecting, DoesNotWrapAnEmbeddedPicture)
{
    inspectJSON("[\"" + QString(20'000, 'A') + "\"]");
    EXPECT_EQ(textView()->lineWrapMode(), QPlainTextEdit::NoWrap);
}

TEST_F(Inspecting, CutsALineThatWouldTakeSecondsToLayOut)
{
    // With two spaces of indentation and two quotes the line has 600,004 characters. The first
    // 500,000 stay and the note counts the other 100,004, among them the closing quote.
    inspectJSON("[\"" + QString(600'000, 'A') + "\"]");
    EXPECT_TRUE(eventually([] { return textView()->toPlainText().endsWith("AAA… (100,004 more characters)\n]"); }));
}

TEST_F(Inspecting, ALongValueArrivesWholeAndColoredWhileTheViewStaysAtTheTop)
{
    // That is 1 + 9999 × 7 + 5 = 69,999 bytes, and 10,000 elements plus two brackets make 10,002
    // lines. The summary is expected at once, the full text only later.
    inspectJSON('[' + QString("123456,").repeated(9999) + "true]");
    EXPECT_THAT(visibleTexts(popover()), Contains("69,999 bytes · 10,002 lines"));
    const QString shown = "[\n" + QString("  123456,\n").repeated(9999) + "  true\n]";
    ASSERT_TRUE(eventually([&] { return textView()->toPlainText() == shown; }));
    EXPECT_EQ(colorOf("true"), Color::warning);
    EXPECT_EQ(textView()->verticalScrollBar()->value(), 0);
}

TEST_F(Inspecting, ALargeValueArrivesFromAWorkerAndMayBeClosedMeanwhile)
{
    const QString json = '[' + QString("123456,").repeated(29'999) + "true]";
    {
        // Destroyed at the end of this block, possibly while its text is still being prepared. The
        // work must not touch the body after that.
        const JSONInspectorBody closedAtOnce(json, false, {});
    }

    inspectJSON(json);
    // Unlike in the test before, even the summary has to be waited for with a value of this size.
    EXPECT_TRUE(eventually([] { return visibleTexts(popover()).contains("209,999 bytes · 30,002 lines"); }));
    EXPECT_TRUE(textView()->toPlainText().startsWith("[\n  123456,\n"));
}
