#include "engines/sql/postgresql/PostgreSQLCanceller.h"

#include "engines/sql/LostConnection.h"
#include "platform/Log.h"
#include "platform/waiting/AbandonableCall.h"
#include "platform/waiting/SerialQueue.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

static constexpr std::chrono::seconds deliveryLimit(10);

PostgreSQLCanceller::PostgreSQLCanceller(PGconn *connection)
    : m_request(PQgetCancel(connection), PQfreeCancel),
      m_socket(fcntl(PQsocket(connection), F_DUPFD_CLOEXEC, 0))
{
}

PostgreSQLCanceller::~PostgreSQLCanceller() { close(m_socket); }

void PostgreSQLCanceller::cancel() const
{
    // PQcancel has no time limit, so it gets a thread that can be left behind.
    auto [deliver, isDelivered] = packageJob([request = m_request] {
        char problem[256];
        return PQcancel(request.get(), problem, sizeof problem) == 1;
    });
    const StopWhenHungUp gone(m_socket);
    if (!AbandonableCall(std::move(deliver)).waitFor(deliveryLimit, gone.token()) || !isDelivered.result()) {
        logError("PGEngine", "The server took no cancel request; closing the connection");
        cut();
    }
}

void PostgreSQLCanceller::cut() const { shutdown(m_socket, SHUT_RDWR); }
