#include "inspectors/map/MapView.h"

#include "inspectors/ZoomButtons.h"
#include "inspectors/map/MapDrawing.h"
#include "ui/look/DesignTokens.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QElapsedTimer>
#include <QPainter>
#include <QWheelEvent>

using namespace DesignTokens;

MapView::MapView(MapShapes shapes, QWidget *parent)
    : QWidget(parent),
      m_shapes(std::move(shapes)),
      m_bounds(m_shapes.bounds().value())
{
    describeForReaders(this, { .role = QAccessible::Graphic });
    setAccessibleName("Map");
    setCursor(Qt::OpenHandCursor);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    m_pause.setSingleShot(true);
    m_pause.setInterval(120);
    connect(&m_pause, &QTimer::timeout, this, &MapView::discardPicture);
}

void MapView::fit()
{
    m_viewport = MapViewport::fitting(m_bounds, m_shapes.isGeographic, size());
    discardPicture();
}

void MapView::zoomBy(double factor) { zoomAt(QRectF(rect()).center(), factor); }

void MapView::zoomAt(const QPointF &pixel, double factor)
{
    const double smallestScale = m_shapes.isGeographic ? MapViewport::fitting(wholeGlobe, true, size()).scale
                                                       : MapViewport::fitting(m_bounds, false, size()).scale / 1000;
    const QPointF position = m_viewport.toMap(pixel);
    m_viewport.setScale(std::max(m_viewport.scale * factor, smallestScale));
    m_viewport.pin(position, pixel);
    showMovedMap();
}

void MapView::showMovedMap()
{
    if (m_isSlowToDraw)
        m_pause.start();
    else
        m_picture = {};
    update();
}

void MapView::discardPicture()
{
    m_picture = {};
    update();
}

void MapView::drawPicture()
{
    QElapsedTimer timer;
    timer.start();
    m_picture = QPixmap(size() * devicePixelRatio());
    m_picture.setDevicePixelRatio(devicePixelRatio());
    m_pictureArea = m_viewport.visibleArea();
    QPainter painter(&m_picture);
    drawMap(painter, m_shapes, m_viewport);
    constexpr int frameMilliseconds = 16;
    m_isSlowToDraw = timer.hasExpired(frameMilliseconds);
}

void MapView::paintEvent(QPaintEvent *)
{
    if (m_picture.isNull())
        drawPicture();
    QPainter painter(this);
    painter.fillRect(rect(), QColor(Color::windowBackground));
    painter.drawPixmap(m_viewport.toView(m_pictureArea).toRect(), m_picture);
    painter.setPen(Color::separator);
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

void MapView::resizeEvent(QResizeEvent *) { fit(); }

void MapView::changeEvent(QEvent *event)
{
    if (event->type() == QEvent::PaletteChange)
        discardPicture();
    QWidget::changeEvent(event);
}

void MapView::wheelEvent(QWheelEvent *event) { zoomAt(event->position(), zoomFactorOf(*event)); }

void MapView::mousePressEvent(QMouseEvent *event) { m_grabbedPosition = m_viewport.toMap(event->position()); }

void MapView::mouseMoveEvent(QMouseEvent *event)
{
    m_viewport.pin(m_grabbedPosition, event->position());
    showMovedMap();
}
