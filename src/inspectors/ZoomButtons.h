#pragma once

#include <QWidget>

/// −, + and Fit.
class ZoomButtons final : public QWidget {
    Q_OBJECT
public:
    /// The view has `zoomBy(double factor)` and `fit()`.
    template <typename View> static ZoomButtons *of(View *view)
    {
        auto *buttons = new ZoomButtons;
        connect(buttons, &ZoomButtons::zoomRequested, view, &View::zoomBy);
        connect(buttons, &ZoomButtons::fitRequested, view, &View::fit);
        return buttons;
    }

signals:
    void zoomRequested(double factor);
    void fitRequested();

private:
    ZoomButtons();
};

/// By how much this turn of the wheel enlarges.
double zoomFactorOf(const QWheelEvent &event);
