#pragma once

// How long a view takes to show a change.

#include "Measuring.h"

#include <QCoreApplication>

inline double untilPainted(const std::function<void()> &action)
{
    return millisecondsOf([&action] {
        action();
        // A scene reports its changes first; the window is painted in the next round.
        QCoreApplication::processEvents();
        QCoreApplication::processEvents();
    });
}

inline void measureFrames(const QString &name, const std::function<void(int frame)> &action)
{
    QList<double> times;
    for (int frame = 0; frame < 120; ++frame)
        times << untilPainted([&] { action(frame); });
    printFigure(name + ", median", percentile(times, 0.5), "ms");
    printFigure(name + ", 95th percentile", percentile(times, 0.95), "ms", Aim::atMost, 16);
}
