#pragma once

#include <QTcpServer>
#include <linux/filter.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <thread>

inline bool dropAllFor(qintptr socket)
{
    sock_filter dropAll { .code = BPF_RET | BPF_K, .jt = 0, .jf = 0, .k = 0 };
    const sock_fprog program { .len = 1, .filter = &dropAll };
    return setsockopt(int(socket), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) == 0;
}

/// Every Linux lets any user do it, unless its kernel was made stricter.
inline bool canSilence()
{
    QTcpServer server;
    return server.listen(QHostAddress::LocalHost) && dropAllFor(server.socketDescriptor());
}

#define SKIP_WITHOUT_SILENCE()                                                                                         \
    if (!canSilence())                                                                                                 \
    GTEST_SKIP() << "This machine lets only root silence a socket."

/// From now on the system drops whatever arrives for this socket without an answer, as if a cable had been cut: a
/// connection is never acknowledged again, and a listener takes none.
inline void silence(qintptr socket)
{
    // Else it would go on sending what the far side has received already.
    for (int unacknowledged = 0; ioctl(int(socket), SIOCOUTQ, &unacknowledged) == 0 && unacknowledged > 0;)
        std::this_thread::yield();
    if (!dropAllFor(socket))
        qFatal("A socket cannot be silenced.");
}

inline void endSilence(qintptr socket)
{
    const int unused = 0;
    setsockopt(int(socket), SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused);
}
