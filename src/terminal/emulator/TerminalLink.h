#pragma once

#include <QSocketNotifier>
#include <chrono>
#include <memory>

class PseudoTerminal;
class TerminalEmulator;

/// Carries bytes between an emulator and a new pseudo-terminal, which it closes when it goes. It reads only as fast
/// as the emulator takes them in, so a program that floods the terminal waits, and nothing piles up before a Ctrl+C.
class TerminalLink final : public QObject {
public:
    /// Throws ChildProcessError.
    explicit TerminalLink(TerminalEmulator &emulator);

    const std::shared_ptr<const PseudoTerminal> &terminal() const { return m_terminal; }
    /// Takes in what a program has written before it ended.
    void readRest();
    /// A line that the system would cut waits, with all behind it, until the program edits lines itself: it begins with
    /// that before it prints its prompt.
    void send(const QByteArray &bytes);

private:
    bool readChunk();
    void readForAMoment();

    TerminalEmulator &m_emulator;
    const std::shared_ptr<const PseudoTerminal> m_terminal;
    QSocketNotifier m_readable;
    QSocketNotifier m_writable;
    QByteArray m_unsent;
    /// So far, of the line that was sent last.
    qsizetype m_lineLength = 0;
    bool m_isLineTooLong = false;
    bool m_hasSaidSo = false;
};
