#pragma once

#include "support/Silence.h"

#include <QTcpServer>
#include <QTcpSocket>

/// A line to a server on this machine that breaks on cue. Afterwards it takes new connections as before. It works on
/// the event loop of the test, so that must not be blocked.
class CuttingRelay {
public:
    /// With `lost` the server never gets the fatal word; with `delivered` it has answered, and nobody hears it. With
    /// `unanswered` the client is not even told that the line is cut.
    enum class LastWord { lost, delivered, unanswered };

    explicit CuttingRelay(qint64 targetPort) : m_targetPort(quint16(targetPort))
    {
        m_listener.listen(QHostAddress::LocalHost);
        QObject::connect(&m_listener, &QTcpServer::newConnection, &m_listener,
                         [this] { join(m_listener.nextPendingConnection()); });
    }

    quint16 port() const { return m_listener.serverPort(); }

    /// Breaks the line, once, when a client sends something that holds this word.
    void cutAt(const QByteArray &word, LastWord fate)
    {
        m_fatalWord = word;
        m_fate = fate;
    }

    bool hasCut() const { return m_fatalWord.isEmpty(); }

    /// As when a server crashes: it says this, and closes the lines of its clients.
    void hangUp(const QByteArray &lastWord) const
    {
        for (auto *client : m_listener.findChildren<QTcpSocket *>(Qt::FindDirectChildrenOnly)) {
            client->write(lastWord);
            client->disconnectFromHost();
        }
    }

    /// As when a laptop has woken up in a dead spot: nothing gets through, old or new, and nobody says so.
    void fallSilent() const { forEachSocket(silence); }
    /// As when the network is back.
    void goOn() const { forEachSocket(endSilence); }
    /// For new connections only: those of before are forgotten.
    void answerAgain() const { endSilence(m_listener.socketDescriptor()); }

    /// New connections lead to this server, as a load balancer may lead them.
    void leadTo(qint64 targetPort) { m_targetPort = quint16(targetPort); }

    /// Like a tunnel that carries the connections of before and no further.
    void refuseOthers() { m_listener.close(); }

    std::function<void()> onConnection = [] { };

private:
    void forEachSocket(void (*change)(qintptr)) const
    {
        change(m_listener.socketDescriptor());
        for (const auto *client : m_listener.findChildren<QTcpSocket *>(Qt::FindDirectChildrenOnly)) {
            if (const qintptr socket = client->socketDescriptor(); socket >= 0)
                change(socket);
        }
    }

    void join(QTcpSocket *client)
    {
        onConnection();
        auto *server = new QTcpSocket(client);
        server->connectToHost(QHostAddress::LocalHost, m_targetPort);
        const auto isCut = std::make_shared<bool>(false);
        QObject::connect(client, &QTcpSocket::readyRead, server, [=, this] {
            const QByteArray request = client->readAll();
            if (!m_fatalWord.isEmpty() && request.contains(m_fatalWord)) {
                m_fatalWord.clear();
                *isCut = true;
                if (m_fate == LastWord::lost)
                    return client->abort();
            }
            server->write(request);
        });
        QObject::connect(server, &QTcpSocket::readyRead, client, [=, this] {
            const QByteArray answer = server->readAll();
            if (!*isCut)
                client->write(answer);
            else if (m_fate != LastWord::unanswered)
                client->abort();
        });
        QObject::connect(client, &QTcpSocket::disconnected, server, &QTcpSocket::abort);
        QObject::connect(server, &QTcpSocket::disconnected, client, &QTcpSocket::disconnectFromHost);
    }

    quint16 m_targetPort;
    QTcpServer m_listener;
    QByteArray m_fatalWord;
    LastWord m_fate = LastWord::delivered;
};
