#include "terminal/TerminalSession.h"

#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/UUID.h"
#include "platform/process/ChildProcess.h"
#include "platform/process/PseudoTerminal.h"
#include "terminal/view/RestartableTerminalView.h"
#include "terminal/emulator/TerminalEmulator.h"
#include "terminal/emulator/TerminalLink.h"

#include <QTimer>

using namespace std::chrono_literals;

namespace {

constexpr char component[] = "TerminalSession";
/// For a program whose session is deleted.
constexpr auto longestGrace = 2s;

}

TerminalSession::TerminalSession(QProcessEnvironment environment, QString label)
    : m_label(std::move(label)),
      m_environment(std::move(environment)),
      m_emulator(std::make_unique<TerminalEmulator>())
{
    connect(m_emulator.get(), &TerminalEmulator::typed, this, &TerminalSession::type);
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

QString TerminalSession::folder() const { return m_link ? m_link->terminal()->folder() : QString(); }

void TerminalSession::setState(State state)
{
    m_state = state;
    if (m_view)
        m_view->setEnterTriggersRestart(state == State::terminated);
}

void TerminalSession::start(const QString &executable, const QStringList &arguments,
                            const std::optional<QString> &workingDirectory, const Preparation &prepare)
{
    if (m_state != State::idle)
        return logError(component, "start() called on non-idle session " + uuidText(m_id));
    m_executable = executable;
    m_arguments = arguments;
    m_workingDirectory = workingDirectory;
    m_prepare = prepare;
    launch(runProgram());
}

QCoro::Task<> TerminalSession::runProgram()
{
    setState(State::running);
    m_stop = {};
    m_endOfGrace = {};
    std::optional<int> exitCode;
    QString failure;
    try {
        if (m_prepare) {
            m_arguments += co_await awaitFor(this, m_prepare());
            m_prepare = nullptr;
        }
        m_link = std::make_unique<TerminalLink>(*m_emulator);
        m_link->send(std::exchange(m_typedAhead, {}));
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
    m_typedAhead.clear();
    setState(State::terminated);
    emit terminated(exitCode);
}

void TerminalSession::restart()
{
    m_emulator->feed("\r\n");
    launch(runProgram());
}

void TerminalSession::type(const QByteArray &keys)
{
    m_isUsed = true;
    if (m_link)
        m_link->send(keys);
    else if (m_state != State::terminated)
        m_typedAhead += keys;
}

void TerminalSession::hangUp()
{
    m_stop.request_stop(); // first, or the program could end of the hang-up alone and leave its group behind
    m_link.reset();
}

QCoro::Task<> TerminalSession::terminate(std::chrono::milliseconds grace)
{
    if (m_state != State::running || m_prepare)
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
