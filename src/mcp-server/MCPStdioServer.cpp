#include "mcp-server/MCPStdioServer.h"

#include "wire/ConnectRecords.h"
#include "wire/MCPServerConfig.h"
#include "wire/SocketPath.h"

#include <poll.h>

/// A little longer than Brindle takes to say "Timed out" itself.
static constexpr std::chrono::seconds patience { MCPServerConfig::longestTimeoutSeconds + 5 };

static void writeMessage(const Json &message)
{
    const QByteArray line = jsonBytes(message) + '\n';
    for (QByteArrayView rest = line; !rest.isEmpty();) {
        const ssize_t written = write(STDOUT_FILENO, rest.data(), rest.size());
        pollfd output { STDOUT_FILENO, POLLOUT };
        if (written >= 0)
            rest = rest.sliced(written);
        else if (errno == EAGAIN || errno == EINTR)
            poll(&output, 1, -1);
        else
            return;
    }
}

/// Nobody reads the answers any more.
static bool hasClientLeft()
{
    pollfd output { STDOUT_FILENO, 0 };
    return poll(&output, 1, 0) > 0;
}

static Json resultOf(const Json &id, const SocketCall &socket)
{
    const auto response = socket.reply<MCPToolResponse>();
    if (response && response->success)
        return MCPProtocol::toolResult(id, response->content.value_or(""), false);
    if (response && response->error)
        return MCPProtocol::toolResult(id, response->error->message, true);
    // A line that Brindle could not even recognise as a tool call is refused with a bare text.
    const auto refusal = socket.reply<CLIConnectResponse>().value_or(CLIConnectResponse());
    return MCPProtocol::toolResult(id, refusal.error.value_or("Brindle did not answer."), true);
}

void MCPStdioServer::run()
{
    // Ending closes the sockets of the open calls, which makes Brindle stop their statements.
    while ((!m_hasInputEnded || !m_calls.empty()) && !hasClientLeft()) {
        if (waitForWork())
            readInput();
        answerFinishedCalls();
    }
}

bool MCPStdioServer::waitForWork() const
{
    std::vector<pollfd> watched { { m_hasInputEnded ? -1 : STDIN_FILENO, POLLIN }, { STDOUT_FILENO, 0 } };
    for (const OpenCall &call : m_calls)
        watched.push_back({ call.socket.descriptor(), POLLIN });
    poll(watched.data(), watched.size(), m_calls.empty() ? -1 : int(m_calls.front().deadline.remainingTime()));
    return watched.front().revents;
}

void MCPStdioServer::readInput()
{
    char buffer[65536];
    const ssize_t count = read(STDIN_FILENO, buffer, sizeof buffer);
    if (count < 0 && (errno == EAGAIN || errno == EINTR))
        return;
    m_hasInputEnded = count <= 0;

    QByteArrayView rest = m_hasInputEnded ? QByteArrayView("\n") : QByteArrayView(buffer, count);
    for (qsizetype end; (end = rest.indexOf('\n')) >= 0; rest = rest.sliced(end + 1)) {
        const QByteArray line = std::exchange(m_unfinishedLine, {}).append(rest.first(end));
        std::visit([this](const auto &meaning) { take(meaning); }, MCPProtocol::read(line, m_programVersion));
    }
    m_unfinishedLine.append(rest);
}

void MCPStdioServer::answerFinishedCalls()
{
    m_calls.remove_if([](OpenCall &call) {
        const bool isOver = call.socket.receive() || call.deadline.hasExpired();
        if (isOver)
            writeMessage(resultOf(call.id, call.socket));
        return isOver;
    });
}

void MCPStdioServer::take(const MCPProtocol::Answer &answer) { writeMessage(answer.message); }

void MCPStdioServer::take(const MCPProtocol::Call &call)
try {
    auto socket = SocketCall::connect();
    if (!socket)
        throw Error("Brindle is not running (no answer at " + socketPath() + "). Start it and try again.");
    socket->send(IPCMessage::carrying(call.request));
    m_calls.push_back({ call.id, std::move(*socket), QDeadlineTimer(patience) });
} catch (const Error &error) {
    writeMessage(MCPProtocol::toolResult(call.id, error.message(), true));
}

void MCPStdioServer::take(const MCPProtocol::Cancellation &cancellation)
{
    m_calls.remove_if([&cancellation](const OpenCall &call) { return call.id == cancellation.id; });
}
