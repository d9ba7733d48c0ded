#include "connections/ssh/SSHConfigResolver.h"

#include "support/SSHServer.h"
#include "support/Testing.h"

using namespace SSHConfigResolver;

TEST(SSHConfigResolver, ListsTheAliasesWithTheSettingsOfTheirOwnBlock)
{
    EXPECT_TRUE(parseConfigFile().isEmpty());
    appendToSSHFile("config", R"(
User nobodys
Host web	db *.internal !secret
    HostName = 10.0.0.5
    USER   first
    User =last
    IdentityFile ~/keys/a~b
    IdentityFile second
    # Port 1
Host *
    Port 2
Host bastion
    Port 2222
    User=ignored
Match host bastion
    HostName nobodys
Host odd
    Port 22
    Port many)");

    QStringList entries;
    for (const SSHConfigEntry &entry : parseConfigFile()) {
        entries << QStringList { entry.host, entry.hostname.value_or("-"), QString::number(entry.port.value_or(0)),
                                 entry.user.value_or("-"), entry.identityFile.value_or("-") }
                       .join(' ');
    }
    const QString shared = " 10.0.0.5 0 last " + QDir::homePath() + "/keys/a~b";
    EXPECT_EQ(entries, QStringList({ "web" + shared, "db" + shared, "bastion - 2222 - -", "odd - 0 - -" }));
}

TEST(SSHConfigResolver, AsksTheSystemsClientAndNeverPassesAHostAsAnOption)
{
    const auto resolved = wait(resolve("deploy@nobodys-alias.test"));
    ASSERT_TRUE(resolved);
    EXPECT_EQ(resolved->hostname, "nobodys-alias.test");
    EXPECT_EQ(resolved->user, "deploy");

    const QString log = TestRun::makeFolder() + "/log";
    wait(resolve("-E" + log));
    EXPECT_FALSE(QFile::exists(log));
    EXPECT_FALSE(wait(resolve("")));
}

TEST(SSHConfigResolver, TakesTheFirstLineOfEachSetting)
{
    const auto resolved = parseResolvedConfig("user me\nhostname h\nidentityfile ~/.ssh/a\nidentityfile b\n"
                                              "proxycommand nc %h %p\n");
    ASSERT_TRUE(resolved);
    EXPECT_EQ(resolved->port, 22);
    EXPECT_EQ(resolved->identityFile, QDir::homePath() + "/.ssh/a");
    EXPECT_EQ(resolved->proxyCommand, "nc %h %p");
    EXPECT_FALSE(parseResolvedConfig("user me\nport 22\n"));

    appendToSSHFile("b", "a key");
    const auto withKey = parseResolvedConfig("hostname h\nidentityfile ~/.ssh/a\nidentityfile ~/.ssh/b\n");
    EXPECT_EQ(withKey->identityFile, QDir::homePath() + "/.ssh/b") << "the first that exists";
}
