#include "platform/process/ChildProcess.h"

#include "platform/files/FileDescriptor.h"
#include "platform/waiting/SerialQueue.h"
#include "platform/process/PseudoTerminal.h"

#include <QDeadlineTimer>
#include <QFile>
#include <condition_variable>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/wait.h>

using namespace std::chrono_literals;
using Kind = ChildProcessError::Kind;

namespace {

QString messageOf(Kind kind, const QString &detail)
{
    switch (kind) {
    case Kind::launchFailed: return "The program could not be started: " + detail;
    case Kind::outputTooLarge: return "The program wrote too much to " + detail + '.';
    case Kind::timedOut: return "The program did not end in time.";
    case Kind::cancelled: break;
    }
    return "The program was stopped.";
}

void throwIfLaunchFailed(int errorNumber)
{
    if (errorNumber != 0)
        throw ChildProcessError(Kind::launchFailed, qt_error_string(errorNumber));
}

struct Pipe {
    Pipe()
    {
        int ends[2];
        throwIfLaunchFailed(pipe2(ends, O_CLOEXEC) == 0 ? 0 : errno);
        readEnd = FileDescriptor(ends[0]);
        writeEnd = FileDescriptor(ends[1]);
    }

    FileDescriptor readEnd;
    FileDescriptor writeEnd;
};

/// A child's ends of the pipes to its neighbours in a pipeline, where it has any.
struct Links {
    FileDescriptor input;
    FileDescriptor output;
};

/// Texts as exec takes them.
class CStrings {
public:
    explicit CStrings(const QStringList &texts)
    {
        for (const QString &text : texts)
            m_pointers.push_back(m_texts.emplace_back(QFile::encodeName(text)).data());
        m_pointers.push_back(nullptr);
    }
    char *const *get() const { return m_pointers.data(); }

private:
    std::vector<QByteArray> m_texts;
    std::vector<char *> m_pointers;
};

pid_t spawn(const ChildProcess &request, const std::array<int, 3> &streams)
{
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&actions);
    posix_spawnattr_init(&attributes);
    const auto release = qScopeGuard([&] {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    });

    if (request.terminal) // the first that the leader of a session opens becomes its controlling one
        throwIfLaunchFailed(posix_spawn_file_actions_addopen(&actions, 0, request.terminal->childPath(), O_RDWR, 0));
    for (int number = 0; number < 3; ++number)
        throwIfLaunchFailed(posix_spawn_file_actions_adddup2(&actions, streams[number], number));
    throwIfLaunchFailed(posix_spawn_file_actions_addclosefrom_np(&actions, 3));
    if (request.workingDirectory)
        throwIfLaunchFailed(
            posix_spawn_file_actions_addchdir_np(&actions, QFile::encodeName(*request.workingDirectory)));

    // The signals that we ignore or block are not the child's business.
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);
    // In our session, an interactive shell would be stopped for reaching for the terminal that we were started from.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);

    QStringList variables = request.environment.toStringList();
    variables.sort();
    const CStrings arguments(QStringList(request.executable) + request.arguments);
    pid_t pid = 0;
    throwIfLaunchFailed(
        posix_spawn(&pid, arguments.get()[0], &actions, &attributes, arguments.get(), CStrings(variables).get()));
    return pid;
}

/// A child from its launch until it is reaped. One that is left before its end is killed with its group.
class RunningChild {
public:
    RunningChild(const ChildProcess &request, Links links) : m_request(request), m_unwritten(request.standardInput)
    {
        if (m_isOnTerminal) {
            m_pid = spawn(request, { 0, 0, 0 });
            return;
        }
        Pipe input, output, error;
        m_pid = spawn(request,
                      { (links.input ? links.input : input.readEnd).get(),
                        (links.output ? links.output : output.writeEnd).get(), error.writeEnd.get() });
        m_input = std::move(input.writeEnd);
        m_output = std::move(output.readEnd);
        m_error = std::move(error.readEnd);
        fcntl(m_input.get(), F_SETFL, O_NONBLOCK);
    }

