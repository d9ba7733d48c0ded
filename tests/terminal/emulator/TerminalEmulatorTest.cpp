#include "../TerminalText.h"
#include "platform/files/Files.h"
#include "platform/process/ChildProcess.h"
#include "support/Testing.h"
#include "ui/look/DesignTokens.h"

#include <random>

namespace {

QStringList rowsOf(const TerminalEmulator &emulator)
{
    const TerminalScreen &screen = emulator.screen();
    QStringList rows;
    for (qint64 line = screen.topLine(); line < screen.endLine(); ++line)
        rows << TerminalSelection { { line, 0 }, { line, screen.columns() } }.text(screen).remove(
            QRegularExpression(" +$"));
    return rows;
}

QString screenAndCursor(const TerminalEmulator &emulator)
{
    return rowsOf(emulator).join('\n')
        + QString("\n%1 %2\n").arg(emulator.cursor().column).arg(emulator.cursor().line - emulator.screen().topLine());
}

QByteArray outputOf(const QString &script, const QTemporaryDir &folder)
{
    ChildProcess shell { .executable = "/bin/sh",
                         .arguments = { "-c", script },
                         .timeout = std::chrono::seconds(120),
                         .workingDirectory = folder.path() };
    shell.environment.insert("LC_ALL", "C.UTF-8");
    shell.environment.insert("TERM", "xterm-256color");
    shell.environment.insert("SHELL", "/bin/sh");
    return wait(shell.run()).standardOutput;
}

/// The title at the end tells that tmux has taken everything in.
QString screenAndCursorInTmux(const QByteArray &bytes)
{
    const QTemporaryDir folder;
    writeFileAtomically(folder.filePath("bytes"), bytes + "\x1b]2;done\a");
    return outputOf(R"sh(t() { tmux -u -f /dev/null -S socket "$@"; }
        t new-session -d -x 80 -y 24 'stty raw -echo; cat bytes; sleep 120'
        until [ "$(t display -p '#{pane_title}')" = done ]; do sleep 0.02; done
        t capture-pane -p; t display -p '#{cursor_x} #{cursor_y}'; t kill-server)sh",
                    folder);
}

/// What a program writes to a terminal of 80 by 24, up to where it leaves the alternate screen.
QByteArray recording(const QString &command)
{
    const QTemporaryDir folder;
    writeFileAtomically(folder.filePath("command"), ("stty rows 24 cols 80; " + command).toUtf8());
    const QByteArray bytes = outputOf("(sleep 0.1) | script -qc 'sh command' /dev/null", folder);
    return bytes.left(bytes.contains("\x1b[?1049l") ? bytes.lastIndexOf("\x1b[?1049l") : bytes.size());
}

TEST(TerminalEmulator, ShowsWhatTmuxShowsHoweverTheBytesAreSplit)
{
    QByteArray lines;
    for (int number = 1; number <= 30; ++number)
        lines += "\r\nline " + QByteArray::number(number);
    const QByteArray full(80, 'x');
    const std::pair<const char *, QByteArray> cases[] {
        { "wrapping", full + "\r\n" + full + "y\r\n\ta\tb\b\bc\x1b[?7l" + full + "z\r\n" },
        { "wide and combined",
          "größe 日本語 e\u0301 か\u3099 🙂|\r\n" + full.left(79) + "日本\r\n" + full
              + "\u0301\r\n日本語\x1b[4Dx\x1b[K" },
        { "erasing", lines + "\x1b[5;3H\x1b[1J\x1b[8;3H\x1b[K\x1b[9;3H\x1b[1K\x1b[10;2H\x1b[3X\x1b[20;4H\x1b[J" },
        { "inserting and deleting",
          lines + "\x1b[3;2H\x1b[2@\x1b[4;2H\x1b[2P\x1b[6H\x1b[2L\x1b[12H\x1b[3M\x1b[15;3H\x1b[4h日x\x1b[4l" },
        { "margins",
          lines + "\x1b[5;10r\x1b[10H\n\nup\x1b[5H\x1bMdown\x1b[2S\x1b[T\x1b[99Bb\x1b[99Aa\x1b[1;20r\x1b[20H\n\nend" },
        { "saved cursor",
          "a\x1b[3;3H\x1b[sb\x1b[9;9Hc\x1b[ud\x1b"
          "7\x1b[Hf\x1b"
          "8g" },
        { "alternate screen",
          lines
              + "\x1b[?1049h\x1b[4;4H\x1b"
                "7gone\x1b[?1049l back" },
        { "older alternate screen", lines + "\x1b[s\x1b[?47h\x1b[H\x1b[2Jgone\x1b[?47l\x1b[u back" },
        { "newer characters", "🥲🪄🫠 a\u1AB0|" },
        { "repeating", "\x1b[5b-\x1b[78b+\r\n=\x1b[79b>" },
        { "strings", "a\x1b]0;title\ab\x1b]8;;http://example.com\x1b\\c\x1bPq#0\x1b\\d\x1b_x\x1b\\e" },
        { "reset",
          lines
              + "\x1b[5;10r\x1b[?6h\x1b"
                "cfresh" },
        { "vim",
          recording("seq -f 'größe 日本 %g' 99 >f; vim -N -u NONE +'set nu ls=2' +vsplit +redraw +'norm 50Gdd' +redraw "
                    "+'norm 9k' +redraw +qa! f") },
        { "less", recording("seq -f '%090g' 99 | less -N +20jkkq") },
        { "top", recording("top -n 2 -d 0.1 </dev/tty") },
    };
    for (const auto &[name, bytes] : cases) {
        ASSERT_GT(bytes.size(), 10) << name;
        const QString expected = screenAndCursorInTmux(bytes);
        TerminalEmulator whole, split;
        whole.feed(bytes);
        for (qsizetype index = 0; index < bytes.size(); index += 2)
            split.feed(bytes.mid(index, 2));
        EXPECT_EQ(screenAndCursor(whole).toStdString(), expected.toStdString()) << name;
        EXPECT_EQ(screenAndCursor(split), screenAndCursor(whole)) << name;
    }
}

