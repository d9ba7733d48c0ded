#include "terminal/emulator/TerminalColors.h"

#include "ui/DesignTokens.h"

using namespace DesignTokens;

namespace {

constexpr DynamicColor namedColors[16] {
    { 0x1D1C1A, 0x2C2C31 }, { 0xC02B26, 0xE5655C }, { 0x287A3F, 0x52B574 }, { 0x96690A, 0xDDB443 },
    { 0x1B66B5, 0x4F94DB }, { 0x8E35A8, 0xB87FDA }, { 0x0B7A86, 0x48B2BD }, { 0xCFCABF, 0xCFCECB },
    { 0x6B675F, 0x7C7B83 }, { 0xDB4039, 0xFF8A80 }, { 0x31964D, 0x7ADB9A }, { 0xE8AE00, 0xF7D774 },
    { 0x2F7FD6, 0x83BEF7 }, { 0xAB4FC6, 0xD7A6F2 }, { 0x1495A3, 0x74D6E0 }, { 0xFFFFFF, 0xFFFFFF },
};

/// After the sixteen named colours come a cube of 6 × 6 × 6 and 24 greys.
QRgb numberedColor(int number)
{
    if (number < 16)
        return QColor(namedColors[number]).rgb();
    if (number >= 232) {
        const int grey = 8 + 10 * (number - 232);
        return qRgb(grey, grey, grey);
    }
    const auto level
        = [cube = number - 16](int stride) { return cube / stride % 6 ? 55 + 40 * (cube / stride % 6) : 0; };
    return qRgb(level(36), level(6), level(1));
}

QRgb resolve(quint32 color, const DynamicColor &standard)
{
    if (color == TerminalColor::standard)
        return QColor(standard).rgb();
    return color & TerminalColor::numbered ? numberedColor(color & 0xFF) : 0xFF000000 | color;
}

QRgb mix(QRgb from, QRgb to, int percent)
{
    const auto channel = [=](int (*of)(QRgb)) { return of(from) + (of(to) - of(from)) * percent / 100; };
    return qRgb(channel(qRed), channel(qGreen), channel(qBlue));
}

/// The brightness whose ratios are contrasts, with squares for the screen's curve.
double brightness(QRgb color)
{
    const auto linear = [](int channel) { return channel * channel / 65025.0; };
    return 0.05 + 0.2126 * linear(qRed(color)) + 0.7152 * linear(qGreen(color)) + 0.0722 * linear(qBlue(color));
}

}

TerminalColors::TerminalColors(const TerminalStyle &style)
    : foreground(resolve(style.foreground, Color::label)),
      background(resolve(style.background, Color::textBackground))
{
    if (style.isReversed)
        std::swap(foreground, background);
    if (style.isFaint)
        foreground = mix(foreground, background, 40);
}

QRgb TerminalColors::text() const
{
    constexpr double leastContrast = 4;
    const double behind = brightness(background);
    const QRgb farthest = behind > 0.27 ? qRgb(0, 0, 0) : qRgb(255, 255, 255);
    for (int percent = 0; percent < 100; percent += 10) {
        const QRgb color = mix(foreground, farthest, percent);
        const double contrast = brightness(color) / behind;
        if (std::max(contrast, 1 / contrast) >= leastContrast)
            return color;
    }
    return farthest;
}