    ~RunningChild()
    {
        if (!m_hasEnded)
            endGroup();
    }

    ChildProcess::Result waitForEnd(const std::stop_token &stop)
    {
        const FileDescriptor wakeUp(eventfd(0, EFD_CLOEXEC));
        const std::stop_callback onStop(stop, [&wakeUp] { eventfd_write(wakeUp.get(), 1); });
        m_isOnTerminal ? waitForExit(stop, wakeUp) : collectOutput(stop, wakeUp);
        m_hasEnded = true;
        return m_result;
    }

private:
    /// A shell's jobs have groups of their own. It passes the hang-up on to those that the user has not disowned. Of
    /// SIGTERM fish would end without doing so, and others ignore it.
    void endGroup()
    {
        if (!m_isOnTerminal)
            kill(-m_pid, SIGTERM);
        // Closing the terminal has hung up already. bash forgets its jobs when two hang-ups come together, and misses
        // one that comes just before it waits for a key.
        constexpr auto betweenHangUps = 500ms;
        QDeadlineTimer nextHangUp(betweenHangUps);
        for (const QDeadlineTimer grace(m_request.gracePeriod);
             !grace.hasExpired() && !m_request.endOfGrace.stop_requested(); std::this_thread::sleep_for(10ms)) {
            if (m_isOnTerminal && nextHangUp.hasExpired()) {
                kill(-m_pid, SIGHUP);
                nextHangUp = QDeadlineTimer(betweenHangUps);
            }
            if (reap(WNOHANG) && kill(-m_pid, 0) != 0)
                return;
        }
        kill(-m_pid, SIGKILL);
        reap(0);
    }

    void waitForExit(const std::stop_token &stop, const FileDescriptor &wakeUp)
    {
        const FileDescriptor ended(int(syscall(SYS_pidfd_open, m_pid, 0)));
        while (!stop.stop_requested()) {
            if (reap(WNOHANG))
                return;
            pollfd watched[] { { ended.get(), POLLIN }, { wakeUp.get(), POLLIN } };
            poll(watched, std::size(watched), ended ? -1 : 100);
        }
        endGroup();
    }

