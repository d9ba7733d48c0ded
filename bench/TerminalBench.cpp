// The terminal beside xterm, with as many cells and on the same display: how fast output is shown, and how the window
// answers during a flood of it.

#include "Frames.h"
#include "VirtualDisplay.h"
#include "support/TestRun.h"
#include "terminal/TerminalSession.h"
#include "terminal/view/TerminalDisplay.h"
#include "terminal/emulator/TerminalEmulator.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QScrollBar>
#include <QTest>

namespace {

struct ShownSession {
    ShownSession()
    {
        view->resize(1280, 760);
        view->show();
        if (!QTest::qWaitForWindowExposed(view))
            throw Error("The window did not appear");
    }

    void waitForEnd() const
    {
        while (session.state() == TerminalSession::State::running)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }

    TerminalSession session { QProcessEnvironment::systemEnvironment(), "Terminal" };
    TerminalDisplay *view = static_cast<TerminalDisplay *>(session.view());
};

QString makeFile(const QByteArray &line)
{
    const QString path = TestRun::makeFolder() + "/output";
    QByteArray content;
    for (int number = 0; content.size() < 50'000'000; ++number)
        content += QByteArray::number(number) + line;
    writeFileAtomically(path, content);
    return path;
}

/// Both are timed from inside, so that starting the terminal does not count.
void measureCat(const QString &name, const QByteArray &line)
{
    const QString file = makeFile(line);
    const QStringList script { "-c", R"(start=$(date +%s%3N); cat "$0"; echo $(($(date +%s%3N) - start)) >"$0.time")",
                               file };
    const auto takeTime = [&file] {
        const double time = readFile(file + ".time").value().toDouble();
        QFile::remove(file + ".time");
        return time;
    };
    QString geometry;
    const auto ours = [&] {
        ShownSession shown;
        const TerminalScreen &screen = shown.view->emulator().screen();
        geometry = QString("%1x%2").arg(screen.columns()).arg(screen.rows());
        shown.session.start("/bin/sh", script, {});
        shown.waitForEnd();
        return takeTime();
    };
    const auto xterm = [&] {
        QProcess::execute("xterm",
                          QStringList { "-u8", "-sl", "10000", "-geometry", geometry, "-e", "/bin/sh" } + script);
        return takeTime();
    };
    const QList<double> times = mediansInTurn({ ours, xterm }, 3);
    printHeading("cat of 50 MB, " + name);
    printFigure("xterm", times[1], "ms");
    printFigure("Brindle", times[0], "ms");
    printFigure("Brindle against xterm", times[0] / times[1], "times", Aim::atMost, 1);
}

/// Unlike the clock, it stands still while other programs have the processor.
double threadMilliseconds()
{
    timespec time {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

void measureFlood(const QString &name, const QString &program, const QStringList &arguments)
{
    ShownSession shown;
    shown.session.start(program, arguments, {});
    QTest::qWait(1000);
    while (shown.view->emulator().screen().firstLine() == 0) // memory grows until the scroll-back is full
        QTest::qWait(100);
    const double memoryBefore = memoryMegabytes();

    QList<double> pauses;
    double longestWork = 0;
    double workDone = threadMilliseconds();
    QElapsedTimer sinceTurn;
    QTimer turns;
    turns.callOnTimeout([&] {
        pauses << double(sinceTurn.nsecsElapsed()) / 1e6;
        sinceTurn.start();
        const double before = std::exchange(workDone, threadMilliseconds());
        longestWork = std::max(longestWork, workDone - before);
    });
    QEventLoop loop;
    QTimer::singleShot(5000, &loop, &QEventLoop::quit);
    sinceTurn.start();
    turns.start(1);
    loop.exec();

    printHeading(name);
    printFigure("Pause of the window, 99th percentile", percentile(pauses, 0.99), "ms");
    printFigure("Longest pause of the window", percentile(pauses, 1), "ms", Aim::atMost, 16);
    printFigure("Longest work of its own within a pause", longestWork, "ms", Aim::atMost, 16);
    printFigure("Growth of memory in 5 s", memoryMegabytes() - memoryBefore, "MB", Aim::atMost, 1);
    const double interrupting = untilPainted([&] {
        QTest::keyClick(shown.view, Qt::Key_C, Qt::ControlModifier);
        shown.waitForEnd();
    });
    printFigure("From Ctrl+C to the end of the output", interrupting, "ms", Aim::atMost, 100);
}

void measureFullScrollBack(const QByteArray &line)
{
    ShownSession shown;
    for (int number = 0; number < 11'000; ++number)
        shown.view->emulator().feed(QByteArray::number(number) + line + '\r');
    QTest::qWait(100);
    printHeading("With a full scroll-back");
    measureFrames("Scrolling by a page",
                  [&](int) { shown.view->verticalScrollBar()->triggerAction(QScrollBar::SliderPageStepSub); });
    measureFrames("Changing the width", [&](int frame) { shown.view->resize(1272 - 8 * frame, 760); });
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    qputenv("LC_ALL", "C.UTF-8");
    const VirtualDisplay display;
    QApplication application(argc, argv);
    application.setQuitOnLastWindowClosed(false);
    Look::apply(Look::Appearance::Dark);

    const QByteArray plain
        = " | ada.lovelace@example.com | 2024-03-01 12:00:00+00 | The quick brown fox jumps over the dog\n";
    const QByteArray colored = " │ \x1b[32mgröße\x1b[m │ \x1b[1;34m2024-03-01 12:00:00\x1b[m │ \x1b[38;5;208mСъешь же "
                               "ещё этих мягких булок\x1b[m\n";
    measureFlood("yes", "/usr/bin/yes", {});
    measureFlood("yes, with lines that fill the screen", "/usr/bin/yes", { QString("0123456789").repeated(15) });
    measureFlood("A flood of full lines that all differ", "/usr/bin/seq", { "-f", "%0150.0f", "1e15" });
    measureFullScrollBack(plain);
    measureCat("plain lines", plain);
    measureCat("colours and UTF-8", colored);
}
