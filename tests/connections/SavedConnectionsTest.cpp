#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "model/connection/ConnectionJson.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "platform/OwnerCheck.h"
#include "platform/UUID.h"
#include "support/KeyRing.h"
#include "support/MongoServer.h"
#include "support/SQLTestDatabase.h"
#include "support/TestRun.h"
#include "support/Testing.h"

#include <QDir>

namespace {

QString filePath() { return applicationSupportFolder() + "/connections.json"; }

QStringList names(const ConnectionManager &manager)
{
    QStringList names;
    for (const Connection &connection : manager.connections())
        names << connection.name;
    return names;
}

/// The kinds of secret that the key ring holds for a connection.
QStringList storedKinds(const Connection &connection)
{
    QStringList kinds;
    for (const QString kind : { "connection", "sqlite-key", "ssh" }) {
        if (wait(keychainRead("brindle." + kind + '.' + uuidText(connection.id))))
            kinds << kind;
    }
    return kinds;
}

}

TEST(SavedConnections, KeepTheirOrderAcrossARestartAndAnnounceEachWrite)
{
    ConnectionManager manager;
    int writes = 0;
    notifications().observe(brindleConnectionsChanged, &manager, [&] { ++writes; });
    EXPECT_FALSE(QFile::exists(filePath()));

    Connection first { .name = "first" }, second { .name = "second" }, third { .name = "third" };
    manager.saveConnection(first);
    manager.saveConnection(second);
    manager.saveConnection(third);
    manager.saveConnection(third);
    first.name = "first, renamed";
    manager.saveConnection(first);
    second.sshConfig = SSHConfig { .host = "bastion" };
    manager.saveConnection(second);
    manager.deleteConnection(third.id);

    EXPECT_EQ(writes, 7);
    EXPECT_EQ(ConnectionManager().connections(), QList({ first, second }));
}

TEST(SavedConnections, AnUnreadableFileIsKeptAsideAndNeverOverwritten)
{
    const QByteArrayList contents { "[{\"id\":", "{}", "[{\"name\":\"from a newer version\"}]" };
    for (const QByteArray &content : contents) {
        writeFileAtomically(filePath(), content);
        ConnectionManager manager;
        EXPECT_TRUE(manager.connections().isEmpty());
        EXPECT_EQ(readFile(filePath()), content);
        manager.saveConnection({ .name = "a" });
        manager.saveConnection({ .name = "b" });
        EXPECT_EQ(names(ConnectionManager()), QStringList({ "a", "b" }));
    }
    EXPECT_EQ(readFile(filePath() + ".unreadable"), contents[0]);
    EXPECT_EQ(readFile(filePath() + ".unreadable-2"), contents[1]);
    EXPECT_EQ(readFile(filePath() + ".unreadable-3"), contents[2]);
    EXPECT_FALSE(QFile::exists(filePath() + ".unreadable-4"));
}

TEST(SavedConnections, OneThatMakesNoSenseHidesNoOthers)
{
    const Connection first { .name = "first" }, second { .name = "second" };
    Json records = QList { first, Connection { .name = "newer" }, second };
    records[1]["environment"] = "unheard of";
    const QByteArray content = jsonBytes(records);
    writeFileAtomically(filePath(), content);

    ConnectionManager manager;
    EXPECT_EQ(manager.connections(), QList({ first, second }));
    EXPECT_TRUE(manager.isFileUnreadable());
    manager.saveConnection(first);
    EXPECT_EQ(readFile(filePath() + ".unreadable"), content);
    EXPECT_EQ(ConnectionManager().connections(), QList({ first, second }));
}

TEST(SavedConnections, AFailedWriteIsThrownAndChangesNothingButKeepsNobodyFromConnecting)
{
    const QString folder = TestRun::makeFolder();
    ConnectionManager manager(folder + "/connections.json");
    const Connection kept { .name = "kept", .type = DatabaseType::sqlite, .filePath = TestRun::makeFolder() + "/a.db" };
    manager.saveConnection(kept);
    ASSERT_TRUE(QDir(folder).removeRecursively());

    notifications().observe(brindleConnectionsChanged, &manager, [] { ADD_FAILURE() << "nothing was written"; });
    EXPECT_THROW(manager.saveConnection({ .name = "saved" }), FileError);
    EXPECT_THROW(manager.deleteConnection(kept.id), FileError);
    wait(manager.connect(kept));
    EXPECT_EQ(manager.connections(), QList { kept });
}

