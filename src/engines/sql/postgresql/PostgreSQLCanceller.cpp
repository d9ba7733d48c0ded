#include "engines/sql/postgresql/PostgreSQLCanceller.h"

#include "platform/Log.h"

#include <fcntl.h>
#include <future>
#include <sys/socket.h>
#include <thread>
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
    std::packaged_task<bool()> deliver([request = m_request] {
        char problem[256];
        return PQcancel(request.get(), problem, sizeof problem) == 1;
    });
    std::future<bool> isDelivered = deliver.get_future();
    std::thread(std::move(deliver)).detach();
    if (isDelivered.wait_for(deliveryLimit) != std::future_status::ready || !isDelivered.get()) {
        logError("PGEngine", "The server took no cancel request; closing the connection");
        cut();
    }
}

void PostgreSQLCanceller::cut() const { shutdown(m_socket, SHUT_RDWR); }
