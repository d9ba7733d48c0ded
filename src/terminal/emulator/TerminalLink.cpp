#include "terminal/emulator/TerminalLink.h"

#include "platform/process/PseudoTerminal.h"
#include "terminal/emulator/TerminalEmulator.h"

#include <QDeadlineTimer>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr int chunkSize = 4096;
/// More than the system holds for a terminal.
constexpr int bufferLimit = 256 << 10;

}

TerminalLink::TerminalLink(TerminalEmulator &emulator)
    : m_emulator(emulator),
      m_terminal(std::make_shared<PseudoTerminal>(emulator.screen().rows(), emulator.screen().columns())),
      m_readable(m_terminal->descriptor(), QSocketNotifier::Read),
      m_writable(m_terminal->descriptor(), QSocketNotifier::Write)
{
    m_writable.setEnabled(false);
    connect(&m_readable, &QSocketNotifier::activated, this, &TerminalLink::readForAMoment);
    connect(&m_writable, &QSocketNotifier::activated, this, [this] { send({}); });
    connect(&emulator, &TerminalEmulator::answered, this, [this](const QByteArray &bytes) {
        if (m_unsent.size() < bufferLimit) // a program may ask for ever and never read
            send(bytes);
    });
    connect(&emulator, &TerminalEmulator::resized, this,
            [this] { m_terminal->resize(m_emulator.screen().rows(), m_emulator.screen().columns()); });
}

bool TerminalLink::readChunk()
{
    char chunk[chunkSize];
    const ssize_t size = TEMP_FAILURE_RETRY(read(m_terminal->descriptor(), chunk, sizeof chunk));
    if (size > 0) {
        m_emulator.feed({ chunk, size });
    } else if (size == 0 || errno != EAGAIN) { // nobody has the other end open any more
        m_readable.setEnabled(false);
        m_writable.setEnabled(false);
    }
    return size > 0;
}

void TerminalLink::readForAMoment()
{
    for (const QDeadlineTimer moment(1ms, Qt::PreciseTimer); readChunk() && !moment.hasExpired();) { }
}

void TerminalLink::readRest()
{
    // A job that was left behind may write for ever.
    for (int count = 0; count < bufferLimit / chunkSize && readChunk(); ++count) { }
}

void TerminalLink::send(const QByteArray &bytes)
{
    m_unsent += bytes;
    m_unsent.remove(0, m_terminal->type(m_unsent));
    m_writable.setEnabled(!m_unsent.isEmpty() && m_readable.isEnabled());
}
