#pragma once

#include "terminal/emulator/TerminalScreen.h"

/// The cells from `start` to before `end`.
struct TerminalSelection {
    enum class Unit { character, word, line };

    /// All between two cells, in either order, widened to whole units. Characters are counted from their left edges,
    /// so that two equal positions select none.
    static TerminalSelection between(const TerminalScreen &screen, TerminalPosition one, TerminalPosition other,
                                     Unit unit);
    static TerminalSelection all(const TerminalScreen &screen);

    bool isEmpty() const { return start >= end; }
    /// Lines that wrapped are joined; the others end without their blanks, in a line feed.
    QString text(const TerminalScreen &screen) const;

    TerminalPosition start;
    TerminalPosition end;
};
