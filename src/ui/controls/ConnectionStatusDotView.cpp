#include "ui/controls/ConnectionStatusDotView.h"

#include "ui/Labels.h"

#include <QPainter>

using namespace DesignTokens;

static constexpr int leadingSpace = 12;
static constexpr int trailingSpace = 4;
static constexpr int dotSize = 8;

DynamicColor displayColor(ConnectionEnvironment environment)
{
    switch (environment) {
    case ConnectionEnvironment::production: return Color::systemRed;
    case ConnectionEnvironment::staging: return Color::systemOrange;
    case ConnectionEnvironment::development: return Color::systemGreen;
    case ConnectionEnvironment::local:
    case ConnectionEnvironment::custom: break;
    }
    return Color::systemBlue;
}

ConnectionStatusDotView::ConnectionStatusDotView(QWidget *parent) : QWidget(parent)
{
    setFont(Font::caption());
    m_pulse.setKeyValues({ { 0, 1.0 }, { 0.5, 0.3 }, { 1, 1.0 } });
    m_pulse.setDuration(1600);
    m_pulse.setLoopCount(-1);
    connect(&m_pulse, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    setState(State::disconnected, "Not connected", Color::tertiaryLabel);
}

void ConnectionStatusDotView::setState(State state, const QString &text, std::optional<DynamicColor> color,
                                       const QString &toolTip)
{
    m_color = color;
    setAccessibleName(state == State::connecting ? "Connecting..." : text);
    setToolTip(plainToolTip(toolTip.isEmpty() ? text : toolTip));
    m_pulse.stop();
    if (state == State::connecting)
        m_pulse.start();
    updateGeometry();
    update();
}

int ConnectionStatusDotView::textStart() const { return leadingSpace + (m_color ? dotSize + 6 : 0); }

QSize ConnectionStatusDotView::sizeHint() const
{
    return { textStart() + fontMetrics().horizontalAdvance(accessibleName()) + 1 + trailingSpace,
             Metric::smallControlHeight };
}

void ConnectionStatusDotView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const QRect label = rect().adjusted(textStart(), 0, -trailingSpace, 0);
    painter.setPen(Color::secondaryLabel);
    painter.drawText(label, Qt::AlignVCenter | Qt::TextSingleLine,
                     fontMetrics().elidedText(accessibleName(), Qt::ElideRight, label.width()));
    if (!m_color)
        return;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(m_pulse.state() == QAbstractAnimation::Running ? m_pulse.currentValue().toDouble() : 1);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(*m_color));
    painter.drawEllipse(QRect(leadingSpace, (height() - dotSize) / 2, dotSize, dotSize));
}
