#include "ui/look/DesignTokens.h"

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

QFont footnote() { return system(10); }
QFont footnoteMedium() { return system(10, QFont::Medium); }
QFont footnoteSemibold() { return system(10, QFont::DemiBold); }
QFont caption() { return system(11); }
QFont captionMedium() { return system(11, QFont::Medium); }
QFont captionSemibold() { return system(11, QFont::DemiBold); }
QFont small() { return system(12); }
QFont smallMedium() { return system(12, QFont::Medium); }
QFont body() { return system(13); }
QFont bodyMedium() { return system(13, QFont::Medium); }
QFont bodySemibold() { return system(13, QFont::DemiBold); }
QFont bodyLarge() { return system(14); }
QFont headline() { return system(14, QFont::DemiBold); }
QFont headerSemibold() { return system(12, QFont::DemiBold); }
QFont title() { return system(16, QFont::Medium); }
QFont monoCaption() { return monospaced(11); }
QFont monoSmall() { return monospaced(12); }
QFont code() { return monospaced(13); }

}

}
