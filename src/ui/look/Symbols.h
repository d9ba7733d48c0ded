#pragma once

#include "ui/look/DesignTokens.h"

#include <QIcon>
#include <QWidget>

/// An icon by its name in symbols.txt, sharp at every scale. It takes its colour when it is painted and so
/// follows light and dark; in a disabled control it turns pale by itself.
QIcon symbol(const QString &name, DesignTokens::DynamicColor color = DesignTokens::Color::secondaryLabel);

/// For delegates and own painting: the same symbol, centred in the rectangle.
void drawSymbol(QPainter &painter, const QRect &rect, const QString &name, const QColor &color,
                int size = DesignTokens::Metric::icon);

/// A symbol that stands in a layout. (A QLabel with a pixmap would keep the colour of the old appearance.)
class SymbolView final : public QWidget {
    Q_OBJECT
public:
    SymbolView(QString name, DesignTokens::DynamicColor color, int size = DesignTokens::Metric::icon,
               QWidget *parent = nullptr);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_name;
    DesignTokens::DynamicColor m_color;
};
