#pragma once

#include "inspectors/map/MapShapes.h"
#include "inspectors/map/MapViewport.h"

#include <QTimer>
#include <QWidget>

/// Shows shapes on the world or on a plain grid. The wheel zooms at the pointer, dragging moves.
class MapView final : public QWidget {
    Q_OBJECT
public:
    /// There is at least one position in the shapes.
    explicit MapView(MapShapes shapes, QWidget *parent = nullptr);

    void fit();
    /// About the middle of the view.
    void zoomBy(double factor);

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void changeEvent(QEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;

private:
    void zoomAt(const QPointF &pixel, double factor);
    void showMovedMap();
    void discardPicture();
    void drawPicture();

    MapShapes m_shapes;
    QRectF m_bounds;
    MapViewport m_viewport;
    QPointF m_grabbedPosition;

    // A picture that was slow to draw is only moved and stretched until the user pauses.
    QPixmap m_picture;
    QRectF m_pictureArea;
    bool m_isSlowToDraw = false;
    QTimer m_pause;
};
