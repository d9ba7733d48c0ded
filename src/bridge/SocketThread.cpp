/*
 * Serves all clients from one thread that sleeps in poll(). A client is first sending, then
 * waiting while its request is served, then receiving, and done; a bad request skips the wait.
 * Other threads do not touch the clients: they put listeners and replies into m_mail under the
 * mutex and ring an eventfd. Each round takes the mail, accepts at most one client, moves the
 * clients on and drops those that are done.
 */
#include "bridge/SocketThread.h"

#include "platform/Log.h"
#include "wire/ReadRecord.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

static const CLIConnectResponse unreadable { false, "Failed to read request" };

static const CLIConnectResponse busy { false, "Brindle is busy with other calls. Try again in a moment." };

// Reads errno, so it has to follow the failed call directly.
static bool mustWait() { return errno == EAGAIN || errno == EINTR; }

SocketThread::SocketThread(Serve serve, std::chrono::milliseconds patience)
    : m_serve(std::move(serve)),
      m_patience(patience),
      m_bell(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      m_thread(std::bind_front(&SocketThread::run, this))
{
}

// Leaves most descriptors to the rest of the program: a limit of 1024 gives 256 clients, one of
// 512 gives 128.
size_t SocketThread::mostClients()
{
    rlimit descriptors {};
    getrlimit(RLIMIT_NOFILE, &descriptors);
    return std::min<size_t>(256, descriptors.rlim_cur / 4);
}

SocketThread::~SocketThread()
{
    // The stop comes before the bell. The other way round, the thread could wake, see no stop and
    // sleep again.
    m_thread.request_stop();
    wake();
}

// An empty descriptor is mail too: it replaces the listener, and so ends accepting.
void SocketThread::acceptOn(FileDescriptor listener)
{
    const std::lock_guard lock(m_mutex);
    m_mail.listener = std::move(listener);
    wake();
}

void SocketThread::reply(ClientID client, Reply reply)
{
    const std::lock_guard lock(m_mutex);
    m_mail.replies.emplace_back(client, std::move(reply));
    wake();
}

void SocketThread::wake() { eventfd_write(m_bell.get(), 1); }

void SocketThread::run(const std::stop_token &stop)
{
    pthread_setname_np(pthread_self(), "brindle.socket");
    // One more round after the stop sends the replies that are ready.
    for (bool isLastRound = false; !isLastRound;) {
        // Read before the mail is taken, so that replies posted before the stop are still in the
        // last round.
        isLastRound = stop.stop_requested();
        takeMail();
        acceptClient();
        // The phases are tested one after another, so a client can pass through several in one
        // round. A refused line gets its reply at once.
        for (auto &[id, client] : m_clients) {
            if (client.phase == Client::Phase::sending)
                readLine(id, client);
            if (client.phase == Client::Phase::waiting)
                noticeHangUp(client);
            if (client.phase == Client::Phase::receiving)
                writeReply(client);
        }
        std::erase_if(m_clients, [](const auto &entry) { return entry.second.phase == Client::Phase::done; });
        if (!stop.stop_requested())
            waitForWork();
    }
}

void SocketThread::waitForWork()
{
    const bool isAccepting = m_acceptPause.hasExpired();
    QDeadlineTimer deadline = isAccepting ? QDeadlineTimer(QDeadlineTimer::Forever) : m_acceptPause;
    // poll() skips a negative descriptor. While accepting is paused, a queued client therefore
    // does not wake the thread, and the deadline is the end of the pause.
    std::vector<pollfd> watched { { m_bell.get(), POLLIN }, { isAccepting ? m_listener.get() : -1, POLLIN } };
    for (const auto &[id, client] : m_clients) {
        if (client.phase == Client::Phase::waiting) {
            watched.push_back({ client.socket.get(), 0 }); // a hang-up is told unasked
            continue;
        }
        watched.push_back({ client.socket.get(), short(client.phase == Client::Phase::sending ? POLLIN : POLLOUT) });
        deadline = std::min(deadline, client.deadline);
    }
    // Without a deadline the remaining time is -1, which poll() takes as no limit. Waiting clients
    // add none, as the limits of their calls are kept elsewhere.
    poll(watched.data(), watched.size(), int(deadline.remainingTime()));
}

void SocketThread::takeMail()
{
    // The bell is reset before the mail is taken. In the opposite order, mail that came in between
    // would lose its ring and lie until the next one.
    eventfd_t rings;
    eventfd_read(m_bell.get(), &rings);
    std::unique_lock lock(m_mutex);
    Mail mail = std::exchange(m_mail, {});
    lock.unlock();

    if (mail.listener)
        m_listener = std::move(*mail.listener);
    for (const auto &[id, reply] : mail.replies) {
        // A client that has left, or already has a reply, is no longer waiting, and the reply is
        // dropped.
        const auto found = m_clients.find(id);
        if (found != m_clients.end() && found->second.phase == Client::Phase::waiting)
            beginReply(found->second, reply);
    }
}

void SocketThread::acceptClient()
{
    // Held in reserve for when descriptors run out: closing it frees one, with which a client can
    // be accepted and refused.
    if (!m_spare)
        m_spare = FileDescriptor(open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (!m_listener || !m_acceptPause.hasExpired())
        return;
    const auto accept
        = [this] { return FileDescriptor(accept4(m_listener.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK)); };
    FileDescriptor socket = accept();
    // Decided before the spare is given up, so a client accepted by that means is always refused.
    const bool hasRoom = socket && m_clients.size() < mostClients();
    if (!socket && (errno == EMFILE || errno == ENFILE)) {
        m_spare.close();
        socket = accept();
    }
    if (hasRoom) {
        ucred peer {};
        socklen_t size = sizeof peer;
        getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
        // The number counts up, so a late reply cannot reach a newer client that got the same
        // descriptor.
        m_clients.emplace(ClientID { ++m_clientCount, peer.pid },
                          Client { std::move(socket), QDeadlineTimer(m_patience) });
    } else if (socket) {
        const QByteArray refusal = jsonBytes(busy) + '\n';
        send(socket.get(), refusal.data(), size_t(refusal.size()), MSG_NOSIGNAL);
    } else if (!mustWait()) {
        // The client stays in the queue, and poll() would never sleep.
        logError("CLISocketServer", "Accept failed: " + qt_error_string(errno));
        m_acceptPause.setRemainingTime(250ms);
    }
}

void SocketThread::readLine(ClientID id, Client &client)
{
    char buffer[65536];
    // Called for each sending client, whether or not it has data. With none, count is -1 and
    // nothing is appended.
    const ssize_t count = recv(client.socket.get(), buffer, sizeof buffer, 0);
    const bool hasEnded = count == 0 || (count < 0 && !mustWait());
    const QByteArrayView arrived(buffer, std::max<ssize_t>(count, 0));
    const qsizetype lineEnd = arrived.indexOf('\n');
    // What follows the line break is dropped, as a connection carries one request.
    client.bytes.append(lineEnd < 0 ? arrived : arrived.first(lineEnd));

    // A client that closes its end without a line break has also finished its line. An empty one
    // is refused, and an unfinished one only when its time is up or it grows too long.
    const bool isWhole = hasEnded || lineEnd >= 0;
    if (client.bytes.size() > longestLine || (isWhole ? client.bytes.isEmpty() : client.deadline.hasExpired()))
        beginReply(client, unreadable);
    else if (isWhole)
        classifyLine(id, client);
}

void SocketThread::classifyLine(ClientID id, Client &client)
{
    // Empties the buffer, which beginReply() later fills with the reply.
    const QByteArray line = std::exchange(client.bytes, {});
    client.phase = Client::Phase::waiting;
    if (const auto message = readRecord<IPCMessage>(line); message && message->kind == IPCMessage::toolRequestKind) {
        if (const auto call = readRecord<MCPToolRequest>(message->payload))
            m_serve(id, *call, client.hangUp.get_token());
        else
            beginReply(client, MCPToolResponse::failure({ MCPError::unreadableRequest, "Invalid MCP request JSON" }));
    } else if (const auto request = readRecord<CLIConnectRequest>(line)) {
        m_serve(id, *request, client.hangUp.get_token());
    } else {
        beginReply(client, CLIConnectResponse { false, "Invalid request JSON" });
    }
}

/// One that has only closed its sending half still waits for the reply.
void SocketThread::noticeHangUp(Client &client)
{
    // With no events asked for, poll() reports only hang-ups and errors, and a timeout of 0 makes
    // it return at once.
    pollfd watched { client.socket.get(), 0 };
    if (poll(&watched, 1, 0) > 0) {
        client.phase = Client::Phase::done;
        client.hangUp.request_stop();
    }
}

void SocketThread::beginReply(Client &client, const Reply &reply)
{
    client.phase = Client::Phase::receiving;
    // The time starts afresh, so a long call does not shorten what the client has for taking its
    // reply.
    client.deadline.setRemainingTime(m_patience);
    client.bytes = std::visit([](const auto &record) { return jsonBytes(record); }, reply).append('\n');
}

void SocketThread::writeReply(Client &client)
{
    // A reply may need several rounds: if 60000 of 100000 bytes were sent, the next attempt starts
    // at byte 60000.
    const QByteArrayView rest = QByteArrayView(client.bytes).sliced(client.sentCount);
    // MSG_NOSIGNAL turns writing to a closed socket into an error. Otherwise SIGPIPE would by
    // default end the program.
    const ssize_t count = send(client.socket.get(), rest.data(), rest.size(), MSG_NOSIGNAL);
    if (count == rest.size() || (count < 0 && !mustWait()) || client.deadline.hasExpired())
        client.phase = Client::Phase::done;
    client.sentCount += std::max<ssize_t>(count, 0);
}