TEST(TerminalEmulator, KeepsColoursAndAttributes)
{
    using namespace TerminalColor;
    const std::pair<const char *, TerminalStyle> cases[] {
        { "1;31;104", { .foreground = numbered | 1, .background = numbered | 12, .isBold = true } },
        { "38;5;208;48;2;1;2;3", { .foreground = numbered | 208, .background = direct | 0x010203 } },
        { "38:2:1:2:3;3", { .foreground = direct | 0x010203, .isItalic = true } },
        { "38:2::1:2:3;48:2::4:5:6;58:2::7:8:9;3",
          { .foreground = direct | 0x010203, .background = direct | 0x040506, .isItalic = true } },
        { "58;2;1;7;9;4;58;5;8;31;58", { .foreground = numbered | 1, .isUnderlined = true } },
        { "2;4:3", { .isFaint = true, .isUnderlined = true } },
        { "1;2;7;22;9", { .isStruckOut = true, .isReversed = true } },
        { "1;31;42;0", {} },
    };
    for (const auto &[arguments, style] : cases) {
        TerminalEmulator emulator;
        emulator.feed("\x1b[" + QByteArray(arguments) + "mx\x1b[K");
        EXPECT_EQ(emulator.screen().line(0).cell(0).style, style) << arguments;
        EXPECT_EQ(emulator.screen().line(0).cell(79).style, TerminalStyle { .background = style.background })
            << arguments;
    }
}

TEST(TerminalEmulator, ResizingWrapsScreenAndScrollBackAnewAndLosesNothing)
{
    QStringList lines;
    for (int number = 0; number < 60; ++number)
        lines << QString::number(number) + QString(" wörter 日本語").repeated(number % 11);
    const QString text = lines.join('\n') + "\n$";
    TerminalEmulator emulator;
    emulator.feed((lines.join("\r\n") + "\r\n$").toUtf8());

    QString typed;
    for (const QSize size : { QSize(33, 10), QSize(2, 2), QSize(200, 100), QSize(7, 40), QSize(80, 24) }) {
        for (const bool isBehindAProgram : { false, true }) {
            emulator.feed(isBehindAProgram ? "\x1b[?1049h" : "");
            emulator.resize(size + QSize(isBehindAProgram, isBehindAProgram));
            emulator.feed(isBehindAProgram ? "\x1b[?1049lx" : "x");
            typed += 'x';
            ASSERT_TRUE(terminalText(emulator) == text + typed)
                << size.width() << " " << isBehindAProgram << ": " << terminalText(emulator).right(40);
        }
    }
    EXPECT_EQ(rowsOf(emulator).last(), "$" + typed);

    emulator.feed("\x1b[H\x1b[2Jcleared");
    emulator.resize({ 60, 30 });
    EXPECT_EQ(rowsOf(emulator).first(), "cleared");
    emulator.feed("\x1b[3J");
    EXPECT_EQ(terminalText(emulator), "cleared");

    // How zsh puts its prompt below output that does not end its last line.
    emulator.feed("\x1b[H\x1b[Joutput%" + QByteArray(59, ' ') + "\r \r\x1b[J$");
    emulator.resize({ 90, 30 });
    EXPECT_EQ(terminalText(emulator), "output%\n$");
}

