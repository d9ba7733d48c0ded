#include "Tunnels.h"
#include "connections/ssh/hostkeys/HostKeyStore.h"
#include "model/UserSettings.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/waiting/SerialQueue.h"

#include <QProcess>

namespace {

using Kind = HostKeyQuestion::Kind;

QByteArray sshKeygen(const QStringList &arguments)
{
    QProcess process;
    process.start("ssh-keygen", arguments);
    EXPECT_TRUE(process.waitForFinished(60'000) && process.exitCode() == 0);
    return process.readAllStandardOutput();
}

class HostKeys : public Tunnels {
protected:
    HostKeys()
    {
        m_tunnels.setHostKeyPrompt([this](const HostKeyQuestion &question, std::stop_token) {
            m_question = question;
            return runInBackground([answer = m_answer, delay = m_delay] {
                std::this_thread::sleep_for(delay);
                return answer;
            });
        });
    }

    QString connectAnswering(HostKeyAnswer answer)
    {
        m_answer = answer;
        m_question.reset();
        return failureToOpen(m_server.keyLogin());
    }

    std::optional<Kind> askedAbout() const { return m_question ? std::optional(m_question->kind) : std::nullopt; }
    static std::optional<QByteArray> appFile() { return readFile(HostKeyStore::appKnownHostsPath()); }

    const SSHServer m_server = SSHServer::shared();
    const QByteArray m_name = "[127.0.0.1]:" + QByteArray::number(m_server.port());
    const QByteArray m_otherKey = readFile(m_server.keyPath("stranger.pub"))->trimmed();
    std::optional<HostKeyQuestion> m_question;
    HostKeyAnswer m_answer = HostKeyAnswer::refuse;
    std::chrono::seconds m_delay {};
};

}

TEST_F(HostKeys, AsksOnlyAboutUnknownAndChangedKeys)
{
    const QByteArray key = m_server.hostKey();
    const struct {
        const char *name;
        QByteArray knownHosts;
        std::optional<Kind> question;
    } cases[] = {
        { "nothing known", "", Kind::unknownHost },
        { "known by ed25519", m_name + ' ' + key, {} },
        { "known by ECDSA", m_name + ' ' + m_server.hostKey("ecdsa"), {} },
        { "known by RSA", m_name + ' ' + m_server.hostKey("rsa"), {} },
        { "among names, behind bad lines", "nonsense\n# note\nh ssh-rsa !!\nother," + m_name + '\t' + key + " me", {} },
        { "same key on port 22", "127.0.0.1 " + key, {} },
        { "other key on port 22", "127.0.0.1 " + m_otherKey, Kind::unknownHost },
        { "same key for another host", "[127.0.0.10]:1 " + key, Kind::unknownHost },
        { "other key revoked", m_name + ' ' + key + "\n@revoked * " + m_otherKey, {} },
        { "other key", m_name + ' ' + m_otherKey, Kind::keyChanged },
    };
    for (const auto &[name, knownHosts, question] : cases) {
        TestRun::renewHome();
        appendToSSHFile("known_hosts", knownHosts);
        EXPECT_EQ(connectAnswering(HostKeyAnswer::connectOnce), "") << name;
        EXPECT_EQ(askedAbout(), question) << name;
        EXPECT_EQ(appFile(), std::nullopt) << name;
    }
}

TEST_F(HostKeys, ARevokedKeyIsRefusedUnasked)
{
    const QByteArray key = m_server.hostKey();
    QByteArray allRevoked;
    for (const char *kind : { "ed25519", "ecdsa", "rsa" })
        allRevoked += "@revoked\t" + m_name + ' ' + m_server.hostKey(kind) + '\n';
    const QByteArray cases[] { allRevoked, m_name + ' ' + key + "\n@revoked * " + key };
    for (const QByteArray &knownHosts : cases) {
        TestRun::renewHome();
        appendToSSHFile("known_hosts", knownHosts);
        EXPECT_THAT(connectAnswering(HostKeyAnswer::trustAndSave).toStdString(), testing::HasSubstr("revoked"));
        EXPECT_EQ(askedAbout(), std::nullopt);
    }
}

TEST_F(HostKeys, ReadsNamesThatOpenSSHHasHashed)
{
    for (const QByteArray &key : { m_server.hostKey("rsa"), m_otherKey }) {
        TestRun::renewHome();
        appendToSSHFile("known_hosts", m_name + ' ' + key);
        sshKeygen({ "-H", "-f", expandTilde("~/.ssh/known_hosts") });
        connectAnswering(HostKeyAnswer::connectOnce);
        EXPECT_EQ(askedAbout(), key == m_otherKey ? std::optional(Kind::keyChanged) : std::nullopt);
    }
}

TEST_F(HostKeys, AnUnknownHostIsRefusedOrSavedInAFormThatOpenSSHReads)
{
    const QByteArray usersEntry = "elsewhere " + m_otherKey;
    appendToSSHFile("known_hosts", usersEntry);
    writeFileAtomically(HostKeyStore::appKnownHostsPath(), "damaged line");
    EXPECT_EQ(connectAnswering(HostKeyAnswer::refuse), "Host key verification failed");
    EXPECT_EQ(appFile(), "damaged line");

    EXPECT_EQ(connectAnswering(HostKeyAnswer::trustAndSave), "");
    EXPECT_TRUE(appFile()->startsWith("damaged line\n" + usersEntry + '\n' + m_name + ' ')) << QString(*appFile());
    EXPECT_EQ(readFile(expandTilde("~/.ssh/known_hosts")), usersEntry + '\n');
    const QByteArray listed = sshKeygen({ "-l", "-F", m_name, "-f", HostKeyStore::appKnownHostsPath() });
    EXPECT_TRUE(listed.simplified().split(' ').contains(m_question->key.fingerprint().toUtf8())) << QString(listed);

    EXPECT_EQ(connectAnswering(HostKeyAnswer::refuse), "");
}

TEST_F(HostKeys, AChangedKeyIsRefusedUntilItIsAccepted)
{
    appendToSSHFile("known_hosts", m_name + ' ' + m_otherKey);
    const QString failure = connectAnswering(HostKeyAnswer::refuse);
    EXPECT_EQ(failure,
              "Host key mismatch for 127.0.0.1. Expected stored key, received " + m_question->key.fingerprint() + '.');
    EXPECT_EQ(connectAnswering(HostKeyAnswer::trustAndSave), "");
    EXPECT_EQ(connectAnswering(HostKeyAnswer::refuse), "");
}

TEST_F(HostKeys, NeitherASlowAnswerNorAFailedSaveStopsTheConnection)
{
    ASSERT_TRUE(QDir().mkpath(HostKeyStore::appKnownHostsPath()));
    settings().setValue(UserSettings::connectionTimeoutSeconds, 5);
    m_delay = std::chrono::seconds(6);
    EXPECT_EQ(connectAnswering(HostKeyAnswer::trustAndSave), "");
}

TEST_F(HostKeys, WithNobodyToAskAnUnknownHostIsRefusedWhicheverAddressAnswers)
{
    m_tunnels.setHostKeyPrompt({});
    SSHConfig config = m_server.keyLogin();
    config.host = "localhost"; // ::1 comes first, and nothing listens there
    EXPECT_EQ(failureToOpen(config), "Host key verification failed");
}
