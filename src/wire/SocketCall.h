#pragma once

#include "platform/files/FileDescriptor.h"
#include "wire/ReadRecord.h"

#include <chrono>

/// A client's side of one request to the running Brindle. Needs no event loop.
class SocketCall {
public:
    /// Nothing when nobody listens at `socketPath()`. Throws Error when nobody ever could.
    static std::optional<SocketCall> connect();

    /// A failure shows in the reply: Brindle may have said why it stopped reading.
    void send(const Json &request) { sendBytes(jsonBytes(request) + '\n'); }
    void sendBytes(QByteArrayView bytes);

    /// Blocks until `receive` gives true, or the limit has passed.
    void waitForReply(std::chrono::milliseconds limit);

    /// For those who poll() several calls.
    int descriptor() const { return m_socket.get(); }
    /// Takes what has arrived, without waiting. True when no more will come.
    bool receive();

    /// Nothing when no whole line came, or it is no such record.
    template <typename Record> std::optional<Record> reply() const
    {
        return m_received.endsWith('\n') ? readRecord<Record>(m_received) : std::nullopt;
    }

private:
    explicit SocketCall(FileDescriptor socket) : m_socket(std::move(socket)) { }

    FileDescriptor m_socket;
    QByteArray m_received;
};