    void collectOutput(const std::stop_token &stop, const FileDescriptor &wakeUp)
    {
        const QDeadlineTimer deadline(m_request.timeout);
        while (m_output || m_error || !reap(WNOHANG)) {
            pollfd watched[] { { m_input.get(), POLLOUT },
                               { m_output.get(), POLLIN },
                               { m_error.get(), POLLIN },
                               { wakeUp.get(), POLLIN } };
            // With both outputs closed, the exit is nearly always just about to come.
            poll(watched, std::size(watched),
                 int(qMin<qint64>(deadline.remainingTime(), m_output || m_error ? 60'000 : 2)));
            if (stop.stop_requested())
                throw ChildProcessError(Kind::cancelled);
            if (deadline.hasExpired())
                throw ChildProcessError(Kind::timedOut, QString::fromUtf8(m_result.standardError));
            if (watched[0].revents)
                writeInput();
            if (watched[1].revents) {
                const QByteArrayView chunk = read(m_output, m_result.standardOutput, m_request.stdoutLimit, "stdout");
                if (m_request.onStdoutChunk && !chunk.isEmpty())
                    m_request.onStdoutChunk(chunk);
            }
            if (watched[2].revents)
                read(m_error, m_result.standardError, m_request.stderrLimit, "stderr");
        }
    }

    void writeInput()
    {
        const ssize_t written = write(m_input.get(), m_unwritten.data(), m_unwritten.size());
        if (written > 0)
            m_unwritten = m_unwritten.sliced(written);
        if (m_unwritten.isEmpty() || (written < 0 && errno != EAGAIN && errno != EINTR))
            m_input.close();
    }

    /// Gives what was added to `collected`.
    static QByteArrayView read(FileDescriptor &stream, QByteArray &collected, qsizetype limit, const char *name)
    {
        char chunk[65536];
        const ssize_t size = TEMP_FAILURE_RETRY(::read(stream.get(), chunk, sizeof chunk));
        if (size <= 0) {
            stream.close();
            return {};
        }
        if (collected.size() + size > limit)
            throw ChildProcessError(Kind::outputTooLarge, name);
        return QByteArrayView(collected.append(chunk, size)).last(size);
    }

    bool reap(int options)
    {
        int status = 0;
        if (!m_isReaped && TEMP_FAILURE_RETRY(waitpid(m_pid, &status, options)) == m_pid) {
            m_isReaped = true;
            m_result.waitStatus = status;
            m_result.exitCode = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
        }
        return m_isReaped;
    }

    const ChildProcess &m_request;
    const bool m_isOnTerminal = bool(m_request.terminal);
    QByteArrayView m_unwritten;
    pid_t m_pid = 0;
    FileDescriptor m_input;
    FileDescriptor m_output;
    FileDescriptor m_error;
    ChildProcess::Result m_result;
    bool m_isReaped = false;
    bool m_hasEnded = false;
};

/// The runs that have not ended, each by the source that stops it.
class OpenRuns {
public:
    static OpenRuns &shared()
    {
        // Never destroyed: a run's thread may outlast the statics.
        static auto *runs = new OpenRuns;
        return *runs;
    }

    std::stop_source add()
    {
        const std::lock_guard lock(m_mutex);
        return m_runs.emplace_back();
    }

    void remove(const std::stop_source &run)
    {
        const std::lock_guard lock(m_mutex);
        std::erase(m_runs, run);
        m_removed.notify_all();
    }

    void endAll()
    {
        std::unique_lock lock(m_mutex);
        m_removed.wait(lock, [this] {
            for (std::stop_source &run : m_runs)
                run.request_stop();
            return m_runs.empty();
        });
    }

private:
    OpenRuns() { qAddPostRoutine(&ChildProcess::endAll); }

    std::mutex m_mutex;
    std::condition_variable m_removed;
    std::vector<std::stop_source> m_runs;
};

/// Writing to a child that has closed its input then fails, instead of ending the program.
void blockSIGPIPEOnThisThread()
{
    sigset_t brokenPipe;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
}

QFuture<ChildProcess::Result> startRun(ChildProcess request, Links links, std::stop_token stop)
{
    auto [work, future]
        = packageJob([request, links = std::move(links), stop, source = OpenRuns::shared().add()]() mutable {
              const auto removeRun = qScopeGuard([&source] { OpenRuns::shared().remove(source); });
              const std::stop_callback passOn(stop, [&source] { source.request_stop(); });
              blockSIGPIPEOnThisThread();
              RunningChild child(request, std::move(links)); // our copies of the links are closed here
              request.terminal.reset();
              return child.waitForEnd(source.get_token());
          });
    std::thread(std::move(work)).detach();
    return future;
}

}

ChildProcessError::ChildProcessError(Kind kind, const QString &detail)
    : Error(messageOf(kind, detail)),
      m_kind(kind),
      m_detail(detail)
{
}

QFuture<ChildProcess::Result> ChildProcess::run(std::stop_token stop) const { return startRun(*this, Links(), stop); }

QList<QFuture<ChildProcess::Result>> ChildProcess::runPipeline(const QList<ChildProcess> &programs,
                                                               std::stop_token stop)
{
    std::vector<Links> links(programs.size());
    for (size_t index = 1; index < links.size(); ++index) {
        Pipe pipe;
        links[index - 1].output = std::move(pipe.writeEnd);
        links[index].input = std::move(pipe.readEnd);
    }
    QList<QFuture<Result>> runs;
    for (qsizetype index = 0; index < programs.size(); ++index)
        runs << startRun(programs[index], std::move(links[index]), stop);
    return runs;
}

void ChildProcess::endAll() { OpenRuns::shared().endAll(); }
