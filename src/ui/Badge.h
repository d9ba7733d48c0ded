#pragma once

#include "ui/DesignTokens.h"

#include <QWidget>

/// A short word on a pale ground of its own colour: an environment, a state, a count.
class Badge final : public QWidget {
    Q_OBJECT
public:
    Badge(const QString &text, DesignTokens::DynamicColor color, QWidget *parent = nullptr);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_text;
    DesignTokens::DynamicColor m_color;
};
