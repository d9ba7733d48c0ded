#pragma once

#include <csignal>
#include <sys/resource.h>

/// While it lives, no file that this process writes grows past the given size.
class FullDisk {
public:
    explicit FullDisk(rlim_t bytesLeft = 0)
    {
        getrlimit(RLIMIT_FSIZE, &m_limit);
        const rlimit lowered { bytesLeft, m_limit.rlim_max };
        setrlimit(RLIMIT_FSIZE, &lowered);
    }
    FullDisk(const FullDisk &) = delete;
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_limit);
        std::signal(SIGXFSZ, m_handler);
    }

private:
    rlimit m_limit {};
    sighandler_t m_handler = std::signal(SIGXFSZ, SIG_IGN);
};
