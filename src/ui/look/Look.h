#pragma once

#include "ui/look/DesignTokens.h"

#include <QProxyStyle>

/// The one style of the application: Fusion's behaviour with its own drawing, in the colours and measures of
/// DesignTokens. A view uses plain Qt controls and gets the look without doing anything.
///
/// A QGroupBox is a card with its title above. Small wishes of a single control are properties, set before it is shown:
///   button->setDefault(true)               the filled button of a sheet
///   button->setProperty("danger", true)    filled in red; never the default as well
///   button->setFlat(true)                  only text or symbol until the pointer is over it
///   control->setProperty("small", true)    24 instead of 28 high
///   field->setProperty("invalid", true)    red border; call update() after a change
class Look final : public QProxyStyle {
    Q_OBJECT
public:
    enum class Appearance { Light, Dark };

    /// Sets style, palette and font on the first call; later calls switch the appearance of everything on screen.
    static void apply(Appearance appearance);

    /// A rectangle with round corners whose one-pixel border lies exactly on the pixels.
    static void drawPanel(QPainter &painter, const QRectF &rect, const QColor &fill, const QColor &border,
                          qreal radius);

    /// The soft shadow of what floats over the window; it needs shadowExtent pixels around the panel.
    static void drawShadow(QPainter &painter, const QRectF &panel, qreal radius);
    static constexpr int shadowExtent = 18;

    /// False on the rare X11 desktop without a compositor: there windows have neither round corners nor shadows.
    static bool canBlendWindows();
    /// A window that cannot be blended has square corners, and its border must follow them.
    static qreal windowRadius(qreal wanted) { return canBlendWindows() ? wanted : 0.5; }

    void polish(QWidget *widget) override;
    using QProxyStyle::polish;
    QPalette standardPalette() const override;
    QIcon standardIcon(StandardPixmap icon, const QStyleOption *option, const QWidget *widget) const override;
    int pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const override;
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                  QStyleHintReturn *data) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &size,
                           const QWidget *widget) const override;
    QRect subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                         const QWidget *widget) const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                       const QWidget *widget) const override;
    void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
                     const QWidget *widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                            const QWidget *widget) const override;

private:
    Look();

    static constexpr int arrowWidth = 24;      // of combo and spin boxes
    static constexpr int comboMenuInset = 5;   // left and right of the items in the menu of a combo box
    static constexpr int cardTitleHeight = 26; // of a group box, with the space below it
};
