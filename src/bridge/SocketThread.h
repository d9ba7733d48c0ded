#pragma once

#include "platform/files/FileDescriptor.h"
#include "wire/ConnectRecords.h"
#include "wire/MCPRecords.h"

#include <QDeadlineTimer>
#include <functional>
#include <mutex>
#include <thread>

/// Reads the request of every client and writes its reply, all on one thread that never waits for a single client:
/// so one that is silent, slow or sends garbage holds up neither the others nor the window.
class SocketThread {
public:
    struct ClientID {
        quint64 number = 0;
        /// The program that called. An agent's makes all its calls, each as another client.
        pid_t process = 0;

        auto operator<=>(const ClientID &) const = default;
    };
    using Request = std::variant<MCPToolRequest, CLIConnectRequest>;
    using Reply = std::variant<MCPToolResponse, CLIConnectResponse>;

    static constexpr qsizetype longestLine = 16 << 20;
    /// As many as the program can take and keep file descriptors for all else. Without one the desktop's libraries end it.
    static size_t mostClients();

    /// The token is stopped, on the thread too, when the client hangs up before it has its reply.
    using Serve = std::function<void(ClientID, Request, std::stop_token)>;

    /// `serve` is called on the thread, for the lines that are requests; all others are refused here. A client has
    /// `patience` to send its line, and the same to take its reply.
    SocketThread(Serve serve, std::chrono::milliseconds patience);
    ~SocketThread();

    /// Replaces the socket on which clients are accepted; with none, those that are there are still served.
    void acceptOn(FileDescriptor listener);
    /// Only a client's first reply counts.
    void reply(ClientID client, Reply reply);

private:
    struct Client {
        enum class Phase { sending, waiting, receiving, done };

        FileDescriptor socket;
        QDeadlineTimer deadline;
        Phase phase = Phase::sending;
        /// The line so far; later the reply.
        QByteArray bytes;
        qsizetype sentCount = 0;
        std::stop_source hangUp;
    };

    /// What other threads have left for this one.
    struct Mail {
        std::optional<FileDescriptor> listener;
        std::vector<std::pair<ClientID, Reply>> replies;
    };

    void wake();
    void run(const std::stop_token &stop);
    void waitForWork();
    void takeMail();
    void acceptClient();
    void readLine(ClientID id, Client &client);
    void classifyLine(ClientID id, Client &client);
    static void noticeHangUp(Client &client);
    void beginReply(Client &client, const Reply &reply);
    static void writeReply(Client &client);

    const Serve m_serve;
    const std::chrono::milliseconds m_patience;
    const FileDescriptor m_bell;

    std::mutex m_mutex;
    Mail m_mail;

    // Touched on the thread only.
    FileDescriptor m_listener;
    /// Given up for a moment to refuse a client when the program has none left.
    FileDescriptor m_spare;
    QDeadlineTimer m_acceptPause;
    std::map<ClientID, Client> m_clients;
    quint64 m_clientCount = 0;

    std::jthread m_thread;
};
