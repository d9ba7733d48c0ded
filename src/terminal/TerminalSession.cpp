#include "terminal/TerminalSession.h"

#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/UUID.h"
#include "platform/process/ChildProcess.h"
#include "platform/process/PseudoTerminal.h"
#include "terminal/view/RestartableTerminalView.h"
#include "terminal/emulator/TerminalEmulator.h"
#include "terminal/emulator/TerminalLink.h"
#include "terminal/emulator/TerminalSelection.h"

#include <QCoroTimer>

using namespace std::chrono_literals;

namespace {

constexpr char component[] = "TerminalSession";
/// For a program whose session is deleted.
constexpr auto longestGrace = 2s;
/// Of a shell whose start files are slow.
constexpr auto longestStart = 10s;
constexpr auto endOfAnswer = 100ms;
constexpr auto pauseInTyping = 1s;

}

TerminalSession::TerminalSession(QProcessEnvironment environment, QString label)
    : m_label(std::move(label)),
      m_environment(std::move(environment)),
      m_emulator(std::make_unique<TerminalEmulator>())
{
    connect(m_emulator.get(), &TerminalEmulator::typed, this, &TerminalSession::takeKeys);
}

TerminalSession::~TerminalSession()
{
    delete m_view;
    hangUp();
}

QWidget *TerminalSession::view()
{
    if (!m_view) {
        m_view = new RestartableTerminalView(*m_emulator);
        connect(m_view, &RestartableTerminalView::restartRequested, this, &TerminalSession::restart);
        setState(m_state);
    }
    return m_view;
}

void TerminalSession::setState(State state)
{
    m_state = state;
    if (m_view)
        m_view->setEnterTriggersRestart(state == State::terminated);
}

void TerminalSession::start(const QString &executable, const QStringList &arguments,
                            const std::optional<QString> &workingDirectory)
{
    if (m_state != State::idle)
        return logError(component, "start() called on non-idle session " + uuidText(m_id));
    m_executable = executable;
    m_arguments = arguments;
    m_workingDirectory = workingDirectory;
    launch(runProgram());
}

QCoro::Task<> TerminalSession::runProgram()
{
    setState(State::running);
    m_stop = {};
    m_endOfGrace = {};
    m_isTypedInto = false;
    m_start = QDeadlineTimer(longestStart);
    std::optional<int> exitCode;
    QString failure;
    try {
        m_link = std::make_unique<TerminalLink>(*m_emulator);
        // The request is not kept: it would hold the terminal open.
        const auto run = ChildProcess { .executable = m_executable,
                                        .arguments = m_arguments,
                                        .environment = m_environment,
                                        .workingDirectory = m_workingDirectory,
                                        .gracePeriod = longestGrace,
                                        .endOfGrace = m_endOfGrace.get_token(),
                                        .terminal = m_link->terminal() }
                             .run(m_stop.get_token());
        exitCode = (co_await awaitFor(this, run)).waitStatus;
    } catch (const std::exception &error) {
        failure = errorMessage(error);
    }
    if (m_link)
        std::exchange(m_link, nullptr)->readRest();
    m_emulator->resetModes();
    m_emulator->feed(failure.toUtf8());
    handleProcessExit(exitCode);
}

void TerminalSession::handleProcessExit(std::optional<int> exitCode)
{
    const QString code = exitCode ? QString::number(*exitCode) : "?";
    m_emulator->feed(QString("\r\n\x1b[2m[Process exited: code %1 — ⏎ to restart]\x1b[0m\r\n").arg(code).toUtf8());
    setState(State::terminated);
    emit terminated(exitCode);
}

void TerminalSession::restart()
{
    m_emulator->feed("\r\n");
    launch(runProgram());
}

std::optional<QString> TerminalSession::programInForeground() const
{
    if (!m_link)
        return std::nullopt;
    const PseudoTerminal &terminal = *m_link->terminal();
    const bool isAtPrompt = terminal.isOwnerInForeground() && terminal.isReadingKeys();
    return isAtPrompt ? std::nullopt : std::optional(terminal.programInForeground());
}

QCoro::Task<> TerminalSession::settle()
{
    const QDeadlineTimer latest(1s);
    // zsh runs the programs of its start files in the foreground, as the user's.
    const auto isSettling = [&](const PseudoTerminal &terminal) {
        return !terminal.isReadingKeys()
            && (!m_start.hasExpired() || (terminal.isOwnerInForeground() && !latest.hasExpired()));
    };
    while (m_link && isSettling(*m_link->terminal()))
        co_await awaitFor(this, QCoro::sleepFor(20ms));
}

std::shared_ptr<void> TerminalSession::holdKeys()
{
    ++m_holds;
    m_isInterrupted = false;
    return { nullptr, [session = QPointer(this)](void *) {
                if (session)
                    launch(session->dropKeys());
            } };
}

