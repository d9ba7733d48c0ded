#include "terminal/view/BoxDrawing.h"

#include <algorithm>

namespace {

enum Weight { none, light, heavy, doubled };

// From U+2500 on, the weights of the arms to the left, up, to the right and down. Dashes and diagonals are the font's.
constexpr char armTable[]
    = "1010 2020 0101 0202 0000 0000 0000 0000 0000 0000 0000 0000 0011 0021 0012 0022 "  // ─━│┃┄┅┆┇┈┉┊┋┌┍┎┏
      "1001 2001 1002 2002 0110 0120 0210 0220 1100 2100 1200 2200 0111 0121 0211 0112 "  // ┐┑┒┓└┕┖┗┘┙┚┛├┝┞┟
      "0212 0221 0122 0222 1101 2101 1201 1102 1202 2201 2102 2202 1011 2011 1021 2021 "  // ┠┡┢┣┤┥┦┧┨┩┪┫┬┭┮┯
      "1012 2012 1022 2022 1110 2110 1120 2120 1210 2210 1220 2220 1111 2111 1121 2121 "  // ┰┱┲┳┴┵┶┷┸┹┺┻┼┽┾┿
      "1211 1112 1212 2211 1221 2112 1122 2221 2122 2212 1222 2222 0000 0000 0000 0000 "  // ╀╁╂╃╄╅╆╇╈╉╊╋╌╍╎╏
      "3030 0303 0031 0013 0033 3001 1003 3003 0130 0310 0330 3100 1300 3300 0131 0313 "  // ═║╒╓╔╕╖╗╘╙╚╛╜╝╞╟
      "0333 3101 1303 3303 3031 1013 3033 3130 1310 3330 3131 1313 3333 0011 1001 1100 "  // ╠╡╢╣╤╥╦╧╨╩╪╫╬╭╮╯
      "0110 0000 0000 0000 1000 0100 0010 0001 2000 0200 0020 0002 1020 0102 2010 0201 "; // ╰╱╲╳╴╵╶╷╸╹╺╻╼╽╾╿

/// An arm from the cell's edge to `overshoot` pixels past its middle.
QRect arm(int direction, QSize cell, int thickness, int overshoot)
{
    const bool isVertical = direction % 2;
    const QSize size = isVertical ? cell.transposed() : cell;
    const int middle = (size.width() - 1) / 2;
    const int from = direction < 2 ? 0 : middle - overshoot;
    const int end = direction < 2 ? middle + overshoot + 1 : size.width();
    const int side = (size.height() - 1) / 2 - thickness / 2;
    return isVertical ? QRect(side, from, thickness, end - from) : QRect(from, side, end - from, thickness);
}

QRegion lineShape(int index, QSize cell)
{
    const auto weight = [index](int direction) { return Weight(armTable[index * 5 + direction % 4] - '0'); };
    QRegion doubleLines, gaps, singleLines;
    for (int direction = 0; direction < 4; ++direction) {
        const Weight across = std::max(weight(direction + 1), weight(direction + 3));
        const int overshoot = across >= heavy;
        if (weight(direction) == doubled) {
            doubleLines += arm(direction, cell, 3, overshoot);
            gaps += arm(direction, cell, 1, 0);
        } else if (weight(direction) != none) {
            singleLines += arm(direction, cell, weight(direction) == heavy ? 3 : 1, overshoot);
        }
    }
    return doubleLines - gaps + singleLines;
}

QRegion blockShape(char32_t character, QSize cell)
{
    const auto eighths = [cell](int left, int top, int right, int bottom) {
        const auto corner
            = [cell](int x, int y) { return QPoint((cell.width() * x + 4) / 8, (cell.height() * y + 4) / 8); };
        return QRegion(QRect(corner(left, top), corner(right, bottom) - QPoint(1, 1)));
    };
    if (character == U'▀')
        return eighths(0, 0, 8, 4);
    if (character <= U'█')
        return eighths(0, U'█' - character, 8, 8);
    if (character <= U'▏')
        return eighths(0, 0, U'▐' - character, 8);
    if (character == U'▐')
        return eighths(4, 0, 8, 8);
    if (character == U'▔')
        return eighths(0, 0, 8, 1);
    if (character == U'▕')
        return eighths(7, 0, 8, 8);
    if (character < U'▖') // the shades
        return {};

    constexpr int quarters[] { 0b0100, 0b1000, 0b0001, 0b1101, 0b1001, 0b0111, 0b1011, 0b0010, 0b0110, 0b1110 };
    QRegion shape;
    for (int quarter = 0; quarter < 4; ++quarter) {
        const int left = quarter % 2 * 4, top = quarter / 2 * 4;
        if (quarters[character - U'▖'] >> quarter & 1)
            shape += eighths(left, top, left + 4, top + 4);
    }
    return shape;
}

}

QRegion boxDrawingShape(char32_t character, QSize cell)
{
    if (character < U'─' || character > U'▟')
        return {};
    return character < U'▀' ? lineShape(character - U'─', cell) : blockShape(character, cell);
}
