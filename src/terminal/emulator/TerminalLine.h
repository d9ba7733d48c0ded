#pragma once

#include <QString>
#include <vector>

/// A colour as a program names it. What it looks like depends on the appearance: see TerminalColors.h.
namespace TerminalColor {
inline constexpr quint32 standard = 0;
/// Plus one of the 256 numbers.
inline constexpr quint32 numbered = 1 << 24;
/// Plus 0xRRGGBB.
inline constexpr quint32 direct = 2 << 24;
}

struct TerminalStyle {
    quint64 foreground : 26 = TerminalColor::standard;
    quint64 background : 26 = TerminalColor::standard;
    quint64 isBold : 1 = false;
    quint64 isFaint : 1 = false;
    quint64 isItalic : 1 = false;
    quint64 isUnderlined : 1 = false;
    quint64 isStruckOut : 1 = false;
    quint64 isReversed : 1 = false;
    quint64 isConcealed : 1 = false;

    bool operator==(const TerminalStyle &) const = default;
};

/// Sixteen bytes, since the scroll-back holds a million of them.
struct TerminalCell {
    /// 0 in the cell that the right half of a wide character covers.
    quint64 character : 21 = ' ';
    quint64 firstMark : 21 = 0;
    quint64 secondMark : 21 = 0;
    quint64 isWide : 1 = false;
    TerminalStyle style;

    bool operator==(const TerminalCell &) const = default;
    bool isRightHalf() const { return character == 0; }
    bool isBlank() const { return character == ' ' && !firstMark; }

    void appendTo(QString &text) const
    {
        for (const char32_t codePoint : { char32_t(character), char32_t(firstMark), char32_t(secondMark) }) {
            if (codePoint)
                text += QStringView(QChar::fromUcs4(codePoint));
        }
    }
};

struct TerminalLine {
    /// Only as far as something was written.
    std::vector<TerminalCell> cells;
    /// The text goes on in the next line.
    bool wraps = false;

    int length() const { return int(cells.size()); }
    TerminalCell cell(int column) const { return column < length() ? cells[column] : TerminalCell(); }
};

/// A line keeps its number while it scrolls.
struct TerminalPosition {
    qint64 line = 0;
    int column = 0;

    auto operator<=>(const TerminalPosition &) const = default;
};
