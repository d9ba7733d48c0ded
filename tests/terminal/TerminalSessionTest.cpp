#include "TerminalText.h"
#include "platform/files/Files.h"
#include "support/Processes.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <csignal>

namespace {

using namespace std::chrono_literals;
using State = TerminalSession::State;

QProcessEnvironment plainEnvironment()
{
    QProcessEnvironment environment;
    environment.insert("TERM", "xterm-256color");
    environment.insert("LANG", "C.UTF-8");
    return environment;
}

class TerminalSessionTest : public testing::Test {
protected:
    TerminalSessionTest()
    {
        QObject::connect(session.get(), &TerminalSession::terminated,
                         [this](std::optional<int> code) { ends << code; });
        showAndActivate(view, 700, 420);
        view->setFocus();
    }

    void run(const QString &script) { session->start("/bin/sh", { "-c", script }, folder.path()); }

    void startBash()
    {
        run("HOME=$PWD HISTFILE= PS1='ready> ' exec bash --norc");
        ASSERT_TRUE(shows("ready>"));
    }

    void enter(const QString &keys)
    {
        QTest::keyClicks(view, keys);
        QTest::keyClick(view, Qt::Key_Return);
    }

    testing::AssertionResult shows(const QString &pattern)
    {
        const QRegularExpression expression(pattern, QRegularExpression::MultilineOption);
        if (eventually([&] { return terminalText(view).contains(expression); }, 30'000))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << terminalText(view);
    }

    void paste(const QString &text)
    {
        QApplication::clipboard()->setText(text);
        QTest::keyClick(view, Qt::Key_V, Qt::ControlModifier | Qt::ShiftModifier);
    }

    bool hasEnded(int times = 1)
    {
        return eventually([&] { return ends.size() == times; });
    }
    QStringList printedProcesses()
    {
        return QRegularExpression("pids (.*) end").match(terminalText(view)).captured(1).split(' ');
    }
    const TerminalScreen &screen() { return static_cast<TerminalDisplay *>(view)->emulator().screen(); }

    QTemporaryDir folder;
    QList<std::optional<int>> ends;
    std::unique_ptr<TerminalSession> session = std::make_unique<TerminalSession>(plainEnvironment(), "Terminal");
    QWidget *view = session->view();
};

TEST_F(TerminalSessionTest, GivesTheProgramItsEnvironmentAndNothingElse)
{
    session->start("/usr/bin/env", {}, {});
    session->start("/bin/false", {}, {});
    ASSERT_TRUE(hasEnded());
    EXPECT_EQ(terminalText(view), "LANG=C.UTF-8\nTERM=xterm-256color\n\n[Process exited: code 0 — ⏎ to restart]");
}

TEST_F(TerminalSessionTest, ShowsAllOutputBeforeTheBannerAndReturnRestartsWithoutTyping)
{
    run(R"(seq 5000; read line; echo "got <$line>"; printf '\033[?1049h\033[?1000h\033]0;left open'; exit 1)");
    enter("one");
    ASSERT_TRUE(hasEnded());
    EXPECT_EQ(ends[0], 256);
    EXPECT_TRUE(shows(R"(5000\n(one\n)?got <one>\n\n\[Process exited: code 256 — ⏎ to restart\]\z)"));

    QTest::keyClicks(view, "lost");
    QTest::keyClick(view, Qt::Key_Enter, Qt::KeypadModifier);
    EXPECT_EQ(session->state(), State::terminated);
    enter("BEGIN;");
    EXPECT_EQ(session->state(), State::terminated) << "or the next program runs only what follows";
    QTest::keyClick(view, Qt::Key_Return, Qt::ShiftModifier);
    EXPECT_EQ(session->state(), State::running);
    EXPECT_TRUE(shows(R"(restart\]\n\n1\n2\n)"));
    enter("two");
    ASSERT_TRUE(hasEnded(2));
    EXPECT_TRUE(shows("got <two>"));
}

TEST_F(TerminalSessionTest, SaysWhyAProgramCannotStart)
{
    session->start(folder.filePath("missing"), {}, {});
    ASSERT_TRUE(hasEnded());
    EXPECT_EQ(ends[0], std::nullopt);
    EXPECT_EQ(terminalText(view),
              "The program could not be started: No such file or directory\n[Process exited: code ? — ⏎ to restart]");
    wait(session->terminate(60s));
}

TEST_F(TerminalSessionTest, KeepsWhatIsTypedForAProgramThatIsStillBeingPrepared)
{
    QPromise<QStringList> script;
    script.start();
    session->start("/bin/sh", { "-c" }, folder.path(), [answer = script.future()] { return asTask(answer); });
    enter("early");
    script.addResult(QStringList("read line; echo \"got <$line>\""));
    script.finish();
    ASSERT_TRUE(hasEnded());
    EXPECT_TRUE(shows("got <early>"));
}

static QCoro::Task<QStringList> failAtFirst(int *attempts)
{
    if (++*attempts == 1)
        throw Error("The key ring is closed.");
    co_return { "echo started" };
}

TEST_F(TerminalSessionTest, ReturnBeginsAFailedPreparationAnew)
{
    int attempts = 0;
    session->start("/bin/sh", { "-c" }, folder.path(), [&attempts] { return failAtFirst(&attempts); });
    ASSERT_TRUE(hasEnded());
    EXPECT_TRUE(shows(R"(\AThe key ring is closed\.\n\[Process exited: code \?)"));
    for (int time = 2; time <= 3; ++time) {
        QTest::keyClick(view, Qt::Key_Return);
        ASSERT_TRUE(hasEnded(time));
    }
    EXPECT_TRUE(shows("started"));
    EXPECT_EQ(attempts, 2) << "once it has succeeded it counts for good";
}

TEST_F(TerminalSessionTest, TerminatingEndsAShellWithItsJobsAtOnce)
{
    startBash();
    enter("sleep 600 & sh -c \"echo pids $$ $! \\$\\$ e''nd; exec sleep 600\"");
    ASSERT_TRUE(shows(R"(pids [\d ]+ end)"));
    // bash forgets its jobs if it is hung up on while it still starts one.
    ASSERT_TRUE(eventually([shell = printedProcesses()[0]] { return isProcessAsleep(shell); }));
    wait(session->terminate(60s));
    EXPECT_EQ(session->state(), State::terminated);
    EXPECT_NE(ends.value(0), SIGKILL);
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(printedProcesses(), isProcessGone); }));
}

