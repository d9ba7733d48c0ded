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
/// The system drops what exceeds it while it gathers a line.
constexpr int longestLine = 4095;
constexpr char interrupt = 'C' & 0x1f, quit = '\\' & 0x1f;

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
        if (m_isLineTooLong)
            send({});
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
    const bool gathersLines = m_terminal->gathersLines();
    for (const char byte : bytes) {
        if (gathersLines && (byte == interrupt || byte == quit)) { // drops also what the system has gathered
            m_unsent.clear();
            m_lineLength = 0;
            m_isLineTooLong = false;
        }
        m_unsent += byte;
        m_lineLength = byte == '\r' || byte == '\n' ? 0 : m_lineLength + 1;
        m_isLineTooLong |= m_lineLength > longestLine;
    }
    const bool mustWait = gathersLines && m_isLineTooLong;
    if (!mustWait)
        m_unsent.remove(0, m_terminal->type(m_unsent));
    m_isLineTooLong &= !m_unsent.isEmpty();
    if (!gathersLines && m_unsent.isEmpty())
        m_lineLength = 0; // nobody has gathered the keys for a pager
    m_writable.setEnabled(!mustWait && !m_unsent.isEmpty() && m_readable.isEnabled());

    if (mustWait && !bytes.isEmpty() && !std::exchange(m_hasSaidSo, true))
        m_emulator.feed("\r\n\x1b[2m[A line of more than 4,095 characters waits until the program can take it whole. "
                        "Ctrl+C drops it.]\x1b[0m\r\n");
    m_hasSaidSo &= mustWait;
}
