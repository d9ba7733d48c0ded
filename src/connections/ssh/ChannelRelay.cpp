#include "connections/ssh/ChannelRelay.h"

#include <sys/socket.h>

ChannelRelay::ChannelRelay(SSHSession &session, LIBSSH2_CHANNEL *channel, FileDescriptor client)
    : m_session(session),
      m_channel(channel),
      m_client(std::move(client))
{
}

bool ChannelRelay::pump()
{
    bool moved = false;
    for (const auto step : { &ChannelRelay::readClient, &ChannelRelay::writeChannel, &ChannelRelay::forwardEnd,
                             &ChannelRelay::readChannel, &ChannelRelay::writeClient }) {
        if (m_state != State::closing)
            moved |= (this->*step)();
    }
    return m_state == State::closing ? freeChannel() : moved;
}

pollfd ChannelRelay::readiness() const
{
    const bool wantsToRead = m_state == State::open && m_toChannel.unsent.empty();
    const bool wantsToWrite = m_state != State::closing && !m_toClient.unsent.empty();
    // A socket that has failed would wake the thread again and again, whatever is asked of it.
    return { wantsToRead || wantsToWrite ? m_client.get() : -1,
             short((wantsToRead ? POLLIN : 0) | (wantsToWrite ? POLLOUT : 0)) };
}

bool ChannelRelay::readClient()
{
    auto &[storage, unsent] = m_toChannel;
    if (m_state != State::open || !unsent.empty())
        return false;
    const ssize_t received = recv(m_client.get(), storage.data(), storage.size(), 0);
    if (received > 0)
        unsent = std::span(storage).first(size_t(received));
    else if (received == 0)
        m_state = State::clientEnded;
    else if (!socketWouldBlock())
        m_state = State::closing;
    return received >= 0;
}

bool ChannelRelay::writeChannel()
{
    auto &unsent = m_toChannel.unsent;
    const size_t sizeBefore = unsent.size();
    while (!unsent.empty() && m_session.hasRoomToSend()) {
        const ssize_t written = libssh2_channel_write(m_channel, unsent.data(), unsent.size());
        if (!succeeded(written) || written == 0)
            break;
        unsent = unsent.subspan(size_t(written));
    }
    return unsent.size() < sizeBefore;
}

/// A client that has said all may still wait for its answer, so the channel stays until the far side ends too.
bool ChannelRelay::forwardEnd()
{
    if (m_state != State::clientEnded || !succeeded(libssh2_channel_send_eof(m_channel)))
        return false;
    m_state = State::endForwarded;
    return true;
}

bool ChannelRelay::readChannel()
{
    auto &[storage, unsent] = m_toClient;
    // Even a read of nothing takes in what the server has sent, which must not be left to wake the thread forever.
    const ssize_t received = libssh2_channel_read(m_channel, storage.data(), unsent.empty() ? storage.size() : 0);
    if (!succeeded(received))
        return false;
    if (received > 0)
        unsent = std::span(storage).first(size_t(received));
    else if (unsent.empty() && libssh2_channel_eof(m_channel))
        m_state = State::closing;
    return received > 0;
}

bool ChannelRelay::writeClient()
{
    auto &unsent = m_toClient.unsent;
    if (unsent.empty())
        return false;
    const ssize_t sent = send(m_client.get(), unsent.data(), unsent.size(), MSG_NOSIGNAL);
    if (sent > 0)
        unsent = unsent.subspan(size_t(sent));
    else if (!socketWouldBlock())
        m_state = State::closing;
    return sent > 0;
}

bool ChannelRelay::freeChannel()
{
    shutdown(m_client.get(), SHUT_WR);
    if (libssh2_channel_free(m_channel) == LIBSSH2_ERROR_EAGAIN)
        return false;
    m_channel = nullptr;
    return true;
}

bool ChannelRelay::succeeded(ssize_t result)
{
    if (result == LIBSSH2_ERROR_CHANNEL_CLOSED || result == LIBSSH2_ERROR_CHANNEL_EOF_SENT)
        m_state = State::closing;
    else if (result < 0 && result != LIBSSH2_ERROR_EAGAIN)
        throw SSHSessionEnded { int(result) };
    return result >= 0;
}
