#include "Tunnels.h"
#include "model/UserSettings.h"
#include "platform/files/Folders.h"

#include <QLocalServer>
#include <QLocalSocket>
#include <QProcess>
#include <csignal>

namespace {

using SSHLogin = Tunnels;

class Agent {
public:
    explicit Agent(const QStringList &keyPaths)
    {
        m_process.start("ssh-agent", { "-D", "-a", socketPath });
        EXPECT_TRUE(m_process.waitForReadyRead(60'000));
        for (const QString &path : keyPaths)
            EXPECT_EQ(QProcess::execute("env", { "SSH_AUTH_SOCK=" + socketPath, "ssh-add", "-q", path }), 0);
    }
    ~Agent()
    {
        m_process.kill();
        m_process.waitForFinished();
    }

    const QString socketPath = TestRun::makeFolder() + "/agent";

private:
    QProcess m_process;
};

SSHConfig agentLogin(const SSHServer &server, const std::optional<QString> &socketPath)
{
    SSHConfig config = server.passwordLogin();
    config.authMethod = SSHAuthMethod::agent;
    config.agentSocket = socketPath;
    return config;
}

}

TEST_F(SSHLogin, LetsInWhoeverHasThePasswordOrAKey)
{
    const SSHServer server = SSHServer::shared().trusted();
    ASSERT_TRUE(QFile::copy(server.keyPath("rsa"), expandTilde("~/.ssh/id_rsa")));
    SSHConfig defaultKey = server.keyLogin();
    defaultKey.keyPath.reset();
    const QString wrongPassword = "SSH authentication failed: wrong password", badKey = "SSH key rejected by server",
                  noKey = "The SSH key cannot be opened. Check its passphrase and its file.";
    ASSERT_TRUE(QFile::copy(server.keyPath("locked"), expandTilde("~/.ssh/id_locked")));
    SSHConfig lockedAlone = server.keyLogin();
    lockedAlone.keyPath = "~/.ssh/id_locked";

    const struct {
        const char *name;
        SSHConfig config;
        std::optional<QString> secret;
        QString failure;
    } cases[] = {
        { "password", server.passwordLogin(), SSHServer::password, "" },
        { "wrong password", server.passwordLogin(), "guess", wrongPassword },
        { "no password", server.passwordLogin(), {}, wrongPassword },
        { "RSA", server.keyLogin("rsa"), {}, "" },
        { "ed25519", server.keyLogin("ed25519"), {}, "" },
        { "default key, without its public half", defaultKey, {}, "" },
        { "passphrase", server.keyLogin("locked"), SSHServer::passphrase, "" },
        { "wrong passphrase", server.keyLogin("locked"), "guess", noKey },
        { "no passphrase", server.keyLogin("locked"), {}, noKey },
        { "wrong passphrase without the public half", lockedAlone, "guess", noKey },
        { "foreign key", server.keyLogin("stranger"), {}, badKey },
        { "missing key", server.keyLogin("missing"), {}, noKey },
    };
    for (const auto &[name, config, secret, failure] : cases)
        EXPECT_EQ(failureToOpen(config, secret), failure) << name;
}

TEST_F(SSHLogin, AnswersAServerThatAsksForThePassword)
{
    const SSHServer server = SSHServer::own({ "-o", "UsePAM=yes", "-o", "PasswordAuthentication=no" }).trusted();
    EXPECT_EQ(failureToOpen(server.passwordLogin(), SSHServer::password), "");
    EXPECT_EQ(failureToOpen(server.passwordLogin(), "guess"), "SSH authentication failed: wrong password");
}

TEST_F(SSHLogin, TriesEachKeyOfTheAgentThatTheConnectionNames)
{
    const SSHServer server = SSHServer::shared().trusted();
    const Agent foreign({ server.keyPath("stranger") }), empty({});
    const Agent rsa({ server.keyPath("rsa") }), second({ server.keyPath("stranger"), server.keyPath("ed25519") });
    const QString rejected = "No SSH keys accepted by agent";

    EXPECT_EQ(failureToOpen(agentLogin(server, foreign.socketPath)), rejected);
    EXPECT_EQ(failureToOpen(agentLogin(server, empty.socketPath)), rejected);
    EXPECT_EQ(failureToOpen(agentLogin(server, "/no/such/agent")), rejected);
    EXPECT_EQ(failureToOpen(agentLogin(server, rsa.socketPath)), "");
    EXPECT_EQ(failureToOpen(agentLogin(server, second.socketPath)), "");
    EXPECT_EQ(qEnvironmentVariable("SSH_AUTH_SOCK"), second.socketPath);
    EXPECT_EQ(failureToOpen(agentLogin(server, {})), rejected)
        << "one connection's agent is not the next one's default";
}

TEST_F(SSHLogin, LetsGoOfAnAgentThatNeverAnswers)
{
    QLocalServer agent;
    ASSERT_TRUE(agent.listen(TestRun::makeFolder() + "/agent"));
    std::stop_source stop;
    QObject::connect(&agent, &QLocalServer::newConnection, [&] { stop.request_stop(); });

    EXPECT_EQ(failureToOpen(agentLogin(SSHServer::shared().trusted(), agent.fullServerName()), {}, stop.get_token()),
              UserCancelled().message());
    const QLocalSocket *socket = agent.nextPendingConnection();
    EXPECT_TRUE(eventually([&] { return socket->state() == QLocalSocket::UnconnectedState; }));
}

TEST_F(SSHLogin, AServerThatFallsSilentOrAwayIsNoWrongPassword)
{
    settings().setValue(UserSettings::connectionTimeoutSeconds, 5);
    for (const int signal : { SIGSTOP, SIGKILL }) {
        const SSHServer server = SSHServer::own();
        m_tunnels.setHostKeyPrompt([&](const HostKeyQuestion &, std::stop_token) {
            server.signal(signal);
            return QtFuture::makeReadyFuture(HostKeyAnswer::connectOnce);
        });
        EXPECT_EQ(failureToOpen(server.passwordLogin(), SSHServer::password),
                  "Cannot reach SSH server: No answer during login");
        server.signal(SIGKILL);
    }
}
