#pragma once

#include "terminal/TerminalSession.h"
#include "terminal/view/TerminalDisplay.h"
#include "terminal/emulator/TerminalEmulator.h"

/// All that a terminal holds, with its scroll-back, and with wrapped lines joined.
inline QString terminalText(const TerminalEmulator &emulator)
{
    return TerminalSelection::all(emulator.screen()).text(emulator.screen());
}

inline QString terminalText(const QWidget *view)
{
    return terminalText(dynamic_cast<const TerminalDisplay &>(*view).emulator());
}

inline QString terminalText(TerminalSession &session) { return terminalText(session.view()); }
