#pragma once

#include "support/TestRun.h"

/// A plain TCP server on 127.0.0.1 that obeys the first line it gets: "echo" sends back all that follows, "give N"
/// sends N bytes and closes, "count" answers with the number of bytes that follow once the client has ended its side.
inline quint16 echoServerPort() { return quint16(TestRun::sharedServer("echo").port); }