TEST(TerminalEmulator, AnswersTheStandardReportsAndRepeatsNoTextOfTheProgram)
{
    QApplication::clipboard()->setText("secret");
    const std::pair<QByteArray, QByteArray> cases[] {
        { "\x1b[3;5H\x1b[6n", "\x1b[3;5R" },
        { "\x1b[c", "\x1b[?1;2c" },
        { "\x1b]11;?\a", "\x1b]11;rgb:ffff/ffff/ffff\x1b\\" },
        { "\x1b]52;c;?\a\x1b]52;c;ZXZpbA==\a", "" },
        { "\x1b]2;evil\a\x1b[21t\x1b[20t\x05", "" },
        { "\x1bP$qevil\r\x1b\\", "\x1bP0$r\x1b\\" },
        { "\x1bP+q6576696c\x1b\\\x1b]50;?\a\x1b]4;1;?evil\a", "" },
    };
    const QScopedValueRollback light(DesignTokens::DynamicColor::darkAppearance, false);
    for (const auto &[question, answer] : cases) {
        TerminalEmulator emulator;
        QByteArray sent;
        for (const auto signal : { &TerminalEmulator::answered, &TerminalEmulator::typed })
            QObject::connect(&emulator, signal, [&sent](const QByteArray &bytes) { sent += bytes; });
        emulator.feed(question);
        EXPECT_EQ(sent, answer) << question.toPercentEncoding().constData();
    }
    EXPECT_EQ(QApplication::clipboard()->text(), "secret");
}

/// Bytes that are purely random would hardly ever make a sequence, so most of these are put together from parts.
QByteArray randomOutput(std::mt19937 &random)
{
    static const QByteArrayList numbers
        = QByteArray(",0,1,2,3,4,5,6,7,9,20,38,47,48,58,69,80,1000,1047,1048,1049,2004,2147483647,99999999999999999999")
              .split(',');
    static const QByteArrayList pieces
        = QByteArray("\r|\n|\t|\b|\a|\x18|\x0e|\x0f|\x1b|\x1b"
                     "7|\x1b"
                     "8|\x1bM|\x1bH|\x1bN|\x1b#8|\x1b#6|\x1b(0|\x1b(B|\x1b\\|\x1b]|\x1b]11;|\x1b]52;"
                     "|\x1bP$q|m|\x1b"
                     "c|\x1b[?2004h|日|🙂|\u0301|\u3099|\u0085|\xe6|\xfd\xbf\xbf\xbf\xbf\xbf|word ")
              .split('|');
    const auto below = [&random](qsizetype limit) { return qsizetype(random() % limit); };
    QByteArray bytes;
    switch (below(8)) {
    case 0:
        for (qsizetype count = below(200); count > 0; --count)
            bytes += char(random());
        return bytes;
    case 1: return (pieces[below(pieces.size())] + pieces[below(pieces.size())]).repeated(below(below(50) ? 30 : 700));
    case 2:
    case 3: return pieces[below(pieces.size())];
    }
    const bool isMode = below(4) == 0;
    bytes = isMode ? "\x1b[?" : "\x1b[";
    for (qsizetype count = below(below(20) ? 3 : 50); count >= 0; --count)
        bytes += numbers[below(numbers.size())] + (count == 0 ? "" : below(5) ? ";" : ":");
    if (below(10) == 0)
        bytes += " !\"$'"[below(5)];
    return bytes + (isMode ? "hl"[below(2)] : char('@' + below(63)));
}

/// Each repetition with --gtest_repeat tries other bytes.
TEST(TerminalEmulator, SurvivesRandomBytesAndResizes)
{
    static int seed = 0;
    SCOPED_TRACE(++seed);
    std::mt19937 random(seed);
    TerminalEmulator emulator;
    QObject::connect(&emulator, &TerminalEmulator::answered,
                     [](const QByteArray &answer) { EXPECT_FALSE(answer.contains('\r') || answer.contains('\n')); });
    emulator.feed(QByteArray(1023, 'a')
                  + "\xe6"
                    "a"); // two characters for the last place of a buffer
    emulator.feed("\x1b[20;23r");
    emulator.resize({ 80, 5 }); // which leaves the margins outside
    emulator.feed("\x1b[S");
    for (int step = 0; step < 40'000; ++step) {
        emulator.feed(randomOutput(random));
        if (random() % 100 == 0) {
            emulator.feed(random() % 4 ? "" : "\x1b[3J");
            emulator.resize({ int(random() % (random() % 2 ? 6 : 100)), int(random() % 30) });
        }
        const TerminalScreen &screen = emulator.screen();
        const TerminalPosition cursor = emulator.cursor();
        ASSERT_TRUE(cursor.line >= screen.topLine() && cursor.line < screen.endLine());
        ASSERT_TRUE(cursor.column >= 0 && cursor.column < screen.columns());
        const TerminalLine &line = screen.line(cursor.line);
        ASSERT_LE(line.length(), screen.columns());
        for (int column = 0; column <= line.length(); ++column)
            ASSERT_EQ(line.cell(column).isRightHalf(), column > 0 && line.cell(column - 1).isWide);
    }
    emulator.feed("\x18\x1b"
                  "c\x1b[3Jok");
    EXPECT_EQ(terminalText(emulator), "ok");
}

}
