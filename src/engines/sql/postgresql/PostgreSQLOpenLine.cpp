#include "engines/sql/postgresql/PostgreSQLOpenLine.h"

#include "engines/sql/OpenLine.h"
#include "model/engine/Login.h"
#include "platform/files/FileDescriptor.h"

#include <QtEndian>
#include <chrono>
#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace {

QByteArray readMessages(int socket, int flags, qsizetype limit = 16384)
{
    QByteArray messages(limit, Qt::Uninitialized);
    const ssize_t size = recv(socket, messages.data(), messages.size(), flags | MSG_DONTWAIT);
    return messages.first(std::max<ssize_t>(0, size));
}

int checked(int result)
{
    if (result < 0)
        throw std::system_error(errno, std::generic_category());
    return result;
}

/// A Kerberos ticket may be longer than a line takes at once. If the server is gone, libpq will notice.
void passOn(int from, int to, const ConnectDeadline &deadline)
{
    QByteArray rest = readMessages(from, 0);
    while (!rest.isEmpty() && deadline.waitFor(to, POLLOUT)) {
        const ssize_t sent = send(to, rest.data(), rest.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno != EAGAIN)
            return;
        rest.remove(0, std::max<ssize_t>(0, sent));
        if (rest.isEmpty())
            rest = readMessages(from, 0);
    }
}

/// libpq reads all that has come, which may be more than was looked at. So for this one step its socket is a line of our
/// own, on which nothing but the message waits.
PostgresPollingStatusType pollWithMessage(PGconn *handle, qsizetype size, const ConnectDeadline &deadline)
{
    const int socket = PQsocket(handle);
    int ends[2];
    checked(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
    const FileDescriptor ofLibpq(ends[0]), ours(ends[1]);
    const FileDescriptor server(checked(fcntl(socket, F_DUPFD_CLOEXEC, 0)));

    const QByteArray message = readMessages(server.get(), 0, size);
    checked(int(send(ours.get(), message.data(), message.size(), MSG_NOSIGNAL)));
    checked(dup3(ofLibpq.get(), socket, O_CLOEXEC));
    const PostgresPollingStatusType progress = PQconnectPoll(handle);
    if (PQsocket(handle) == socket)
        checked(dup3(server.get(), socket, O_CLOEXEC));
    passOn(ours.get(), server.get(), deadline);
    return progress;
}

}

qint64 loginMessageSize(QByteArrayView fromServer)
{
    if (fromServer.size() < loginHeaderSize)
        return 0;
    constexpr int plainText = 3;
    if (fromServer.startsWith('R') && qFromBigEndian<quint32>(fromServer.data() + 5) == plainText)
        throw passwordWithheld();
    return 1 + qint64(qFromBigEndian<quint32>(fromServer.data() + 1));
}

bool canReadAnswer(PGconn *handle, QByteArray &heard)
{
    auto *session = static_cast<SSL *>(PQsslStruct(handle, "OpenSSL"));
    if (session) { // shows one record at a time, and the next only after libpq has read that
        QByteArray unread(16384, Qt::Uninitialized);
        const int size = SSL_peek(session, unread.data(), int(unread.size()));
        if (SSL_get_error(session, size) == SSL_ERROR_SSL) // of which libpq would no longer learn
            throw DatabaseError::connectionFailed(QString("SSL error: ") + ERR_reason_error_string(ERR_get_error()));
        heard += unread.first(std::max(0, size));
    } else {
        heard = readMessages(PQsocket(handle), MSG_PEEK);
    }
    if (asksForEndlessHashing(heard))
        throw DatabaseError::connectionFailed(hashingRefused);
    if (session || !heard.startsWith('R'))
        return true;
    const quint32 size = heard.size() < loginHeaderSize ? 2000 : qFromBigEndian<quint32>(heard.data() + 1);
    return size > 2000 || heard.size() > size; // libpq refuses longer ones unread
}

bool isOverheard(PGconn *handle)
{
    const char *address = PQhostaddr(handle);
    return !PQsslInUse(handle) && address && *address && leavesThisMachine(address);
}

PostgresPollingStatusType pollOnOpenLine(PGconn *handle, const ConnectDeadline &deadline)
{
    const QByteArray unread = readMessages(PQsocket(handle), MSG_PEEK);
    // "N" says that there is no TLS, and nothing honest comes with it.
    if (PQstatus(handle) == CONNECTION_SSL_STARTUP && unread.startsWith('N') && unread.size() > 1)
        throw passwordWithheld();
    const bool isRequest = unread.startsWith('R') || unread.startsWith('v');
    if (PQstatus(handle) != CONNECTION_AWAITING_RESPONSE || !isRequest)
        return PQconnectPoll(handle);

    if (const qint64 size = loginMessageSize(unread)) {
        constexpr qint64 longest = 2001; // after which libpq gives up
        if (size < loginHeaderSize || size > longest)
            return PQconnectPoll(handle);
        if (unread.size() >= size)
            return pollWithMessage(handle, size, deadline);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return PGRES_POLLING_READING;
}