TEST(ConnectionSecrets, LieUnderTheAccountsThatTheConnectionUsesAndGoWithIt)
{
    KeyRing::use();
    const struct {
        Connection connection;
        QStringList kinds;
    } cases[] = {
        { { .type = DatabaseType::mysql }, { "connection" } },
        { { .sshConfig = SSHConfig {} }, { "connection", "ssh" } },
        { { .sshConfig = SSHConfig { .authMethod = SSHAuthMethod::agent } }, { "connection" } },
        { { .type = DatabaseType::sqlite, .sqliteEncryptionEnabled = true }, { "sqlite-key" } },
        { { .type = DatabaseType::sqlite }, {} },
    };
    ConnectionManager manager;
    for (const auto &[connection, kinds] : cases) {
        wait(ConnectionSecrets::store(connection, { "password", "phrase" }));
        wait(ConnectionSecrets::store(connection, {}));
        EXPECT_EQ(storedKinds(connection), kinds);
        const ConnectionSecrets secrets = wait(ConnectionSecrets::read(connection));
        EXPECT_EQ(secrets.password.value_or(""), kinds.isEmpty() ? "" : "password");
        EXPECT_EQ(secrets.ssh.value_or(""), kinds.contains("ssh") ? "phrase" : "");
        manager.deleteConnection(connection.id);
        EXPECT_EQ(storedKinds(connection), QStringList());
    }

    Connection edited { .sshConfig = SSHConfig {} };
    wait(ConnectionSecrets::store(edited, { "password", "phrase" }));
    edited.sshConfig.reset();
    wait(ConnectionSecrets::removeUnused(edited));
    EXPECT_EQ(storedKinds(edited), QStringList { "connection" });
}

TEST(ConnectionSecrets, AreReleasedOnlyAfterTheOwnerCheckWhichIsAskedOnce)
{
    KeyRing::use();
    const Connection connection { .name = "Shop", .sshConfig = SSHConfig {}, .requiresTouchID = true };
    wait(ConnectionSecrets::store(connection, { "password", "phrase" }));
    QStringList reasons;
    bool isOwner = false;
    setOwnerPrompt([&](const QString &reason, const Asker &) {
        reasons << reason;
        return QtFuture::makeReadyFuture(bool(isOwner));
    });
    std::stop_source gone;
    const auto answerTo
        = [&](const Asker &asker) { return failureOf([&] { wait(ConnectionSecrets::read(connection, {}, asker)); }); };
    EXPECT_EQ(answerTo({}), "“Shop” was not opened: the user has refused it.");
    gone.request_stop();
    EXPECT_EQ(answerTo({ "An agent asks.", gone.get_token() }),
              "“Shop” was not opened: nobody has answered Brindle's question in time.");

    isOwner = true;
    reasons.clear();
    const ConnectionSecrets secrets = wait(ConnectionSecrets::read(connection));
    EXPECT_EQ(secrets.password, "password");
    EXPECT_EQ(secrets.ssh, "phrase");
    EXPECT_EQ(reasons, QStringList { "Access password for Shop" });
    setOwnerPrompt({});
}

TEST(ConnectionSecrets, ARefusedOwnerCheckEndsTheConnectWhereNoSecretIsNeededToo)
{
    KeyRing::use();
    const MongoServer mongo;
    const SQLTestDatabase file(DatabaseType::sqlite);
    ConnectionManager manager;
    for (Connection connection : { mongo.database().connection, file.connection }) {
        SCOPED_TRACE(displayName(connection.type).toStdString());
        connection.requiresTouchID = true;
        setOwnerPrompt([](const QString &, const Asker &) { return QtFuture::makeReadyFuture(false); });
        EXPECT_THROW(wait(manager.connect(connection)), ConnectRefused);
        EXPECT_THROW(wait(manager.openSaved(connection)), ConnectRefused);
        EXPECT_FALSE(manager.activeConnection());
        setOwnerPrompt([](const QString &, const Asker &) { return QtFuture::makeReadyFuture(true); });
        wait(manager.connect(connection));
        EXPECT_TRUE(manager.activeConnection());
        wait(manager.disconnect());
    }
    setOwnerPrompt({});
}
