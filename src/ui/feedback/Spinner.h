#pragma once

#include "ui/look/DesignTokens.h"

#include <QBasicTimer>
#include <QWidget>

/// A turning arc for work of unknown length. It turns while it is shown.
class Spinner final : public QWidget {
    Q_OBJECT
public:
    explicit Spinner(int size = DesignTokens::Metric::icon,
                     DesignTokens::DynamicColor color = DesignTokens::Color::secondaryLabel, QWidget *parent = nullptr);

protected:
    void paintEvent(QPaintEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void timerEvent(QTimerEvent *event) override;

private:
    DesignTokens::DynamicColor m_color;
    QBasicTimer m_timer;
    int m_degrees = 0;
};
