#include "ui/DesignTokens.h"

#include <QStringList>

namespace DesignTokens {

DynamicColor::operator QColor() const
{
    QColor color = QColor::fromRgb(darkAppearance ? m_dark : m_light);
    color.setAlphaF(darkAppearance ? m_darkAlpha : m_lightAlpha);
    return color;
}

namespace Font {

QFont system(int size, QFont::Weight weight)
{
    QFont font;
    font.setFamilies({ "Inter", "Cantarell", "Noto Sans", "DejaVu Sans" }); // the first that is installed
    font.setPixelSize(size);
    font.setWeight(weight);
    return font;
}

QFont monospaced(int size, QFont::Weight weight)
{
    QFont font;
    font.setFamilies({ "JetBrains Mono", "Hack", "DejaVu Sans Mono", "monospace" });
    font.setStyleHint(QFont::Monospace);
    // Without shaping "!=" stays two characters instead of becoming one sign: data is shown as it is.
    font.setStyleStrategy(QFont::PreferNoShaping);
    font.setPixelSize(size);
    font.setWeight(weight);
    return font;
}

QFont caption() { return system(11); }
QFont body() { return system(13); }
QFont bodyMedium() { return system(13, QFont::Medium); }
QFont bodyLarge() { return system(14); }
QFont headerSemibold() { return system(12, QFont::DemiBold); }
QFont title() { return system(16, QFont::Medium); }
QFont monoSmall() { return monospaced(12); }
QFont code() { return monospaced(13); }
QFont editor() { return monospaced(14); }

}

}
