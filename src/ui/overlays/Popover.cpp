#include "ui/overlays/Popover.h"

#include "ui/Commands.h"
#include "ui/FocusOrder.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QScreen>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

constexpr int shadow = Look::shadowExtent;
constexpr int arrowHeight = 8;
constexpr int margin = shadow + arrowHeight;

bool isOnWayland() { return QGuiApplication::platformName().startsWith("wayland"); }

/// Wayland does not tell where on the screen a window lies, so only the window itself is sure to be in sight.
QRect roomAround(const QWidget *widget)
{
    while (widget->parentWidget() && widget->windowType() != Qt::Window)
        widget = widget->parentWidget();
    return isOnWayland() ? widget->geometry() : widget->screen()->availableGeometry();
}

}

Popover::Popover(QWidget *content, Kind kind, QWidget *parent)
    : QWidget(parent,
              (kind == Kind::Arrow ? Qt::Popup : Qt::ToolTip) | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint),
      m_kind(kind)
{
    setAttribute(Qt::WA_ShowWithoutActivating, kind == Kind::List);
    setAttribute(Qt::WA_TranslucentBackground, Look::canBlendWindows());
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(margin, margin, margin, margin);
    layout->addWidget(content);
    // A popup keeps the keys of the menus from its window.
    for (const Command command : { Command::commandPalette, Command::settings, Command::quit })
        addAction(commandAction(command));
}

void Popover::showAt(const QWidget *widget, const QRect &place)
{
    const QPoint anchor = widget->mapToGlobal(QPoint(place.center().x(), place.bottom() + 1));
    const QRect room = roomAround(widget);
    ensurePolished();
    layout()->activate();
    resize(sizeHint().boundedTo(room.size()));
    m_above = anchor.y() + height() - shadow > room.bottom();
    const int wanted = m_kind == Kind::Arrow ? anchor.x() - width() / 2 : anchor.x() - margin;
    const int left = qBound(room.left() - shadow, wanted, room.right() + shadow - width());
    const int distance = m_kind == Kind::Arrow ? shadow : margin - 4;
    const int top = m_above ? anchor.y() - place.height() - height() + distance : anchor.y() - distance;
    m_arrowX = qBound(margin + 16, anchor.x() - left, width() - margin - 16);
    // With room on neither side it covers the place rather than leave the screen.
    const QPoint corner(left, qMax(top, room.top() - shadow));
    if (isVisible() && corner != pos() && isOnWayland()) { // there an open one cannot be moved
        const QSignalBlocker notClosed(this);
        hide();
    }
    move(corner);
    show();
}

int Popover::tallestContentAt(const QWidget *widget, const QRect &place)
{
    const QRect room = roomAround(widget);
    const int top = widget->mapToGlobal(place.topLeft()).y();
    return qMax(top - room.top(), room.bottom() - top - place.height()) - 2 * margin + shadow;
}

void Popover::resizeEvent(QResizeEvent *)
{
    if (!Look::canBlendWindows())
        setMask(rect().adjusted(margin - 1, margin - 1, 1 - margin, 1 - margin));
}

void Popover::hideEvent(QHideEvent *event)
{
    QWidget::hideEvent(event);
    emit closed();
}

bool Popover::focusNextPrevChild(bool next) { return moveFocusInLayoutOrder(this, next); }

void Popover::keyPressEvent(QKeyEvent *event)
{
    if (pressFocusedButton(this, *event))
        return;
    const QList<QPushButton *> buttons = findChildren<QPushButton *>();
    const auto button = std::ranges::find_if(buttons, &QPushButton::isDefault);
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isReturn && button != buttons.end())
        (*button)->click();
    else
        QWidget::keyPressEvent(event);
}

void Popover::paintEvent(QPaintEvent *)
{
    const QRectF panel = QRectF(rect()).adjusted(margin - 0.5, margin - 0.5, -margin + 0.5, -margin + 0.5);
    QPainterPath outline;
    const qreal radius = Look::windowRadius(m_kind == Kind::Arrow ? Metric::panelRadius : Metric::panelRadius - 2);
    outline.addRoundedRect(panel, radius, radius);
    if (m_kind == Kind::Arrow && Look::canBlendWindows()) {
        const qreal base
            = m_above ? panel.bottom() - 1 : panel.top() + 1; // inside the panel, so that no line divides them
        const qreal tip = m_above ? panel.bottom() + arrowHeight : panel.top() - arrowHeight;
        QPainterPath arrow;
        arrow.addPolygon(QPolygonF { { m_arrowX - 9.0, base }, { double(m_arrowX), tip }, { m_arrowX + 9.0, base } });
        arrow.closeSubpath();
        outline = outline.united(arrow);
    }

    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    Look::drawShadow(painter, panel, radius);
    painter.setPen(QPen(QColor(Color::panelBorder), 1));
    painter.setBrush(QColor(Color::popoverBackground));
    painter.drawPath(outline);
}

void closePopups()
{
    while (QWidget *popup = QApplication::activePopupWidget()) {
        if (!popup->close())
            break;
    }
}
