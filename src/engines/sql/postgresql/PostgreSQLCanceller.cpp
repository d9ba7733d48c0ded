#include "engines/sql/postgresql/PostgreSQLCanceller.h"

#include "engines/sql/LostConnection.h"
#include "platform/waiting/AbandonableCall.h"
#include "platform/waiting/SerialQueue.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace std::chrono_literals;

PostgreSQLCanceller::PostgreSQLCanceller(PGconn *connection)
    : m_request(PQgetCancel(connection), PQfreeCancel),
      m_socket(fcntl(PQsocket(connection), F_DUPFD_CLOEXEC, 0))
{
}

PostgreSQLCanceller::~PostgreSQLCanceller() { close(m_socket); }

void PostgreSQLCanceller::endStatement(const MayCut &mayCut) const
{
    // PQcancel has no time limit, so it gets a thread that can be left behind.
    auto [deliver, isDelivered] = packageJob([request = m_request] {
        char problem[256];
        return PQcancel(request.get(), problem, sizeof problem) == 1;
    });
    const StopWhenHungUp gone(m_socket);
    AbandonableCall delivery(std::move(deliver));
    const auto isOver
        = [&](auto limit) { return delivery.waitFor(limit, gone.token()) || gone.token().stop_requested(); };
    // Given up sooner, it could still arrive, and hit another statement on a line that goes on.
    if (!isOver(10s) && !mayCut())
        isOver(50s);
    if (isDelivered.isFinished() && isDelivered.result())
        return;
    if (mayCut())
        cut();
    throw DatabaseError::connectionFailed("The server took no request to cancel.");
}

void PostgreSQLCanceller::cut() const { shutdown(m_socket, SHUT_RDWR); }
