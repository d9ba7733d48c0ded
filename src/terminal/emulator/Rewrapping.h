#pragma once

#include "terminal/emulator/TerminalLine.h"

#include <deque>

/// Joins the lines that wrapped and breaks them anew at `columns`. The two positions, whose lines are indexes into
/// `lines`, move with their cells.
void rewrap(std::deque<TerminalLine> &lines, int columns, TerminalPosition &top, TerminalPosition &cursor);
