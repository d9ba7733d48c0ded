#pragma once

#include "mcp-server/MCPProtocol.h"
#include "wire/SocketCall.h"

#include <QDeadlineTimer>
#include <list>

/// Speaks MCP on standard input and output, and hands each tool call to the running Brindle. Every call has a socket
/// of its own, so a slow one holds up none.
class MCPStdioServer {
public:
    explicit MCPStdioServer(QString programVersion) : m_programVersion(std::move(programVersion)) { }

    /// Returns when the input has ended and the open calls are answered.
    void run();

private:
    struct OpenCall {
        Json id;
        SocketCall socket;
        QDeadlineTimer deadline;
    };

    /// Gives whether there is input.
    bool waitForWork() const;
    void readInput();
    void answerFinishedCalls();

    void take(MCPProtocol::Nothing) { }
    void take(const MCPProtocol::Answer &answer);
    void take(const MCPProtocol::Call &call);
    void take(const MCPProtocol::Cancellation &cancellation);

    QString m_programVersion;
    QByteArray m_unfinishedLine;
    bool m_hasInputEnded = false;
    /// The oldest first.
    std::list<OpenCall> m_calls;
};
