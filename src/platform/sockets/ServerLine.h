#pragma once

#include "platform/files/FileDescriptor.h"

#include <mutex>

/// A second hold on the socket that leads to a server, for those who must not wait for its answer. For any thread.
class ServerLine {
public:
    /// In place of the one before.
    void follow(int socket);

    /// For several seconds the far machine has not even acknowledged what it was sent. A busy server does that at once, so
    /// there is none within reach, as after a sleep or a change of network. It may be again.
    bool isSilent() const;
    /// Ends all waits for an answer, and the connection with them.
    void cut() const;

private:
    mutable std::mutex m_mutex;
    FileDescriptor m_socket;
};
