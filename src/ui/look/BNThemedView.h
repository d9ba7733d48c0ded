#pragma once

#include "ui/look/DesignTokens.h"

#include <QWidget>

/// A ground in a colour that follows light and dark, with a hairline along the edges named: bars, footers, panels.
class BNThemedView : public QWidget {
    Q_OBJECT
public:
    explicit BNThemedView(DesignTokens::DynamicColor fillColor, Qt::Edges hairlines = {}, QWidget *parent = nullptr);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    DesignTokens::DynamicColor m_fillColor;
    Qt::Edges m_hairlines;
};
