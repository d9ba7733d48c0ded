// Servers that stop answering at any point of a connect.

#include "connections/ConnectionManager.h"
#include "support/MariaDBServer.h"
#include "support/MongoServer.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <QTcpServer>
#include <QTcpSocket>
#include <csignal>

namespace {

/// Leads to a server, and keeps from each client what comes after so many of its answers.
class SilencingRelay {
public:
    SilencingRelay(qint64 target, int answers)
    {
        m_server.listen(QHostAddress::LocalHost);
        QObject::connect(&m_server, &QTcpServer::newConnection, &m_server, [=, this] {
            QTcpSocket *client = m_server.nextPendingConnection();
            auto *server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, quint16(target));
            QObject::connect(client, &QTcpSocket::readyRead, server, [=] { server->write(client->readAll()); });
            QObject::connect(server, &QTcpSocket::readyRead, client, [=, this, left = answers]() mutable {
                const QByteArray answer = server->readAll();
                if (left-- > 0)
                    client->write(answer);
                else
                    m_isSilent = true;
            });
        });
    }

    quint16 port() const { return m_server.serverPort(); }
    bool isSilent() const { return m_isSilent; }

private:
    QTcpServer m_server;
    bool m_isSilent = false;
};

TEST(SilentServer, AStopEndsTheConnectWhereverItHasCome)
{
    const MongoServer mongo;
    qputenv("SSL_CERT_FILE", Certificates::authority().toUtf8());
    TestDatabase encrypted = MariaDBServer::createDatabaseWithTLS(Certificates::Kind::good);
    encrypted.connection.sslMode = SSLMode::require;
    for (const TestDatabase &database :
         { PostgreSQLServer::createDatabase(), MariaDBServer::createDatabase(), encrypted, mongo.database() }) {
        for (int answers = 0;; ++answers) {
            SCOPED_TRACE(displayName(database.connection.type).toStdString() + std::to_string(answers));
            const SilencingRelay relay(database.connection.port, answers);
            Connection connection = database.connection;
            connection.port = relay.port();
            ConnectionManager manager;
            std::stop_source stop;
            auto attempt = manager.connect(connection, stop.get_token(), { .password = database.password });
            ASSERT_TRUE(eventually([&] { return relay.isSilent() || !manager.isConnecting(); }));
            stop.request_stop();
            const QDeadlineTimer seconds(3000);
            const QString failure = failureOf([&] { wait(std::move(attempt)); });
            EXPECT_FALSE(seconds.hasExpired());
            if (failure.isEmpty()) {
                EXPECT_GT(answers, 2);
                break;
            }
            EXPECT_THAT(failure.toStdString(), testing::HasSubstr("cancelled"));
        }
    }
}

TEST(SilentServer, DoesNotKeepTheUserFromLeavingIt)
{
    const TestDatabase database = PostgreSQLServer::createDatabase();
    ConnectionManager manager;
    const auto logIn = [&] { wait(manager.connect(database.connection, {}, { .password = database.password })); };
    for (const bool isForAnother : { true, false }) {
        logIn();
        const auto engine = manager.activeEngineAs<SQLDatabaseEngine>();
        const auto running = engine->execute("SELECT pg_sleep(600)");
        const auto process = [&database] {
            return PostgreSQLServer::query(database,
                                           "SELECT pid FROM pg_stat_activity WHERE datname = "
                                           "current_database() AND query = 'SELECT pg_sleep(600)'")
                .toInt();
        };
        ASSERT_TRUE(eventually(process));
        // The server goes on taking requests to cancel, but the process of this session no longer hears them.
        const pid_t frozen = process();
        kill(frozen, SIGSTOP);
        const auto thaw = qScopeGuard([frozen] { kill(frozen, SIGCONT); });
        const QDeadlineTimer seconds(10'000);
        if (isForAnother)
            logIn();
        else
            wait(manager.disconnect());
        EXPECT_FALSE(seconds.hasExpired());
        EXPECT_EQ(manager.activeEngineAs<SQLDatabaseEngine>() != nullptr, isForAnother);
        EXPECT_FALSE(running.isFinished());
    }
}

}
