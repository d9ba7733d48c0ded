#pragma once

#include "ui/look/DesignTokens.h"

#include <QWidget>

/// A ground with round corners and a hairline around it. Its user gives it a layout.
class Card : public QWidget {
    Q_OBJECT
public:
    explicit Card(DesignTokens::DynamicColor fill = DesignTokens::Color::surface,
                  DesignTokens::DynamicColor border = DesignTokens::Color::separator, QWidget *parent = nullptr);

    void setColors(DesignTokens::DynamicColor fill, DesignTokens::DynamicColor border);
    void setRadius(int radius);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    DesignTokens::DynamicColor m_fill;
    DesignTokens::DynamicColor m_border;
    int m_radius = DesignTokens::Metric::cardRadius;
};
