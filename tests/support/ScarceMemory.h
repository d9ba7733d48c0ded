#pragma once

#include <fstream>
#include <sys/resource.h>
#include <unistd.h>

/// While it lives, the program has only so much more memory. The kernel does not enforce this limit, so a test that
/// overruns it fails without being ended.
class ScarceMemory {
public:
    explicit ScarceMemory(rlim_t bytesLeft)
    {
        rlim_t mappedPages = 0, residentPages = 0;
        std::ifstream("/proc/self/statm") >> mappedPages >> residentPages;
        getrlimit(RLIMIT_RSS, &m_limit);
        const rlimit lowered { residentPages * getpagesize() + bytesLeft, m_limit.rlim_max };
        setrlimit(RLIMIT_RSS, &lowered);
    }
    ScarceMemory(const ScarceMemory &) = delete;
    ~ScarceMemory() { setrlimit(RLIMIT_RSS, &m_limit); }

private:
    rlimit m_limit {};
};
