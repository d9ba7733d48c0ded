#include "cli/Launcher.h"

#include <QDeadlineTimer>
#include <QDir>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>

using namespace std::chrono_literals;

/// With its streams on /dev/null: otherwise a pipe behind `brin` would never end.
static std::optional<pid_t> startDetached(const QString &program, const QProcessEnvironment &environment)
{
    QByteArray path = QFile::encodeName(program);
    QByteArray option = "--leave-keyboard"; // an agent may have called
    char *arguments[] = { path.data(), option.data(), nullptr };
    QByteArrayList definitions;
    for (const QString &definition : environment.toStringList())
        definitions.append(definition.toLocal8Bit());
    std::vector<char *> variables;
    for (QByteArray &definition : definitions)
        variables.push_back(definition.data());
    variables.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (const int stream : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO })
        posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDWR, 0);
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    posix_spawn_file_actions_addchdir_np(&actions, QFile::encodeName(QDir::home().exists() ? QDir::homePath() : "/"));
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);

    pid_t process = 0;
    const int error = posix_spawn(&process, path, &actions, &attributes, arguments, variables.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    return error == 0 ? std::optional(process) : std::nullopt;
}

/// An end with 0 is none: it has found that another Brindle runs, which may still be starting.
static bool hasFailed(pid_t process)
{
    int status = 0;
    return waitpid(process, &status, WNOHANG) == process && status != 0;
}

SocketCall reachBrindle(const QString &program, const QProcessEnvironment &environment)
{
    if (auto call = SocketCall::connect())
        return std::move(*call);
    const auto process = startDetached(program, environment);
    for (const QDeadlineTimer deadline(30s); process && !hasFailed(*process) && !deadline.hasExpired();) {
        std::this_thread::sleep_for(50ms);
        if (auto call = SocketCall::connect())
            return std::move(*call);
    }
    throw Error(QString("Brindle did not start. Run %1 to see why.").arg(program));
}
