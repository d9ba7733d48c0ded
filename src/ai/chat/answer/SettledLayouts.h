#pragma once

#include <QCoreApplication>

/// A new height climbs one layout in each round of the event loop, and the rounds between would be painted. After this
/// every view has its place.
inline void settleLayouts()
{
    constexpr int moreThanTheDepthOfLayouts = 24;
    for (int round = 0; round < moreThanTheDepthOfLayouts; ++round)
        QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
}
