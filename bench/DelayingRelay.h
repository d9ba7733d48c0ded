#pragma once

#include "support/TestRun.h"

inline constexpr int relayRoundTripMilliseconds = 40;

/// A port of 127.0.0.1 that leads to the given one as a distant link would: late, but as fast as it likes.
inline int delayedPort(qint64 port)
{
    return TestRun::startServer("delay", { QString::number(port), QString::number(relayRoundTripMilliseconds) }).port;
}
