#include "../TerminalText.h"
#include "support/Testing.h"
#include "model/UserSettings.h"
#include "support/Widgets.h"
#include "terminal/view/RestartableTerminalView.h"
#include "terminal/emulator/TerminalColors.h"
#include "ui/Commands.h"
#include "ui/look/DesignTokens.h"

namespace {

constexpr auto control = Qt::ControlModifier;
constexpr auto shift = Qt::ShiftModifier;

class TerminalViewTest : public testing::Test {
protected:
    TerminalViewTest()
    {
        QObject::connect(&emulator, &TerminalEmulator::typed, [this](const QByteArray &bytes) { typed += bytes; });
        showAndActivate(&view, 660, 420);
        view.setFocus();
        QApplication::clipboard()->clear();
    }

    QByteArray takeTyped() { return std::exchange(typed, {}); }

    /// A little inside the cell's top left corner.
    QPoint pointOf(int column, int row) const { return { 10 + column * cell.width(), 6 + row * cell.height() }; }

    QString copied()
    {
        QApplication::clipboard()->clear();
        QTest::keyClick(&view, Qt::Key_C, control | shift);
        return QApplication::clipboard()->text();
    }

    void doubleClick(int column, int row)
    {
        QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, pointOf(column, row));
    }

    QString topRow()
    {
        dragMouse(view.viewport(), pointOf(0, 0), pointOf(20, 0));
        return copied();
    }

    TerminalEmulator emulator;
    RestartableTerminalView view { emulator };
    const QSize cell = TerminalFont().cellSize();
    QByteArray typed;
};

TEST_F(TerminalViewTest, KeysReachTheProgramAsInXtermAndTheWindowKeepsItsOwn)
{
    QList<Command> triggered;
    for (const Command command : allCommands()) {
        view.addAction(commandAction(command));
        QObject::connect(commandAction(command), &QAction::triggered, &view,
                         [&triggered, command] { triggered << command; });
    }
    const std::pair<const char *, QByteArray> cases[] {
        { "Ctrl+C", "\x03" },
        { "Ctrl+W", "\x17" },
        { "Ctrl+Q", "\x11" },
        { "Ctrl+I", "\t" },
        { "Ctrl+J", "\n" },
        { "Ctrl+M", "\r" },
        { "Ctrl+[", "\x1b" },
        { "Ctrl+Space", { 1, '\0' } },
        { "Shift+Space", " " },
        { "Alt+B",
          "\x1b"
          "b" },
        { "Alt+Backspace", "\x1b\x7f" },
        { "Tab", "\t" },
        { "Shift+Tab", "\x1b[Z" },
        { "Shift+Return", "\r" },
        { "Esc", "\x1b" },
        { "Up", "\x1b[A" },
        { "Ctrl+Left", "\x1b[1;5D" },
        { "Del", "\x1b[3~" },
        { "F1", "\x1bOP" },
        { "F10", "\x1b[21~" },
        { "Ctrl+Shift+C", "" },
        { "Ctrl+Shift+D", "" },
        { "Ctrl+Shift+P", "" },
        { "Ctrl+2", "" },
        { "Ctrl+PgDown", "" },
    };
    for (const auto &[keys, bytes] : cases) {
        QTest::keySequence(&view, QKeySequence(keys));
        EXPECT_EQ(takeTyped(), bytes) << keys;
    }
    EXPECT_EQ(triggered,
              QList({ Command::toggleTerminalDrawer, Command::commandPalette, Command::tab2, Command::nextTab }));

    emulator.feed("\x1b[?1h");
    QTest::keyClick(&view, Qt::Key_Up);
    EXPECT_EQ(takeTyped(), "\x1bOA");
}

TEST_F(TerminalViewTest, PastesWithoutControlCharactersAndInBracketsWhenAsked)
{
    QApplication::clipboard()->setText("a\r\nb\n\tc\x1b[201~\u009b201~\x03é");
    dispatchCommand(Command::paste);
    EXPECT_EQ(takeTyped(), "a\rb\r\tc[201~201~é");
    emulator.feed("\x1b[?2004h");
    chooseMenuItem(openContextMenu(view.viewport()), "Paste");
    EXPECT_EQ(takeTyped(), "\x1b[200~a\rb\r\tc[201~201~é\x1b[201~");
}

TEST_F(TerminalViewTest, SelectsCharactersWordsAndLinesAndJoinsWhatWrapped)
{
    const QString path = "/var/" + QString(90, 'x') + "/dump.sql";
    emulator.feed(("one 日本語 (public.users)   \r\nsee " + path + " now\r\nlast").toUtf8());

    dragMouse(view.viewport(), pointOf(3, 1), pointOf(7, 0));
    EXPECT_EQ(copied(), "本語 (public.users)\nsee");
    QTest::mouseClick(view.viewport(), Qt::LeftButton, shift, pointOf(2, 3));
    EXPECT_EQ(copied(), "本語 (public.users)\nsee " + path + " now\nla");
    doubleClick(15, 0);
    EXPECT_EQ(copied(), "public.users");
    doubleClick(3, 2);
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, pointOf(3, 2));
    EXPECT_EQ(copied(), "see " + path + " now");

    doubleClick(3, 2);
    emulator.feed(QByteArray("\r\nmore").repeated(100));
    ASSERT_TRUE(eventually([this] { return view.verticalScrollBar()->value() > 0; }));
    EXPECT_EQ(copied(), path) << "it scrolls with its text";
    doubleClick(1, 0);
    emulator.feed("\x1b[Hother");
    EXPECT_TRUE(eventually([this] { return copied().isEmpty(); })) << "and goes with it";
}

