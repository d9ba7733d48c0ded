#pragma once

#include <QByteArray>

/// A blocking TCP client of a port on 127.0.0.1. One thread may send while another receives. A call that gets
/// nowhere for a minute throws.
class LoopbackClient {
public:
    /// Throws when nothing listens.
    explicit LoopbackClient(quint16 port);
    LoopbackClient(const LoopbackClient &) = delete;
    ~LoopbackClient();

    void send(QByteArrayView bytes) const;
    void endSending() const;
    /// Fewer bytes only when the other side has closed.
    QByteArray receive(qsizetype count) const;

private:
    int m_socket;
};
