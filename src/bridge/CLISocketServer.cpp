/*
 * Passes requests from the socket's thread to the main thread and the replies back. dispatch()
 * only queues, and the serve() overload for the kind of request then waits for its handler and
 * replies. A timer may have replied earlier: the socket's thread takes one reply for each client
 * and drops later ones, so both may call reply(). Stopping clears m_isRunning first, which turns
 * away tool calls that are still queued.
 */
#include "bridge/CLISocketServer.h"

#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "wire/MCPServerConfig.h"
#include "wire/SocketPath.h"

#include <QDir>
#include <QTimer>
#include <sys/socket.h>
#include <sys/stat.h>

using namespace std::chrono_literals;

static constexpr auto component = "CLISocketServer";

static const MCPError quitting { MCPError::toolFailed, "Brindle is quitting" };

static FileDescriptor listenAt(const QString &path)
{
    const auto require = [](bool succeeded, const char *failure) {
        if (!succeeded)
            throw Error(failure + qt_error_string(errno));
    };
    const sockaddr_un address = socketAddress(path);
    QDir().mkpath(QFileInfo(path).path());
    // bind() fails on a path that exists, even if nobody listens there.
    unlink(address.sun_path); // only one Brindle runs, so this was left by one that crashed

    // Non-blocking, as a client may vanish between poll() and accept, and the one thread must not
    // hang for it.
    FileDescriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // The file takes its mode from the socket: there is no moment in which others could open it.
    require(listener && fchmod(listener.get(), S_IRUSR | S_IWUSR) == 0, "Failed to create socket: ");
    require(bind(listener.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0, "Bind failed: ");
    require(listen(listener.get(), SOMAXCONN) == 0, "Listen failed: ");
    return listener;
}

// m_thread is the last member, so it is built after everything that dispatch() leads to, and
// destroyed before it.
CLISocketServer::CLISocketServer(ConnectionManager &connectionManager, CLIConnectionHandler &handler,
                                 DriftChecker &drift, SocketServerLimits limits, QObject *parent)
    : QObject(parent),
      m_socketPath(socketPath()),
      m_limits(limits),
      m_handler(handler),
      m_sessions(connectionManager),
      m_mcpHandler(connectionManager, m_sessions, drift),
      m_thread(std::bind_front(&CLISocketServer::dispatch, this), limits.transfer)
{
    // Only the tool calls and their sessions end. The listener stays, and `brin` is still served.
    settings().observe(mcpEnabled, this, [this] {
        if (settings().value(mcpEnabled))
            return;
        m_mcpHandler.endCalls({ MCPError::switchedOff, "The user has switched MCP off" });
        launch(m_sessions.closeAll());
    });
}

void CLISocketServer::start()
{
    if (m_isRunning)
        return;
    // After a failure m_isRunning is still false, so start() can be called again.
    try {
        m_thread.acceptOn(listenAt(m_socketPath));
        m_isRunning = true;
        logInfo(component, "Listening on " + m_socketPath);
    } catch (const Error &error) {
        logError(component, error.message());
    }
}

QCoro::Task<> CLISocketServer::stop()
{
    // A second call returns at once, and start() works again afterwards.
    if (!std::exchange(m_isRunning, false))
        co_return;
    QFile::remove(m_socketPath);
    m_thread.acceptOn(FileDescriptor());
    logInfo(component, "Stopped");
    m_mcpHandler.endCalls(quitting);
    co_await m_sessions.closeAll();
}

/// On the socket's thread.
void CLISocketServer::dispatch(SocketThread::ClientID client, SocketThread::Request request, std::stop_token hangUp)
{
    // Captures copies, since it runs later and on the main thread, when the arguments of
    // dispatch() are gone.
    const auto serveIt = [=, this] {
        if (const auto *call = std::get_if<MCPToolRequest>(&request))
            launch(serve(client, *call, hangUp));
        else
            launch(serve(client, std::get<CLIConnectRequest>(request), hangUp));
    };
    QMetaObject::invokeMethod(this, serveIt, Qt::QueuedConnection);
}

QCoro::Task<> CLISocketServer::serve(SocketThread::ClientID client, MCPToolRequest request, std::stop_token hangUp)
{
    // The client may have hung up while the call was in the queue.
    if (hangUp.stop_requested())
        co_return;
    if (!m_isRunning) // it would open a session that nobody closes
        co_return m_thread.reply(client, MCPToolResponse::failure(quitting));
    const auto end = std::make_shared<CallEnd>();
    // A stop callback runs in the thread that requests the stop, here the socket's, so the call's
    // end is queued to the main thread. The shared pointer keeps it alive if the call finishes
    // first.
    const std::stop_callback cancel(hangUp, [this, end] {
        QMetaObject::invokeMethod(this, [end] { end->stop.request_stop(); }, Qt::QueuedConnection);
    });
    // The reply says what has come of the call, unless the server falls silent.
    const MCPError timedOut { MCPError::timedOut, "Timed out" };
    // The limit asks the call to end, and patience replies in its place if it does not. With a
    // setting of 60 seconds, the call is told at 60 and the client hears of it at 63 at the
    // latest.
    QTimer limit, patience;
    patience.callOnTimeout(this, [=, this] {
        MCPError silence = timedOut;
        if (end->isWriting)
            silence.message += ". " + DatabaseError::cancelUnconfirmed(false).message();
        m_thread.reply(client, MCPToolResponse::failure(silence));
        if (end->connection)
            m_sessions.abandon(*end->connection);
    });
    patience.setSingleShot(true);
    limit.callOnTimeout(this, [&patience, end, timedOut] {
        patience.start(3s);
        end->request(timedOut);
    });
    limit.start(std::chrono::seconds(MCPServerConfig::load().queryTimeoutSeconds));
    const MCPToolResponse response = co_await awaitFor(this, m_mcpHandler.handle(request, client.process, end));
    m_thread.reply(client, response);
}

QCoro::Task<> CLISocketServer::serve(SocketThread::ClientID client, CLIConnectRequest request, std::stop_token hangUp)
{
    // A source of its own, so that the stop is requested on the main thread and not on the
    // socket's. Its copies share one state.
    std::stop_source connect;
    const std::stop_callback onHangUp(hangUp, [this, connect] {
        QMetaObject::invokeMethod(this, [source = connect]() mutable { source.request_stop(); }, Qt::QueuedConnection);
    });
    const auto question = std::make_shared<std::weak_ptr<const void>>();
    QTimer limit;
    // Connecting is not stopped here. Once this reply is under way, the socket's thread no longer
    // looks for a hang-up of this client, so `brin` may leave without ending it.
    limit.callOnTimeout(this, [this, client, question] {
        const QString delay
            = question->expired() ? "Timed out" : "Brindle has a question about this. It waits for you in the window.";
        m_thread.reply(client, CLIConnectResponse { false, delay });
    });
    limit.start(m_limits.connect);
    const CLIConnectResponse response
        = co_await awaitFor(this, m_handler.handle(request, connect.get_token(), question));
    m_thread.reply(client, response);
}
