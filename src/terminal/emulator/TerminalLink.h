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
    void send(const QByteArray &bytes);

private:
    bool readChunk();
    void readForAMoment();

    TerminalEmulator &m_emulator;
    const std::shared_ptr<const PseudoTerminal> m_terminal;
    QSocketNotifier m_readable;
    QSocketNotifier m_writable;
    QByteArray m_unsent;
};
