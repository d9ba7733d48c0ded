#pragma once

/// That a port on 127.0.0.1 serves at a time. Any user of this machine can call it, and without a file descriptor left the
/// program saves nothing and soon ends.
inline constexpr int mostLocalClients = 100;