QCoro::Task<> TerminalSession::dropKeys()
{
    while (m_holds == 1 && !m_pause.hasExpired())
        co_await awaitFor(this, QCoro::sleepFor(20ms));
    if (--m_holds == 0)
        m_heldKeys.clear();
}

QCoro::Task<> TerminalSession::handKeysToClient(std::shared_ptr<void> held)
{
    for (QDeadlineTimer end(1s); m_link && !end.hasExpired(); co_await awaitFor(this, QCoro::sleepFor(20ms))) {
        if (m_link->terminal()->isOwnerInForeground())
            continue;
        if (m_link->terminal()->isReadingKeys()) {
            send(std::exchange(m_heldKeys, {}));
            m_pause = {};
            co_return held.reset(); // at once, or the next key would miss it
        }
        end = QDeadlineTimer(endOfAnswer);
    }
    if (!m_isInterrupted)
        m_pause = QDeadlineTimer(pauseInTyping); // who begins to type now has not read yet why it ended
}

void TerminalSession::takeKeys(const QByteArray &keys)
{
    const auto isAsked = [this] { // last whether that is the shell, which may have come to its prompt meanwhile
        return m_link && m_emulator->cursor().column > 0 && m_link->terminal()->isAsking() && programInForeground();
    };
    const bool isSignal = keys == "\x03" || keys == "\x1a" || keys == "\x1c";
    if (isSignal) { // discards what was typed before, as in any terminal
        m_heldKeys.clear();
        m_pause = {};
        m_isInterrupted = true;
    }
    if (m_holds == 0 || isSignal || isAsked())
        return send(keys);
    m_heldKeys += keys;
    m_pause = QDeadlineTimer(pauseInTyping);
}

void TerminalSession::send(const QByteArray &bytes)
{
    m_isTypedInto = true;
    if (!m_start.hasExpired() && !programInForeground())
        m_start = {}; // who types at its prompt has seen it start
    if (m_link)
        m_link->send(bytes);
}

void TerminalSession::sendLine(const QString &text) { send((text.endsWith('\n') ? text : text + '\n').toUtf8()); }

QCoro::Task<> TerminalSession::replaceLine(QString text)
{
    if (m_isTypedInto || programInForeground())
        co_await dropLine();
    sendLine(text);
}

/// From the top of the screen to the cursor.
static QString textBeforeCursor(const TerminalEmulator &emulator)
{
    const TerminalScreen &screen = emulator.screen();
    return TerminalSelection { { screen.topLine(), 0 }, emulator.cursor() }.text(screen);
}

/// The keys that erase differ from shell to shell, but nearly each one drops its line on an interrupt, inside tmux too.
/// What is typed before it has done so joins that line.
QCoro::Task<> TerminalSession::dropLine()
{
    // A shell that keeps the line shows no change, or ^C at its end.
    TerminalPosition cursor = m_emulator->cursor();
    const auto isDropped = [&, before = textBeforeCursor(*m_emulator)] {
        const QString now = textBeforeCursor(*m_emulator);
        return !now.startsWith(before) || now.indexOf('\n', before.size()) >= 0 || m_emulator->cursor() < cursor;
    };
    QTimer pause;
    pause.setSingleShot(true);
    connect(m_emulator.get(), &TerminalEmulator::changed, &pause, [&, latest = QDeadlineTimer(3s)] {
        if (!latest.hasExpired() && isDropped())
            pause.start(endOfAnswer);
    });
    // A shell that is just about to read the next line takes no notice of the first one.
    for (int attempt = 0; attempt < 3 && !isDropped(); ++attempt) {
        // fish takes none as long as its line is empty, and an interrupt discards what the shell has not read yet.
        if (attempt == 1) {
            send(" ");
            co_await awaitFor(this, QCoro::sleepFor(endOfAnswer));
            cursor = m_emulator->cursor();
        }
        send("\x03");
        pause.start(1s);
        co_await awaitFor(this, QtFuture::connect(&pause, &QTimer::timeout));
    }
    if (!isDropped())
        throw Error(
            "What was begun in this terminal stays there after Ctrl+C, and the command would join it. Open a new "
            "terminal, then try again.");
}

void TerminalSession::hangUp()
{
    m_stop.request_stop(); // first, or the program could end of the hang-up alone and leave its group behind
    m_link.reset();
}

QCoro::Task<> TerminalSession::terminate(std::chrono::milliseconds grace)
{
    if (m_state != State::running)
        co_return;
    const QFuture<void> ended(QtFuture::connect(this, &TerminalSession::terminated));
    hangUp();
    QTimer graceTimer;
    graceTimer.setSingleShot(true);
    connect(&graceTimer, &QTimer::timeout, this, [this, grace] {
        logError(component,
                 QString("session %1 ignored SIGHUP after %2s — sending SIGKILL")
                     .arg(uuidText(m_id))
                     .arg(grace.count() / 1000.0));
        m_endOfGrace.request_stop();
    });
    graceTimer.start(grace);
    co_await FutureEnd { ended };
}
