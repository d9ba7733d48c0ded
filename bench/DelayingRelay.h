#pragma once

#include "platform/files/Files.h"
#include "support/TestRun.h"

inline constexpr int relayRoundTripMilliseconds = 40;

/// A port of 127.0.0.1 that leads to the given one as a distant link would: late, but as fast as it likes.
class DelayingRelay {
public:
    explicit DelayingRelay(qint64 port)
        : m_server(
              TestRun::startServer("delay", { QString::number(port), QString::number(relayRoundTripMilliseconds) }))
    {
    }

    int port() const { return m_server.port; }
    /// How often its clients have waited for an answer so far. Unlike a time, that is the same on every machine.
    int trips() const { return readFile(m_server.folder + "/trips").value_or("").toInt(); }

private:
    TestRun::Server m_server;
};

inline int delayedPort(qint64 port) { return DelayingRelay(port).port(); }
