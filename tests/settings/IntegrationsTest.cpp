#include "SettingsTest.h"

#include "connections/ssh/hostkeys/HostKeyStore.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "settings/integrations/IntegrationsSettingsView.h"
#include "settings/integrations/KnownHostList.h"
#include "ui/controls/SegmentedPicker.h"
#include "wire/CLIToolLink.h"
#include "wire/MCPInstaller.h"

#include <QDialog>
#include <QProcess>

namespace {

class Integrations : public SettingsTest {
protected:
    enum Section { commandLine, mcpServer, sshHosts };

    void openSection(Section section)
    {
        for (const char *name : { "/brin", "/brindle-mcp" }) {
            writeFileAtomically(programs + name, "");
            QFile::setPermissions(programs + name, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        }
        open([this] { return new IntegrationsSettingsView({ home, programs, { systemFolder } }, { home, programs }); });
        for (int step = 0; step < section; ++step)
            QTest::keyClick(control<SegmentedPicker>("Integration"), Qt::Key_Right);
    }
    void answer(const QString &button)
    {
        const QPointer<QDialog> sheet = waitForSheet();
        clickButton(sheet, button);
        ASSERT_TRUE(eventually([&sheet] { return !sheet; }));
    }
    static QByteArray keygen(const QStringList &arguments)
    {
        QProcess process;
        process.start("ssh-keygen", arguments);
        process.waitForFinished(-1);
        return process.readAllStandardOutput();
    }
    /// "TYPE KEY"
    static QByteArray newKey(const QString &type)
    {
        const QString path = TestRun::makeFolder() + "/key";
        keygen({ "-q", "-t", type, "-N", "", "-C", "", "-f", path });
        return readFile(path + ".pub")->trimmed();
    }

    const QString home = TestRun::makeFolder();
    const QString programs = TestRun::makeFolder();
    const QString systemFolder = TestRun::makeFolder();
};

TEST_F(Integrations, LinkTheCommandLineToolAfterAskingAndRemoveIt)
{
    const QString link = systemFolder + "/brin";
    openSection(commandLine);
    click("Install Command Line Tool");
    answer("Cancel");
    EXPECT_TRUE(says("Not Installed"));
    EXPECT_FALSE(QFile::exists(link));

    click("Install Command Line Tool");
    answer("Install");
    EXPECT_TRUE(comesToSay("CLI Tool Installed"));
    answer("OK");
    EXPECT_EQ(QFile::symLinkTarget(link), programs + "/brin");
    EXPECT_TRUE(says(link));
    savePictures(window.get(), "settings-command-line");

    click("Uninstall Command Line Tool");
    answer("OK");
    EXPECT_TRUE(says("Not Installed"));
    EXPECT_FALSE(QFile::exists(link));

    QFile::link(programs + "/brindle-mcp", link);
    openSection(commandLine);
    EXPECT_TRUE(says("Installed (points to " + programs + "/brindle-mcp)"));

    QFile::remove(link);
    writeFileAtomically(link, "another program");
    openSection(commandLine);
    EXPECT_TRUE(says("Not Installed"));
    click("Install Command Line Tool");
    answer("Install");
    EXPECT_TRUE(comesToSay("CLI Tool Installed"));
    answer("OK");
    EXPECT_EQ(readFile(link), "another program");
}

TEST_F(Integrations, EnterTheServerBesideWhatAClientHasAndLeaveABrokenFileAlone)
{
    const MCPInstaller installer(home, programs);
    const auto sound = *installer.client("cursor");
    const auto broken = *installer.client("windsurf");
    for (const auto &[client, content] :
         { std::pair { sound, R"({"theme": 1, "mcpServers": {"other": {}}})" }, { broken, "{ half" } }) {
        QDir().mkpath(QFileInfo(client.configPath).path());
        writeFileAtomically(client.configPath, content);
    }
    openSection(mcpServer);
    click("Install MCP Server");
    for (const char *text : { "Configured", "Not on this machine", "Error: ", "Restart your AI assistant" })
        EXPECT_TRUE(says(text)) << text;
    const Json written = parseJson(*readFile(sound.configPath));
    EXPECT_TRUE(written.contains("theme") && written["mcpServers"].contains("other"));
    EXPECT_EQ(written["mcpServers"]["brindle"]["command"].get<QString>(), programs + "/brindle-mcp");
    EXPECT_EQ(readFile(broken.configPath), "{ half");

    EXPECT_FALSE(says("AI agents can INSERT"));
    click("Allow write operations");
    EXPECT_TRUE(says("AI agents can INSERT"));
    savePictures(window.get(), "settings-mcp");

    click("Install MCP Server");
    EXPECT_TRUE(says("All detected clients are already configured."));
    click("Enable MCP Server");
    EXPECT_FALSE(findButton(window.get(), "Install MCP Server"));
}

TEST_F(Integrations, ListHostsWithTheFingerprintsThatOpenSSHPrints)
{
    const QString path = home + "/known_hosts";
    const QByteArray key = newKey("ecdsa");
    writeFileAtomically(path, "db " + key + '\n');
    const QString fingerprint = keygen({ "-lf", path }).split(' ').value(1);

    const std::pair<QByteArray, QString> hosts[] {
        { "db", "db" },           { "[db]:2222", "db:2222" }, { "[db]:22", "db" },  { "[db]:abc", "db" },
        { "db:2222", "db:2222" }, { "[db", "[db" },           { "\t a,b ", "a,b" },
    };
    for (const auto &[field, shown] : hosts) {
        writeFileAtomically(path, "# a b c\n\ntoo short\n" + field + ' ' + key + " comment\r\nbad ssh-rsa ?\n");
        const QList<KnownHostEntry> entries = parseKnownHosts(path);
        ASSERT_EQ(entries.size(), 2) << shown;
        EXPECT_EQ(entries[0].displayHost, shown);
        EXPECT_EQ(entries[0].keyTypeBadge, "ECDSA-NISTP256");
        EXPECT_EQ(entries[0].fingerprint, fingerprint);
        EXPECT_EQ(entries[1].fingerprint, "unknown");
    }
}

TEST_F(Integrations, RemovingAHostLeavesEveryOtherLineAndTheUsersFileAlone)
{
    const QString appFile = HostKeyStore::appKnownHostsPath();
    const QString userFile = HostKeyStore::userKnownHostsPath();
    QFile::remove(userFile);
    openSection(sshHosts);
    EXPECT_TRUE(comesToSay("No trusted hosts yet"));
    savePictures(window.get(), "settings-ssh-empty");

    const QByteArray key = ' ' + newKey("ed25519") + '\n';
    const QByteArray kept = "# mine \xFF\n\n  [kept]:2222" + key;
    writeFileAtomically(appFile, "gone" + key + kept + " gone" + key);
    QDir().mkpath(QFileInfo(userFile).path());
    writeFileAtomically(userFile, "own" + key);
    openSection(sshHosts);
    ASSERT_TRUE(comesToSay(appFile));
    EXPECT_FALSE(findButton(window.get(), "Remove Selected")->isEnabled());
    QTest::mouseClick(window->findChild<QListWidget *>()->viewport(), Qt::LeftButton, {}, { 200, 20 });
    savePictures(window.get(), "settings-ssh");
    click("Remove Selected");
    answer("Cancel");
    EXPECT_EQ(HostKeyStore::knownKeys("gone").size(), 2);
    click("Remove Selected");
    answer("Remove");
    EXPECT_TRUE(eventually([&] { return readFile(appFile) == kept; }));
    EXPECT_TRUE(eventually([this] { return !findButton(window.get(), "Remove Selected")->isEnabled(); }));

    click("Remove All");
    answer("Remove All");
    EXPECT_TRUE(eventually([&] { return !says(appFile); }));
    EXPECT_FALSE(QFile::exists(appFile));
    EXPECT_EQ(readFile(userFile), "own" + key);
    QFile::remove(userFile);
}

}
