#include "app/TerminationSignals.h"

#include <atomic>
#include <csignal>
#include <sys/eventfd.h>

namespace {

std::atomic<int> eventDescriptor = -1;

void noteSignal(int)
{
    const int interruptedError = errno;
    eventfd_write(eventDescriptor, 1);
    errno = interruptedError;
}

void setHandler(void (*handler)(int))
{
    for (const int number : { SIGTERM, SIGINT, SIGHUP })
        std::signal(number, handler);
}

}

TerminationSignals::TerminationSignals()
    : m_event(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      m_notifier(m_event.get(), QSocketNotifier::Read)
{
    connect(&m_notifier, &QSocketNotifier::activated, this, [this] {
        eventfd_t count = 0;
        eventfd_read(m_event.get(), &count);
        emit received();
    });
    eventDescriptor = m_event.get();
    setHandler(noteSignal);
    std::signal(SIGPIPE, SIG_IGN);
}

TerminationSignals::~TerminationSignals() { setHandler(SIG_DFL); }