TEST_F(TerminalSessionTest, AGroupThatIgnoresSignalsIsKilledAfterTheGracePeriodOrWithItsSession)
{
    run("trap '' HUP TERM; printf '\\033[H\\033[2J'; sleep 600 & echo pids $$ $! end; wait");
    ASSERT_TRUE(shows("pids .* end"));
    QStringList processes = printedProcesses();
    wait(session->terminate(100ms));
    EXPECT_EQ(ends, QList<std::optional<int>> { SIGKILL });
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(processes, isProcessGone); }));

    QTest::keyClick(view, Qt::Key_Return);
    ASSERT_TRUE(shows(R"(\Apids .* end\z)"));
    processes = printedProcesses();
    session.reset();
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(processes, isProcessGone); }));
}

TEST_F(TerminalSessionTest, OutlivesAParentThatDeletesItsView)
{
    run("echo before; cat");
    ASSERT_TRUE(shows("before"));
    {
        QWidget parent;
        view->setParent(&parent);
    }
    view = session->view();
    enter("after");
    EXPECT_TRUE(shows("before\nafter\nafter"));
}

TEST_F(TerminalSessionTest, BashEditsLinesLearnsTheSizeAndIsInterruptedInAFlood)
{
    startBash();
    QTest::keyClicks(view, "cho ");
    QInputMethodEvent composed;
    composed.setCommitString("größe 日本語");
    QApplication::sendEvent(view, &composed);
    QTest::keyClick(view, Qt::Key_Backspace);
    QTest::keyClick(view, Qt::Key_A, Qt::ControlModifier);
    enter("e");
    EXPECT_TRUE(shows("^ready> echo größe 日本\ngröße 日本$"));

    view->resize(500, 300);
    ASSERT_TRUE(eventually([&] { return screen().columns() < 70; }));
    enter("stty size");
    EXPECT_TRUE(shows(QString("^%1 %2$").arg(screen().rows()).arg(screen().columns())));

    enter("yes");
    ASSERT_TRUE(eventually([&] { return screen().firstLine() > 0; }));
    QTest::keyClick(view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_TRUE(shows(R"(ready>\z)"));
    EXPECT_EQ(screen().topLine() - screen().firstLine(), 10'000);
}

TEST_F(TerminalSessionTest, APasteRunsNothingInBashAndALargeOneArrivesWhole)
{
    startBash();
    paste("echo \x1b[201~\ntouch ran\n");
    ASSERT_TRUE(shows("touch ran"));
    QTest::keyClick(view, Qt::Key_C, Qt::ControlModifier);
    ASSERT_TRUE(shows(R"(ready>\z)"));

    enter("stty -echo; echo $((6 * 7)); cat >pasted; exit");
    ASSERT_TRUE(shows("^42"));
    const QString text = QString("a line of the dump, größe\n").repeated(20'000);
    paste(text);
    QTest::keyClick(view, Qt::Key_D, Qt::ControlModifier);
    ASSERT_TRUE(hasEnded());
    EXPECT_TRUE(readFile(folder.filePath("pasted")) == text.toUtf8());
    EXPECT_FALSE(QFile::exists(folder.filePath("ran")));
}

TEST_F(TerminalSessionTest, ALongLineIsNeverCutButWaitsForAProgramThatTakesItWhole)
{
    run("until [ -e go ]; do sleep 0.1; done; HOME=$PWD HISTFILE= PS1='ready> ' exec bash --norc");
    paste("echo -n " + QString(3000, 'x'));
    paste(QString(3000, 'y'));
    enter(" | wc -c");
    EXPECT_TRUE(shows("more than 4,095 characters waits"));
    writeFileAtomically(folder.filePath("go"), "");
    EXPECT_TRUE(shows("^6000$"));

    enter("clear; cat | tee taken");
    ASSERT_TRUE(eventually([this] { return QFile::exists(folder.filePath("taken")); }));
    paste(QString(5000, 'z') + "\ntouch ran\n");
    EXPECT_TRUE(shows("more than 4,095 characters waits"));
    QTest::keyClick(view, Qt::Key_C, Qt::ControlModifier);
    ASSERT_TRUE(shows(R"(ready>\z)"));
    enter("wc -c taken");
    EXPECT_TRUE(shows("^0 taken$"));
    EXPECT_FALSE(QFile::exists(folder.filePath("ran")));

    // Keys for a program such as a pager are no line.
    enter("clear; stty -icanon; echo reading; dd bs=1 count=5000 of=/dev/null status=none; stty icanon; "
          "read -p 'Sure? ' word; echo \"<$word>\"");
    ASSERT_TRUE(shows("^reading"));
    paste(QString(5000, ' '));
    ASSERT_TRUE(shows("Sure"));
    enter("yes");
    EXPECT_TRUE(shows("^<yes>$"));
}

TEST_F(TerminalSessionTest, ResizingWhileALongLineIsTypedNeitherRepeatsItNorErasesOutput)
{
    startBash();
    enter("printf '%0100d\\n' 7");
    ASSERT_TRUE(shows(R"(7\nready>\z)"));
    QString typed(120, 'x');
    QTest::keyClicks(view, typed);
    for (const int width : { 700, 1400, 300, 700 }) {
        view->resize(width, 420);
        QTest::keyClicks(view, "y");
        typed += 'y';
        ASSERT_TRUE(shows(R"(\Aready> printf.*\n0{99}7\nready> )" + typed + "\\z")) << width;
    }
}

TEST_F(TerminalSessionTest, VimAndLessWorkAndGiveTheShellItsScreenBack)
{
    startBash();
    enter("seq 200 >numbers; vim -N -u NONE -c 'set mouse=a ttymouse=sgr' numbers");
    ASSERT_TRUE(shows(R"(\A1\n2\n3\n)"));
    QTest::mouseClick(static_cast<TerminalDisplay *>(view)->viewport(), Qt::LeftButton, {}, { 10, 48 });
    QTest::keyClick(view, Qt::Key_Down);
    QTest::keyClicks(view, "Ath");
    EXPECT_TRUE(shows(R"(\A1\n2\n3\n4th\n)"));
    QTest::keyClick(view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_TRUE(eventually([&] { return !terminalText(view).contains("INSERT"); }));
    enter(":wq");
    ASSERT_TRUE(shows(R"(\Aready> seq 200.*\nready>\z)"));

    enter("less numbers");
    ASSERT_TRUE(shows("^numbers$"));
    turnWheel(static_cast<TerminalDisplay *>(view)->viewport(), { 50, 50 }, -1);
    EXPECT_TRUE(shows(R"(\A4th\n)"));
    view->resize(400, 200);
    ASSERT_TRUE(shows(R"(\A4th\n(\d+\n){1,12}:\z)"));
    QTest::keyClicks(view, "q");
    EXPECT_TRUE(shows(R"(\Aready> seq 200.*\nready> less numbers\nready>\z)"));
}

}
