#include "ui/feedback/ProgressBarView.h"

#include "ui/look/DesignTokens.h"

#include <QPainter>

using namespace DesignTokens;

static constexpr double barWidth = 0.3; // of the view's

ProgressBarView::ProgressBarView(QWidget *parent) : QWidget(parent)
{
    setFixedHeight(2);
    setAttribute(Qt::WA_OpaquePaintEvent);
    m_slide.setStartValue(-barWidth);
    m_slide.setEndValue(1.0);
    m_slide.setDuration(1200);
    m_slide.setLoopCount(-1);
    m_slide.setEasingCurve(QEasingCurve::InOutQuad);
    connect(&m_slide, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    hide();
}

void ProgressBarView::startAnimating()
{
    m_slide.stop();
    m_slide.start();
    show();
}

void ProgressBarView::stopAnimating()
{
    m_slide.stop();
    hide();
}

void ProgressBarView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.fillRect(rect(), Color::separator);
    painter.fillRect(QRectF(m_slide.currentValue().toDouble() * width(), 0, barWidth * width(), height()),
                     QColor(Color::accent));
}
