#include "ui/controls/SegmentedPicker.h"

#include "ui/look/Look.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QHelpEvent>
#include <QKeyEvent>
#include <QPainter>
#include <QToolTip>

using namespace DesignTokens;

SegmentedPicker::SegmentedPicker(const QStringList &labels, QWidget *parent) : QWidget(parent)
{
    describeForReaders(this,
                       { .role = QAccessible::Grouping,
                         .partCount = [this] { return int(m_segments.size()); },
                         .part = [this](int index) { return partAt(index); },
                         .pressPart = [this](int index) { pick(index); } });
    setFocusPolicy(Qt::TabFocus);
    setMouseTracking(true);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setSegments(labels);
}

void SegmentedPicker::setSegments(const QStringList &labels)
{
    m_segments.clear();
    for (const QString &label : labels)
        m_segments.append({ label });
    layOutSegments();
}

void SegmentedPicker::setSegmentIcon(int segment, const QIcon &icon)
{
    m_segments[segment].icon = icon;
    layOutSegments();
}

void SegmentedPicker::setSegmentToolTip(int segment, const QString &text) { m_segments[segment].toolTip = text; }

void SegmentedPicker::setMomentary(bool momentary)
{
    m_momentary = momentary;
    update();
}

void SegmentedPicker::setCurrentIndex(int index)
{
    m_current = index;
    update();
}

void SegmentedPicker::layOutSegments()
{
    const QFontMetrics font(Font::smallMedium()); // once, as a script can have 60,000 results
    int right = 2;
    for (Segment &segment : m_segments) {
        const int text = segment.label.isEmpty() ? 0 : font.horizontalAdvance(segment.label);
        const int icon = segment.icon.isNull() ? 0 : Metric::icon + (text ? 6 : 0);
        segment.left = right;
        segment.width = text + icon + 2 * Metric::controlPadding;
        right += segment.width;
    }
    updateGeometry();
    update();
}

QSize SegmentedPicker::sizeHint() const
{
    const int width = m_segments.isEmpty() ? 4 : m_segments.last().left + m_segments.last().width + 2;
    return { width, property("small").toBool() ? Metric::smallControlHeight : Metric::controlHeight };
}

QRect SegmentedPicker::rectOf(int index) const
{
    return { m_segments.at(index).left, 2, m_segments.at(index).width, height() - 4 };
}

int SegmentedPicker::segmentAt(const QPoint &position) const
{
    for (int i = 0; i < m_segments.size(); ++i) {
        if (rectOf(i).contains(position))
            return i;
    }
    return -1;
}

AccessiblePart SegmentedPicker::partAt(int index) const
{
    const Segment &segment = m_segments.at(index);
    return { .name = segment.label.isEmpty() ? segment.toolTip : segment.label,
             .description = segment.label.isEmpty() ? QString() : segment.toolTip,
             .place = rectOf(index),
             .role = m_momentary ? QAccessible::PushButton : QAccessible::RadioButton,
             .isSelected = index == m_current };
}

void SegmentedPicker::paintEvent(QPaintEvent *event)
{
    QPainter painter(this);
    painter.setFont(Font::smallMedium());
    Look::drawPanel(painter, rect(), m_momentary ? Color::controlFace : Color::hover,
                    m_momentary ? QColor(Color::controlBorder) : QColor(Qt::transparent), Metric::controlRadius);
    const bool showsFocus = hasFocus() && m_reachedByKeyboard;
    for (int i = 0; i < m_segments.size(); ++i) {
        const Segment &segment = m_segments.at(i);
        const QRect rect = rectOf(i);
        if (!rect.intersects(event->rect()))
            continue;
        const bool chosen = !m_momentary && i == m_current;
        if (chosen)
            Look::drawPanel(painter, rect, Color::controlFace, Color::controlBorder, Metric::controlRadius - 1);
        else if (i == m_hovered || (m_momentary && showsFocus && i == m_current))
            Look::drawPanel(painter, rect, i == m_pressed ? Color::pressed : Color::hover, Qt::transparent,
                            Metric::controlRadius - 2);
        if (i > 0 && (m_momentary || (i != m_current && i - 1 != m_current)))
            painter.fillRect(QRect(rect.left(), rect.top() + 5, 1, rect.height() - 10), Color::separator);

        QRect content = rect.adjusted(Metric::controlPadding, 0, -Metric::controlPadding, 0);
        if (!segment.icon.isNull()) {
            segment.icon.paint(&painter, QRect(content.left(), content.top(), Metric::icon, content.height()),
                               Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
            content.setLeft(content.left() + Metric::icon + 6);
        }
        painter.setPen(!isEnabled()                ? Color::quaternaryLabel
                           : chosen || m_momentary ? Color::label
                                                   : Color::secondaryLabel);
        painter.drawText(content, Qt::AlignVCenter | Qt::AlignLeft | Qt::TextSingleLine, segment.label);
    }
    if (showsFocus) {
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(QColor(Color::accent), 2));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(QRectF(rect()).adjusted(1, 1, -1, -1), Metric::controlRadius - 1,
                                Metric::controlRadius - 1);
    }
}

bool SegmentedPicker::event(QEvent *event)
{
    if (event->type() == QEvent::ToolTip) {
        const auto *help = static_cast<QHelpEvent *>(event);
        const int index = segmentAt(help->pos());
        QToolTip::showText(help->globalPos(), index < 0 ? QString() : m_segments.at(index).toolTip, this);
        return true;
    }
    return QWidget::event(event);
}

void SegmentedPicker::pick(int index)
{
    if (index < 0 || index >= m_segments.size())
        return;
    if (!m_momentary)
        setCurrentIndex(index);
    emit picked(index);
}

void SegmentedPicker::moveBy(int step)
{
    const int index = m_current + step;
    if (index < 0 || index >= m_segments.size())
        return;
    m_momentary ? setCurrentIndex(index) : pick(index);
    readPart(this, m_current);
}

void SegmentedPicker::mousePressEvent(QMouseEvent *event)
{
    m_pressed = segmentAt(event->pos());
    update();
}

void SegmentedPicker::mouseReleaseEvent(QMouseEvent *event)
{
    const int pressed = std::exchange(m_pressed, -1);
    update();
    if (pressed == segmentAt(event->pos()))
        pick(pressed);
}

void SegmentedPicker::mouseMoveEvent(QMouseEvent *event)
{
    m_hovered = segmentAt(event->pos());
    update();
}

void SegmentedPicker::leaveEvent(QEvent *)
{
    m_hovered = -1;
    update();
}

void SegmentedPicker::keyPressEvent(QKeyEvent *event)
{
    switch (event->key()) {
    case Qt::Key_Left: return moveBy(-1);
    case Qt::Key_Right: return moveBy(1);
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Space:
        if (m_momentary)
            return pick(m_current);
        [[fallthrough]];
    default: QWidget::keyPressEvent(event);
    }
}

void SegmentedPicker::focusInEvent(QFocusEvent *event)
{
    m_reachedByKeyboard = event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason;
    QWidget::focusInEvent(event);
}
