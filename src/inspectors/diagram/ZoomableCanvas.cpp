#include "inspectors/diagram/ZoomableCanvas.h"

#include "inspectors/ZoomButtons.h"
#include "ui/look/DesignTokens.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QApplication>
#include <QScrollBar>
#include <QWheelEvent>

namespace {
constexpr double smallestZoom = 0.1;
constexpr double largestZoom = 3;
constexpr double fitMargin = 24;
/// So much of the content stays in view however far it is dragged.
constexpr double keptInView = 48;
}

ZoomableCanvas::ZoomableCanvas(QWidget *parent) : QGraphicsView(parent)
{
    describeForReaders(this, { .role = QAccessible::Graphic });
    setAccessibleName("Diagram");
    setScene(new QGraphicsScene(this));
    setFrameShape(QFrame::NoFrame);
    setRenderHint(QPainter::Antialiasing);
    setDragMode(ScrollHandDrag);
    setTransformationAnchor(NoAnchor);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    for (QScrollBar *bar : { horizontalScrollBar(), verticalScrollBar() })
        connect(bar, &QScrollBar::valueChanged, this, [this] { m_staysFitted = false; });
}

void ZoomableCanvas::fit()
{
    m_content = scene()->itemsBoundingRect();
    const QSizeF room = QSizeF(viewport()->size()) - QSizeF(2 * fitMargin, 2 * fitMargin);
    const double fitting
        = m_content.isEmpty() ? 1 : std::min(room.width() / m_content.width(), room.height() / m_content.height());
    place(m_content.center(), middle(), std::clamp(fitting, smallestZoom, 1.0));
    m_staysFitted = true;
}

void ZoomableCanvas::zoomBy(double factor) { zoomAt(middle(), factor); }

void ZoomableCanvas::zoomAt(const QPointF &position, double factor)
{
    place(viewportTransform().inverted().map(position), position,
          std::clamp(zoom() * factor, smallestZoom, largestZoom));
    m_staysFitted = false;
}

void ZoomableCanvas::place(const QPointF &scenePoint, const QPointF &position, double zoom)
{
    const QSizeF slack = (QSizeF(viewport()->size()) - QSizeF(keptInView, keptInView)) / zoom;
    setTransform(QTransform::fromScale(zoom, zoom));
    setSceneRect(m_content.adjusted(-slack.width(), -slack.height(), slack.width(), slack.height()));
    const QPoint scroll = (scenePoint * zoom - position).toPoint();
    horizontalScrollBar()->setValue(scroll.x());
    verticalScrollBar()->setValue(scroll.y());
}

void ZoomableCanvas::drawBackground(QPainter *painter, const QRectF &rect)
{
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing, false);
    painter->fillRect(rect, QColor(DesignTokens::Color::windowBackground));
    painter->restore();
}

void ZoomableCanvas::resizeEvent(QResizeEvent *event)
{
    const bool staysFitted = m_staysFitted;
    QGraphicsView::resizeEvent(event);
    if (staysFitted)
        fit();
    else
        zoomBy(1);
}

void ZoomableCanvas::wheelEvent(QWheelEvent *event)
{
    if (event->modifiers() & Qt::ControlModifier)
        zoomAt(event->position(), zoomFactorOf(*event));
    else
        QGraphicsView::wheelEvent(event);
}

void ZoomableCanvas::mousePressEvent(QMouseEvent *event)
{
    m_pressPosition = event->pos();
    QGraphicsView::mousePressEvent(event);
}

void ZoomableCanvas::mouseReleaseEvent(QMouseEvent *event)
{
    QGraphicsView::mouseReleaseEvent(event);
    if (event->button() == Qt::LeftButton
        && (event->pos() - m_pressPosition).manhattanLength() < QApplication::startDragDistance())
        emit clicked(mapToScene(event->pos()));
}
