#include "inspectors/ZoomButtons.h"

#include "ui/Labels.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QToolButton>
#include <QWheelEvent>
#include <cmath>

ZoomButtons::ZoomButtons()
{
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins({});
    row->setSpacing(4);
    const auto addZoomButton = [this, row](const QString &symbolName, const QString &name, double factor) {
        QToolButton *button = makeSymbolButton(symbolName, name);
        button->setAutoRepeat(true);
        connect(button, &QToolButton::clicked, this, [this, factor] { emit zoomRequested(factor); });
        row->addWidget(button);
    };
    constexpr double step = 1.5;
    addZoomButton("minus", "Zoom Out", 1 / step);
    addZoomButton("plus", "Zoom In", step);

    QPushButton *fitButton = makeSmallButton("Fit");
    connect(fitButton, &QPushButton::clicked, this, &ZoomButtons::fitRequested);
    row->addWidget(fitButton);
}

double zoomFactorOf(const QWheelEvent &event)
{
    return std::pow(1.2, event.angleDelta().y() / double(QWheelEvent::DefaultDeltasPerStep));
}
