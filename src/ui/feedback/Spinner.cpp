#include "ui/feedback/Spinner.h"

#include <QPainter>

using namespace DesignTokens;

Spinner::Spinner(int size, DynamicColor color, QWidget *parent) : QWidget(parent), m_color(color)
{
    setFixedSize(size, size);
    setAccessibleName("In progress");
}

void Spinner::paintEvent(QPaintEvent *)
{
    constexpr int stepsPerDegree = 16;
    const qreal line = std::max(1.5, width() / 10.0);
    const QRectF ring = QRectF(rect()).adjusted(line, line, -line, -line);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(QColor(m_color.withAlpha(0.2)), line));
    painter.drawEllipse(ring);
    painter.setPen(QPen(QColor(m_color), line, Qt::SolidLine, Qt::RoundCap));
    painter.drawArc(ring, -m_degrees * stepsPerDegree, 100 * stepsPerDegree);
}

void Spinner::showEvent(QShowEvent *) { m_timer.start(33, this); }

void Spinner::hideEvent(QHideEvent *) { m_timer.stop(); }

void Spinner::timerEvent(QTimerEvent *)
{
    m_degrees = (m_degrees + 12) % 360;
    update();
}
