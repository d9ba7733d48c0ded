#pragma once

#include "connections/ssh/SSHSession.h"

#include <span>

/// The session can carry nothing any more. `code` is libssh2's.
struct SSHSessionEnded {
    int code;
};

/// Carries the bytes of one local client through its channel, both ways. It never waits: where the far side takes
/// nothing, it stops reading the near side, and other clients go on.
class ChannelRelay {
public:
    ChannelRelay(SSHSession &session, LIBSSH2_CHANNEL *channel, FileDescriptor client);

    /// Moves at most one buffer each way, so that all clients get their turn. False when nothing moved.
    /// Throws SSHSessionEnded.
    bool pump();
    /// What to wait for on the client's socket.
    pollfd readiness() const;
    /// The channel is freed. One that is not when the relay ends goes with the session.
    bool isFinished() const { return !m_channel; }

private:
    enum class State { open, clientEnded, endForwarded, closing };

    struct Buffer {
        std::vector<char> storage = std::vector<char>(128 * 1024);
        std::span<char> unsent;
    };

    bool readClient();
    bool writeChannel();
    bool readChannel();
    bool writeClient();
    bool forwardEnd();
    bool freeChannel();
    /// Whether a call on the channel gave anything but a failure or "later".
    bool succeeded(ssize_t result);

    SSHSession &m_session;
    LIBSSH2_CHANNEL *m_channel;
    FileDescriptor m_client;
    State m_state = State::open;
    Buffer m_toChannel;
    Buffer m_toClient;
};
