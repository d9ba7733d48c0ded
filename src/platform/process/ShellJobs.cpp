#include "platform/process/ShellJobs.h"

#include <QDir>
#include <csignal>
#include <filesystem>
#include <unistd.h>

namespace {

QList<pid_t> jobsOf(pid_t shell)
{
    QList<pid_t> jobs;
    for (const QString &name : QDir("/proc").entryList(QDir::Dirs, QDir::Unsorted)) {
        if (const pid_t pid = name.toInt(); pid > 0 && getsid(pid) == shell && getpgid(pid) != shell)
            jobs << pid;
    }
    return jobs;
}

bool isOnTerminal(pid_t pid)
{
    return std::ranges::any_of(std::array { 0, 1, 2 }, [pid](int stream) {
        std::error_code gone;
        const std::string link = "/proc/" + std::to_string(pid) + "/fd/" + std::to_string(stream);
        return std::filesystem::read_symlink(link, gone).string().starts_with("/dev/pts/");
    });
}

}

void hangUpOnJobs(pid_t shell)
{
    for (const pid_t job : jobsOf(shell)) {
        kill(job, SIGHUP);
        kill(job, SIGCONT);
    }
}

QList<pid_t> jobsOnTerminal(pid_t shell)
{
    QList<pid_t> jobs = jobsOf(shell);
    jobs.removeIf(std::not_fn(isOnTerminal));
    return jobs;
}
