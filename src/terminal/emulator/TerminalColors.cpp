#include "terminal/emulator/TerminalColors.h"

#include "ui/look/DesignTokens.h"

using namespace DesignTokens;

namespace {

using NamedColors = std::array<QRgb, 16>;

constexpr NamedColors lightAppearance {
    0xFF1D1C1A, 0xFFC02B26, 0xFF287A3F, 0xFF96690A, 0xFF1B66B5, 0xFF8E35A8, 0xFF0B7A86, 0xFFCFCABF,
    0xFF6B675F, 0xFFDB4039, 0xFF31964D, 0xFFE8AE00, 0xFF2F7FD6, 0xFFAB4FC6, 0xFF1495A3, 0xFFFFFFFF,
};
constexpr NamedColors darkAppearance {
    0xFF2C2C31, 0xFFE5655C, 0xFF52B574, 0xFFDDB443, 0xFF4F94DB, 0xFFB87FDA, 0xFF48B2BD, 0xFFCFCECB,
    0xFF7C7B83, 0xFFFF8A80, 0xFF7ADB9A, 0xFFF7D774, 0xFF83BEF7, 0xFFD7A6F2, 0xFF74D6E0, 0xFFFFFFFF,
};

/// As backgrounds, red to cyan are dark enough for the light letters that programs such as mc put on them, and light
/// enough for black ones.
constexpr NamedColors darkBackgrounds = [] {
    NamedColors colors = darkAppearance;
    std::copy_n(lightAppearance.begin() + 1, 6, colors.begin() + 1);
    return colors;
}();

/// After the sixteen named colours come a cube of 6 × 6 × 6 and 24 greys.
QRgb numberedColor(int number, const NamedColors &named)
{
    if (number < 16)
        return named[number];
    if (number >= 232) {
        const int grey = 8 + 10 * (number - 232);
        return qRgb(grey, grey, grey);
    }
    const auto level
        = [cube = number - 16](int stride) { return cube / stride % 6 ? 55 + 40 * (cube / stride % 6) : 0; };
    return qRgb(level(36), level(6), level(1));
}

QRgb resolve(quint32 color, const DynamicColor &standard, const NamedColors &namedInTheDark)
{
    if (color == TerminalColor::standard)
        return QColor(standard).rgb();
    if (!(color & TerminalColor::numbered))
        return 0xFF000000 | color;
    return numberedColor(color & 0xFF, DynamicColor::darkAppearance ? namedInTheDark : lightAppearance);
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
    : foreground(resolve(style.foreground, Color::label, darkAppearance)),
      background(resolve(style.background, Color::textBackground, darkBackgrounds))
{
    if (style.isReversed)
        std::swap(foreground, background);
    if (style.isFaint)
        foreground = mix(foreground, background, 40);
}

QRgb TerminalColors::text() const
{
    constexpr double leastContrast = 3.5;
    const double behind = brightness(background);
    const QRgb black = qRgb(0, 0, 0), white = qRgb(255, 255, 255);
    // Dark letters stay dark and light ones light, where that can be read.
    const bool isDark = brightness(foreground) < behind;
    const bool canStay = (isDark ? behind / brightness(black) : brightness(white) / behind) >= leastContrast;
    const QRgb farthest = isDark == canStay ? black : white;
    for (int percent = 0; percent < 100; percent += 10) {
        const QRgb color = mix(foreground, farthest, percent);
        const double contrast = brightness(color) / behind;
        if (std::max(contrast, 1 / contrast) >= leastContrast)
            return color;
    }
    return farthest;
}
