#include "platform/sockets/Dialling.h"

#include "platform/waiting/AbandonableCall.h"
#include "platform/waiting/SerialQueue.h"

#include <cerrno>
#include <netdb.h>
#include <sys/socket.h>

namespace {

using AddressList = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

AddressList askResolver(const QString &host, quint16 port, int flags)
{
    const addrinfo wanted { .ai_flags = flags, .ai_socktype = SOCK_STREAM };
    addrinfo *found = nullptr;
    if (const int code = getaddrinfo(host.toUtf8(), QByteArray::number(port), &wanted, &found))
        throw DialError(gai_strerror(code));
    return { found, freeaddrinfo };
}

QStringList numericAddressesOf(const QString &host)
{
    QStringList addresses;
    const AddressList found = askResolver(host, 0, 0);
    for (const addrinfo *address = found.get(); address; address = address->ai_next) {
        char text[NI_MAXHOST] {};
        getnameinfo(address->ai_addr, address->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
        addresses << text;
    }
    addresses.removeDuplicates();
    return addresses;
}

/// 0, or the number of the system's error.
int connectTo(const FileDescriptor &socket, const addrinfo &address, std::chrono::milliseconds limit,
              const SocketWaiter &waiter)
{
    if (!socket || (connect(socket.get(), address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS))
        return errno;
    int failure = ETIMEDOUT;
    socklen_t size = sizeof failure;
    if (waiter.waitFor({ socket.get(), POLLOUT }, limit))
        getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &failure, &size);
    return failure;
}

}

QStringList lookUpHost(const QString &host, QDeadlineTimer deadline, const std::stop_token &stop)
{
    auto [run, addresses] = packageJob([host] { return numericAddressesOf(host); });
    if (!AbandonableCall(std::move(run)).waitFor(deadline, stop))
        throw DialError("The look-up timed out.");
    return addresses.takeResult();
}

DialledServer dial(const QStringList &addresses, quint16 port, QDeadlineTimer deadline, const SocketWaiter &waiter)
{
    int failure = ECANCELED;
    for (qsizetype index = 0; index < addresses.size() && !waiter.isStopped(); ++index) {
        const AddressList address = askResolver(addresses[index], port, AI_NUMERICHOST);
        FileDescriptor candidate(socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        const auto share = deadline.remainingTimeAsDuration() / (addresses.size() - index);
        failure = connectTo(candidate, *address, std::chrono::ceil<std::chrono::milliseconds>(share), waiter);
        if (!failure)
            return { std::move(candidate), addresses[index] };
    }
    throw DialError(qt_error_string(failure));
}
