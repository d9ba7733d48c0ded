#pragma once

#include "bridge/CLIConnectionHandler.h"
#include "bridge/SocketThread.h"
#include "bridge/tools/MCPRequestHandler.h"

struct SocketServerLimits {
    /// For a client to send its line, and to take its reply.
    std::chrono::milliseconds transfer = std::chrono::seconds(30);
    /// Then `brin` is told that it takes longer, or that a question waits, and connecting goes on. A tool's limit is the
    /// user's setting.
    std::chrono::milliseconds connect = std::chrono::seconds(30);
};

/// The window's end of the socket: serves `brin` and `brindle-mcp` on the main thread.
class CLISocketServer final : public QObject {
public:
    CLISocketServer(ConnectionManager &connectionManager, CLIConnectionHandler &handler, DriftChecker &drift,
                    SocketServerLimits limits = {}, QObject *parent = nullptr);

    /// A failure is only logged: the window works without its companions.
    void start();
    /// Takes the socket away at once, and then closes the agents' sessions. Calls under way still get their replies.
    QCoro::Task<> stop();

private:
    void dispatch(SocketThread::ClientID client, SocketThread::Request request, std::stop_token hangUp);
    QCoro::Task<> serve(SocketThread::ClientID client, MCPToolRequest request, std::stop_token hangUp);
    QCoro::Task<> serve(SocketThread::ClientID client, CLIConnectRequest request, std::stop_token hangUp);

    const QString m_socketPath;
    const SocketServerLimits m_limits;
    CLIConnectionHandler &m_handler;
    MCPConnectionSessionStore m_sessions;
    MCPRequestHandler m_mcpHandler;
    bool m_isRunning = false;
    SocketThread m_thread;
};
