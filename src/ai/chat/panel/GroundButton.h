#pragma once

#include "ui/look/DesignTokens.h"

#include <QAbstractButton>

/// A button that is only a rounded ground; it shows its icon, or what stands in its layout.
class GroundButton final : public QAbstractButton {
    Q_OBJECT
public:
    GroundButton(const QString &accessibleName, DesignTokens::DynamicColor fill,
                 DesignTokens::DynamicColor border = DesignTokens::Color::clear,
                 int radius = DesignTokens::Metric::controlRadius);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    DesignTokens::DynamicColor m_fill;
    DesignTokens::DynamicColor m_border;
    int m_radius;
};
