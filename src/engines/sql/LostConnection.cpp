#include "engines/sql/LostConnection.h"

#include "platform/sockets/SocketWaiter.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

void watchForLostConnection(int socket)
{
    // Only a socket file refuses these, and it needs none.
    const auto set
        = [socket](int level, int option, int value) { setsockopt(socket, level, option, &value, sizeof value); };
    constexpr int secondsUntilFirstProbe = 10;
    constexpr int secondsBetweenProbes = 5;
    constexpr int millisecondsOfSilence = 60'000;
    set(SOL_SOCKET, SO_KEEPALIVE, true);
    set(IPPROTO_TCP, TCP_KEEPIDLE, secondsUntilFirstProbe);
    set(IPPROTO_TCP, TCP_KEEPINTVL, secondsBetweenProbes);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, millisecondsOfSilence);
}

bool hasHungUp(int socket)
{
    pollfd watched { .fd = socket, .events = POLLRDHUP };
    return socket < 0 || poll(&watched, 1, 0) > 0;
}

void throwIfHungUp(int socket)
{
    if (hasHungUp(socket))
        throw DatabaseError::connectionFailed("The server has closed the connection.");
}

StopWhenHungUp::StopWhenHungUp(int socket)
    : m_watch([socket, gone = m_gone](const std::stop_token &done) mutable {
          SocketWaiter(done).waitFor({ socket, POLLRDHUP });
          gone.request_stop();
      })
{
}
