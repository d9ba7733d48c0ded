#pragma once

#include "connections/ssh/SSHTunnelManager.h"
#include "support/EchoServer.h"
#include "support/LoopbackClient.h"
#include "support/SSHServer.h"
#include "support/Testing.h"

/// Tunnels that lead to the echo server.
class Tunnels : public testing::Test {
protected:
    static Connection toEcho(const SSHConfig &config)
    {
        return { .host = "127.0.0.1", .port = echoServerPort(), .sshConfig = config };
    }

    static bool echoes(quint16 port)
    {
        const LoopbackClient client(port);
        client.send("echo\nhello");
        return client.receive(5) == "hello";
    }

    static bool isClosed(quint16 port)
    {
        return !failureOf([port] { LoopbackClient { port }; }).isEmpty();
    }

    quint16 open(const SSHConfig &config, const QUuid &id = QUuid::createUuid())
    {
        return wait(m_tunnels.createTunnel(toEcho(config), {}, id));
    }

    /// Empty when a tunnel came about and carries bytes.
    QString failureToOpen(const SSHConfig &config, const std::optional<QString> &secret = {}, std::stop_token stop = {})
    {
        return failureOf([&] {
            EXPECT_TRUE(echoes(wait(m_tunnels.createTunnel(toEcho(config), secret, QUuid::createUuid(), stop))));
        });
    }

    SSHTunnelManager m_tunnels;
};
