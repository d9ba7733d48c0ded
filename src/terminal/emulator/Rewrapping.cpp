#include "terminal/emulator/Rewrapping.h"

#include <array>

namespace {

/// Follows a position into the text that its line is joined to, and out of it again.
struct Follower {
    const TerminalPosition before;
    TerminalPosition &after;
    int offset = -1;
};

}

void rewrap(std::deque<TerminalLine> &lines, int columns, TerminalPosition &top, TerminalPosition &cursor)
{
    std::array<Follower, 2> followers { { { top, top }, { cursor, cursor } } };
    std::deque<TerminalLine> result;
    for (qint64 index = 0; index < std::ssize(lines);) {
        TerminalLine joined { .wraps = true };
        int neededLength = 0;
        for (; joined.wraps && index < std::ssize(lines); ++index) {
            for (Follower &follower : followers) {
                if (follower.before.line == index) {
                    follower.offset = joined.length() + follower.before.column;
                    neededLength = std::max(neededLength, follower.offset + 1);
                }
            }
            joined.wraps = lines[index].wraps;
            if (joined.cells.empty())
                joined.cells = std::move(lines[index].cells);
            else
                joined.cells.insert(joined.cells.end(), lines[index].cells.begin(), lines[index].cells.end());
        }

        // Blanks at the end earn no line of their own, unless the cursor is among them.
        while (joined.length() > columns && joined.cells.back().isBlank())
            joined.cells.pop_back();
        const int length = std::max(joined.length(), neededLength);
        joined.cells.resize(length);

        int start = 0;
        do {
            int end = std::min(start + columns, length);
            if (end < length && joined.cells[end].isRightHalf())
                --end;
            for (Follower &follower : followers) {
                if (follower.offset >= start && follower.offset < end)
                    follower.after = { std::ssize(result), std::exchange(follower.offset, -1) - start };
            }
            if (end - start == length)
                result.push_back({ std::move(joined.cells) });
            else
                result.push_back({ { joined.cells.begin() + start, joined.cells.begin() + end }, end < length });
            start = end;
        } while (start < length);
    }
    lines = std::move(result);
}