TEST_F(TerminalViewTest, StaysWhereItWasScrolledToUntilAKeyIsTyped)
{
    int lastNumber = 0;
    const auto print = [&](int count) {
        for (; count > 0; --count)
            emulator.feed(QByteArray::number(++lastNumber) + "\r\n");
        return eventually([this] { return view.verticalScrollBar()->maximum() == 10'000; });
    };
    const int rows = emulator.screen().rows();
    ASSERT_TRUE(print(10'100));
    QTest::keyClick(&view, Qt::Key_PageUp, shift);
    const QString held = QString::number(lastNumber - 2 * rows + 3);
    EXPECT_EQ(topRow(), held);
    ASSERT_TRUE(print(500));
    EXPECT_EQ(topRow(), held);
    QTest::keyClick(&view, Qt::Key_X);
    EXPECT_EQ(topRow(), QString::number(lastNumber - rows + 2));
}

TEST_F(TerminalViewTest, ReportsTheMouseToAProgramThatAsksUnlessShiftIsHeld)
{
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, pointOf(4, 2));
    EXPECT_EQ(takeTyped(), "");
    emulator.feed("word\x1b[?1002h\x1b[?1006h");
    dragMouse(view.viewport(), pointOf(4, 2), pointOf(5, 2));
    turnWheel(view.viewport(), pointOf(0, 0), 1);
    EXPECT_EQ(takeTyped(), "\x1b[<0;5;3M\x1b[<32;6;3M\x1b[<0;6;3m\x1b[<64;1;1M");
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, shift, pointOf(1, 0));
    EXPECT_EQ(takeTyped(), "");
    EXPECT_EQ(copied(), "word");
}

TEST_F(TerminalViewTest, ShowsWhatAnInputMethodComposesAndTypesOnlyWhatItCommits)
{
    const QImage before = view.grab().toImage();
    QInputMethodEvent composing("nihon", {});
    QApplication::sendEvent(&view, &composing);
    EXPECT_NE(view.grab().toImage(), before);
    EXPECT_EQ(takeTyped(), "");

    QInputMethodEvent committed;
    committed.setCommitString("日本");
    QApplication::sendEvent(&view, &committed);
    EXPECT_EQ(view.grab().toImage(), before);
    EXPECT_EQ(takeTyped(), "日本");
}

TEST_F(TerminalViewTest, DrawsFramesWithoutGaps)
{
    QByteArray bytes = "┌──────┬──────┐ ╔═══╦═══╗ ┏━━┳━━┓ ╭──╮ ▁▂▃▄▅▆▇█▉▊▋▌▍▎▏ ░▒▓ ▖▗▘▙▚▛▜▝▞▟\r\n"
                       "│ id   │ name │ ║ a ║ b ║ ┃  ┃  ┃ │  │\r\n"
                       "├──────┼──────┤ ╠═══╬═══╣ ┣━━╋━━┫ ╰──╯ \x1b(0lqwqk\x1b(B\r\n"
                       "└──────┴──────┘ ╚═══╩═══╝ ┗━━┻━━┛      \x1b(0mqvqj\x1b(B\r\n"
                       "plain \x1b[1mbold\x1b[0;2m faint\x1b[0;3m italic \x1b[0;4munder\x1b[m \x1b[9mstruck\x1b[m "
                       "\x1b[7mreversed\x1b[m != -> ⏎\r\n"
                       "größe e\u0301 q\u0323\u0307 Ελλάδα Россия 日本語 🙂|\r\n";
    for (const int base : { 30, 90, 40, 100 }) {
        for (int color = base; color < base + 8; ++color)
            bytes += QString("\x1b[%1m color %1\x1b[m").arg(color).toLatin1();
        bytes += "\r\n";
    }
    for (int color = 16; color < 256; ++color)
        bytes += "\x1b[48;5;" + QByteArray::number(color) + "m \x1b[m";
    emulator.feed(bytes + "\r\n$ ");
    dragMouse(view.viewport(), pointOf(6, 4), pointOf(16, 4));
    savePictures(&view, "terminal");

    const QImage picture = view.viewport()->grab().toImage();
    const QPoint corner = pointOf(0, 0) - QPoint(2, 2) + QPoint((cell.width() - 1) / 2, (cell.height() - 1) / 2);
    for (int x = 0; x <= 14 * cell.width(); ++x)
        ASSERT_EQ(picture.pixel(corner + QPoint(x, 0)), TerminalColors().foreground) << x;
    for (int y = 0; y <= 3 * cell.height(); ++y)
        ASSERT_EQ(picture.pixel(corner + QPoint(0, y)), TerminalColors().foreground) << y;
}

TEST_F(TerminalViewTest, LettersKeepTheirColourOnColouredGrounds)
{
    const auto numbered = [](int number) { return TerminalColor::numbered | number; };
    const QScopedValueRollback appearance(DesignTokens::DynamicColor::darkAppearance, false);
    for (const bool isDark : { false, true }) {
        DesignTokens::DynamicColor::darkAppearance = isDark;
        for (int ground = 1; ground <= 6; ++ground) {
            const TerminalColors light({ .foreground = numbered(7), .background = numbered(ground) });
            const TerminalColors dark({ .foreground = numbered(0), .background = numbered(ground) });
            EXPECT_GT(qGray(light.text()), qGray(light.background)) << ground;
            EXPECT_LT(qGray(dark.text()), qGray(dark.background)) << ground;
        }
    }
}

TEST_F(TerminalViewTest, FollowsTheEditorsFontSize)
{
    const int columns = emulator.screen().columns();
    settings().setValue(UserSettings::editorFontSize, 2 * settings().value(UserSettings::editorFontSize));
    EXPECT_NEAR(emulator.screen().columns(), columns / 2, 4);
}

}
