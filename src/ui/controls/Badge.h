#pragma once

#include "ui/look/DesignTokens.h"

#include <QWidget>

/// A short word on a pale ground of its own colour: an environment, a state, a count.
class Badge final : public QWidget {
    Q_OBJECT
public:
    Badge(const QString &text, DesignTokens::DynamicColor color, QWidget *parent = nullptr);
    QSize sizeHint() const override { return sizeFor(m_text); }

    // For delegates: the same badge without a widget.
    static QSize sizeFor(const QString &text);
    static void draw(QPainter &painter, const QRect &rect, const QString &text, DesignTokens::DynamicColor color);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_text;
    DesignTokens::DynamicColor m_color;
};
