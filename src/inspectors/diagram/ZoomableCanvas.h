#pragma once

#include <QGraphicsView>

/// A scene of its own to move about in: the wheel scrolls, Ctrl+wheel zooms at the pointer, dragging moves.
/// `ZoomButtons::of(canvas)` makes its buttons.
class ZoomableCanvas : public QGraphicsView {
    Q_OBJECT
public:
    explicit ZoomableCanvas(QWidget *parent = nullptr);

    /// Shows all items, but not enlarged, and goes on doing so in every size until the user zooms or moves.
    /// To be called after the items were replaced.
    void fit();
    /// About the middle of the view.
    void zoomBy(double factor);

signals:
    /// A click that was no drag.
    void clicked(const QPointF &scenePosition);

protected:
    void drawBackground(QPainter *painter, const QRectF &rect) override;
    void resizeEvent(QResizeEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    double zoom() const { return transform().m11(); }
    void zoomAt(const QPointF &position, double factor);
    /// Brings this point of the scene to that position of the view.
    void place(const QPointF &scenePoint, const QPointF &position, double zoom);
    QPointF middle() const { return QRectF(viewport()->rect()).center(); }

    QRectF m_content;
    bool m_staysFitted = true;
    QPoint m_pressPosition;
};
