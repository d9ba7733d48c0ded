/*
 * Works the connection editor through its widgets against test servers, then compares the
 * connection list, the keychain, the files and the notifications. A test fills the form with
 * openFilledWith, openSaved or type, and presses a button in one of two ways: resultOf returns the
 * message shown while the editor stays open, and clickAndWaitUntilClosed is for presses that
 * should end it. Connecting is asynchronous, so conditions are awaited. Some tests lock the key
 * ring, block the record file or set the owner prompt, so the fixture puts the key ring and the
 * prompt back.
 */
#include "EditorFixture.h"

#include "connectioneditor/ConnectionForm.h"
#include "model/NotificationNames.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "platform/OwnerCheck.h"
#include "support/KeyRing.h"
#include "support/MariaDBServer.h"
#include "support/MongoServer.h"
#include "support/PostgreSQLServer.h"
#include "support/SSHServer.h"

#include <QScrollArea>
#include <QScrollBar>
#include <QDirIterator>
#include <QLineEdit>
#include <QPushButton>
#include <QTcpServer>
#include <QTcpSocket>

using testing::ElementsAre;

class ConnectionEditorTest : public EditorFixture {
protected:
    ConnectionEditorTest()
    {
        // Some tests lock or stop the key ring, so each one begins by making it usable.
        KeyRing::use();
        notifications().observe(brindleConnecting, &window, [this] { announced << "connecting"; });
        notifications().observe(brindleConnectionFailed, &window, [this] { announced << "failed"; });
        notifications().observe(brindleDisconnected, &window, [this] { announced << "disconnected"; });
        notifications().observe(brindleConnected, &window, [this](const ConnectedInfo &info) {
            // The count of tables shows that the schema was already loaded when the connection was
            // announced.
            announced << QString("connected to %1 tables").arg(info.schema.tables().size());
        });
    }
    // A test's prompt may refer to its local variables, so it must not outlive the test.
    ~ConnectionEditorTest() override { setOwnerPrompt({}); }

    void fillInTunnel(const SSHServer &server)
    {
        // The click toggles the option, so the tunnel has to be off when this is called.
        click("Connect through an SSH tunnel");
        type("sshHost", "127.0.0.1");
        type("sshPort", QString::number(server.port()));
        type("sshUser", server.passwordLogin().user);
        type("sshPassword", SSHServer::password);
    }

    void openSaved(const Connection &connection, const ConnectionSecrets &secrets)
    {
        // Record and secrets must be in place before the editor opens, because it looks them up
        // for itself.
        manager.saveConnection(connection);
        wait(ConnectionSecrets::store(connection, secrets));
        openEditor(connection);
        // Saved secrets are looked up asynchronously, and "Remove" shows that one was found. The
        // connection therefore needs at least one saved secret, or the wait fails.
        ASSERT_TRUE(eventually([this] { return findButton(editor, "Remove"); }));
    }

    static bool anyFileHolds(const QString &secret)
    {
        // Searches both folders where the app keeps files, with subfolders and hidden files, for
        // the secret as plain UTF-8 text.
        for (const QString &folder : { applicationSupportFolder(), configurationFolder() }) {
            for (QDirIterator file(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); file.hasNext();) {
                if (readFile(file.next())->contains(secret.toUtf8()))
                    return true;
            }
        }
        return false;
    }

    // Notifications in the order of their arrival, so that a test can compare the whole sequence.
    QStringList announced;
};

TEST_F(ConnectionEditorTest, ConnectsToEveryKindOfServer)
{
    MongoServer mongo({ .password = "p@ss/word" });
    // MongoDB has no CREATE TABLE; inserting one empty document creates the collection, so "1
    // tables" holds for all three servers.
    mongo.insert("orders", "[{}]");
    const QString table = "CREATE TABLE orders (id int)";
    for (const TestDatabase &database :
         { PostgreSQLServer::createDatabase(table), MariaDBServer::createDatabase(table), mongo.database() }) {
        SCOPED_TRACE(displayName(database.connection.type));
        announced.clear();
        openFilledWith(database);
        int closings = 0;
        QObject::connect(editor, &QDialog::finished, [&closings] { ++closings; });
        // Return in a text field must press Connect, and the count of closings shows that the
        // dialog finishes once and not again when the connection arrives.
        QTest::keyClick(field("database"), Qt::Key_Return);
        ASSERT_TRUE(eventually([this] { return !editor; })) << visibleTexts(editor).join(" | ");
        EXPECT_EQ(closings, 1);
        EXPECT_THAT(announced, ElementsAre("connecting", "connected to 1 tables"));
        EXPECT_EQ(manager.activeConnection()->id, manager.connections().last().id);
        // No name was typed, so the record is named after its database.
        EXPECT_EQ(manager.connections().last().name, database.connection.database);
    }
}

TEST_F(ConnectionEditorTest, ATestNamesTheStepThatFailedAndSavesNothing)
{
    const TestDatabase database = PostgreSQLServer::createDatabase();
    openFilledWith(database);
    fillInTunnel(SSHServer::shared().trusted());
    // The right values have to pass first; otherwise a failure below could not be laid to the one
    // field that was spoilt.
    EXPECT_EQ(resultOf("Test Connection"), "✓ Connected");
    savePictures(&window, "connection-editor-tested");

    const QString closedPort = QString::number(TestRun::freePort());
    // namesTunnel is true where the database server itself answered, as its message alone would
    // not tell that the way led through SSH. Where the SSH step failed, the message speaks of SSH
    // or the port already and gets no such ending.
    const struct {
        const char *field;
        QString wrong, expected;
        bool namesTunnel;
    } cases[] = {
        { "sshPort", closedPort, closedPort, false },
        { "sshPassword", "wrong", "SSH authentication failed", false },
        { "port", closedPort, "The SSH server could not connect to 127.0.0.1, port " + closedPort, false },
        { "database", "nowhere", "database \"nowhere\" does not exist", true },
        { "password", "wrong", "password authentication failed", true },
    };
    for (const auto &[name, wrong, expected, namesTunnel] : cases) {
        const QString right = field<QLineEdit>(name)->text();
        type(name, wrong);
        const QString result = resultOf("Test Connection");
        EXPECT_TRUE(result.contains(expected)) << name << ": " << result;
        EXPECT_EQ(result.endsWith("(through SSH server 127.0.0.1)"), namesTunnel) << result;
        savePicture(&window, QString("connection-editor-wrong-") + name);
        // Putting the right value back keeps one field wrong at a time. The edit must also clear
        // the old result, which no longer fits the form.
        type(name, right);
        EXPECT_FALSE(shows(result));
    }
    EXPECT_TRUE(manager.connections().isEmpty());
    EXPECT_TRUE(announced.isEmpty());
}

TEST_F(ConnectionEditorTest, GrowsByAFailureWhereThereIsRoom)
{
    window.resize(900, 800);
    openFilledWith(PostgreSQLServer::createDatabase());
    type("password", "wrong");
    EXPECT_TRUE(resultOf("Test Connection").contains("password authentication failed"));
    // A maximum of 0 means there is nothing to scroll: the dialog grew to hold the message.
    EXPECT_EQ(editor->findChild<QScrollArea *>()->verticalScrollBar()->maximum(), 0);
}

TEST_F(ConnectionEditorTest, StopAnEditAndClosingEachHangUpOnASilentServer)
{
    // The system accepts connections for this server, but nothing ever replies, so a client hangs
    // in the middle of its handshake.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    openFilledWith({ { .host = "127.0.0.1", .port = silent.serverPort(), .user = "ada" }, {} });
    const std::pair<QString, std::function<void()>> cases[] = {
        { "Test Connection", [this] { click("Stop"); } },
        { "Test Connection", [this] { type("user", "grace"); } },
        { "Connect", [this] { QTest::keyClick(editor, Qt::Key_Escape); } },
    };
    for (const auto &[button, interrupt] : cases) {
        click(button);
        // Interrupting earlier could stop the attempt before it reached the server and prove
        // nothing about hanging up.
        ASSERT_TRUE(eventually([&] { return silent.hasPendingConnections(); }));
        // Takes the connection out of the queue, so the next round waits for a new one.
        const QTcpSocket *client = silent.nextPendingConnection();
        interrupt();
        ASSERT_TRUE(eventually([&] { return client->state() == QTcpSocket::UnconnectedState; }));
        // Escape closes the editor in the last case, so its fields may be looked at only while it
        // exists.
        EXPECT_TRUE(!editor || (field("failure")->isHidden() && !shows("Testing…")));
    }
    // The two tests announce nothing. A Connect that the user breaks off ends as "disconnected",
    // not as "failed".
    EXPECT_TRUE(eventually([this] { return announced == QStringList { "connecting", "disconnected" }; }));
}

TEST_F(ConnectionEditorTest, AFailedConnectKeepsTheFormAndTheOldSession)
{
    // The folder exists but the file does not, which is what sets off the note about a new
    // database.
    const QString path = TestRun::makeFolder() + "/notes.db";
    openEditor();
    type("connectionURL", "sqlite://" + path);
    const QString note = "A new database is created here when you connect.";
    EXPECT_TRUE(visibleTexts(editor).join('\n').contains(note));
    EXPECT_EQ(resultOf("Test Connection"), "There is no file " + path + " yet. Connect creates a new, empty database.");
    savePicture(&window, "connection-editor-new-file");
    showDetails();
    EXPECT_TRUE(shows(note));
    // Neither typing the path nor testing it may create the file; only Connect does.
    EXPECT_FALSE(QFile::exists(path));
    clickAndWaitUntilClosed("Connect");
    EXPECT_TRUE(QFile::exists(path));

    const TestDatabase database = PostgreSQLServer::createDatabase();
    openFilledWith({ database.connection, "wrong" });
    EXPECT_TRUE(resultOf("Connect").contains("password authentication failed"));
    // The session on the new file is still active, so a failed attempt does not end the one before
    // it.
    EXPECT_EQ(manager.activeConnection()->name, "notes");
    EXPECT_EQ(announced.last(), "failed");

    type("password", database.password);
    clickAndWaitUntilClosed("Connect");
    // One record for the file and one for the server: the failed attempt left no extra entry.
    ASSERT_EQ(manager.connections().size(), 2);
    EXPECT_EQ(manager.activeConnection()->id, manager.connections().last().id);
}

TEST_F(ConnectionEditorTest, SecretsGoToTheKeychainAndIntoNoFile)
{
    openEditor();
    type("connectionURL", "mongodb://ada:hush/hush@db.example.com/shop");
    showDetails();
    fillInTunnel(SSHServer::shared());
    clickAndWaitUntilClosed("Save");
    const ConnectionSecrets stored = wait(ConnectionSecrets::read(manager.connections().first()));
    EXPECT_EQ(stored.password, "hush/hush");
    EXPECT_EQ(stored.ssh, SSHServer::password);
    // Shows that the search finds what was saved, without which the next line could pass for the
    // wrong reason.
    EXPECT_TRUE(anyFileHolds("db.example.com"));
    // Looking for "hush" alone also catches the password if its slash was written as an escape.
    EXPECT_FALSE(anyFileHolds("hush") || anyFileHolds(SSHServer::password));
    // Save stores the record without connecting.
    EXPECT_TRUE(announced.isEmpty());
}

TEST_F(ConnectionEditorTest, ALockedKeyRingSavesNothingUntilTheUserDoesWithoutThePassword)
{
    openFilledWith(PostgreSQLServer::createDatabase());
    // Locked only after the form is filled, so that saving the secret is the step that fails. No
    // record may be listed without its password unless the user agrees.
    KeyRing::lock();
    EXPECT_EQ(resultOf("Connect"), "Could not save the password in the key ring. Unlock the key ring and try again.");
    EXPECT_TRUE(manager.connections().isEmpty());
    savePictures(&window, "connection-editor-locked");

    clickAndWaitUntilClosed("Save Without Password");
    EXPECT_EQ(manager.connections().size(), 1);
    // The button carries on with what was asked for: Connect was pressed, so it connects and does
    // not merely save.
    EXPECT_TRUE(manager.activeConnection());
}

TEST_F(ConnectionEditorTest, ARecordThatCannotBeWrittenLeavesNoSecretBehind)
{
    // A folder with the name of the record file makes writing that file fail.
    QDir().mkdir(applicationSupportFolder() + "/connections.json");
    openEditor();
    type("connectionURL", "postgresql://ada:secret@db/shop");
    // The record never reaches the list, so its id has to be noted now to look for its secrets
    // afterwards.
    const Connection attempted = editor->findChild<ConnectionForm *>()->draft().original;
    EXPECT_TRUE(resultOf("Save").startsWith("Could not save the connection."));
    EXPECT_TRUE(manager.connections().isEmpty());
    EXPECT_EQ(wait(ConnectionSecrets::read(attempted)).password, std::nullopt);
}

TEST_F(ConnectionEditorTest, ASavedSecretIsUsedButNeverShownAndStaysUntilItIsOfNoUse)
{
    auto [connection, password] = PostgreSQLServer::createDatabase();
    connection.sshConfig = SSHServer::shared().trusted().passwordLogin();
    const ConnectionSecrets both { password, SSHServer::password };
    openSaved(connection, both);
    EXPECT_EQ(field<QLineEdit>("password")->text(), "");
    // The placeholder tells that a password is stored; the empty field keeps it from view.
    EXPECT_EQ(field<QLineEdit>("password")->placeholderText(), "Saved");
    EXPECT_EQ(resultOf("Test Connection"), "✓ Connected");
    savePictures(&window, "connection-editor-existing");
    // Return in a saved connection's unchanged form closes the editor, changes nothing and does
    // not connect.
    QTest::keyClick(field("name"), Qt::Key_Return);
    ASSERT_TRUE(eventually([this] { return !editor; }));
    EXPECT_THAT(manager.connections(), ElementsAre(connection));
    EXPECT_TRUE(announced.isEmpty());

    const auto useKeyFile = [this] {
        choose("sshAuthentication", "Key file");
        type("sshKeyFile", SSHServer::shared().keyPath("ed25519"));
    };
    // The last three rows drop the SSH password, since the tunnel is off or logs in another way.
    // For a key file it would otherwise be taken for the passphrase, because both are kept in the
    // same place.
    const std::tuple<const char *, std::function<void()>, ConnectionSecrets> cases[] = {
        { "renamed", [this] { type("name", "Other"); }, both },
        { "replaced", [this] { type("password", "new"); }, { "new", both.ssh } },
        { "removed", [this] { field<QPushButton>("passwordRemove")->click(); }, { {}, both.ssh } },
        { "no tunnel", [this] { click("Connect through an SSH tunnel"); }, { password, {} } },
        { "agent", [this] { choose("sshAuthentication", "SSH agent"); }, { password, {} } },
        { "key file", useKeyFile, { password, {} } },
    };
    for (const auto &[name, edit, expected] : cases) {
        // Stores both secrets again, so a row does not depend on what the one before it removed.
        openSaved(connection, both);
        edit();
        clickAndWaitUntilClosed("Save");
        const ConnectionSecrets stored = wait(ConnectionSecrets::read(connection));
        EXPECT_EQ(stored.password, expected.password) << name;
        EXPECT_EQ(stored.ssh, expected.ssh) << name;
    }
}

TEST_F(ConnectionEditorTest, APassphraseTriedOnTheWayNeverPassesForTheSSHPassword)
{
    Connection connection = PostgreSQLServer::createDatabase().connection;
    connection.sshConfig = SSHServer::shared().trusted().passwordLogin();
    openSaved(connection, { {}, SSHServer::password });
    // The passphrase is tried in a Connect that fails. Going back to "Password" must leave the
    // saved SSH password in force and forget the passphrase.
    choose("sshAuthentication", "Key file");
    type("sshKeyFile", SSHServer::shared().keyPath("stranger"));
    type("sshPassphrase", "private");
    EXPECT_THAT(resultOf("Connect").toStdString(), testing::HasSubstr("SSH"));
    choose("sshAuthentication", "Password");
    clickAndWaitUntilClosed("Save");
    EXPECT_EQ(wait(ConnectionSecrets::read(connection)).ssh, SSHServer::password);
}

TEST_F(ConnectionEditorTest, AFailedConnectAndCancelLeaveTheListAndTheSecretsAsTheyWere)
{
    const auto [connection, password] = PostgreSQLServer::createDatabase();
    openSaved(connection, { password, {} });
    type("host", "127.0.0.2");
    // Nothing listens on this port, so Connect is bound to fail after new values were typed.
    type("port", QString::number(TestRun::freePort()));
    type("password", "guess");
    EXPECT_NE(resultOf("Connect"), "");
    clickAndWaitUntilClosed("Cancel");
    EXPECT_THAT(manager.connections(), ElementsAre(connection));
    EXPECT_EQ(wait(ConnectionSecrets::read(connection)).password, password);

    // The same details in a new form: here the failed attempt must not leave a second record.
    openFilledWith({ connection, "guess" });
    EXPECT_NE(resultOf("Connect"), "");
    clickAndWaitUntilClosed("Cancel");
    EXPECT_THAT(manager.connections(), ElementsAre(connection));
}

TEST_F(ConnectionEditorTest, APassphraseInALockedKeyRingNeverPassesForTheSSHPassword)
{
    Connection connection = PostgreSQLServer::createDatabase().connection;
    connection.sshConfig = SSHServer::shared().trusted().passwordLogin();
    connection.sshConfig->authMethod = SSHAuthMethod::keyFile;
    connection.sshConfig->keyPath = SSHServer::shared().keyPath("ed25519");
    // The saved SSH secret is the passphrase of the key. Once the login is by password, it would
    // be sent to the server as one.
    openSaved(connection, { "secret", "private" });
    KeyRing::lock();
    choose("sshAuthentication", "Password");
    // Nothing was typed, but the old passphrase has to go first, and a locked key ring does not
    // let it.
    EXPECT_TRUE(resultOf("Save").startsWith("Could not remove the SSH secret"));
    type("sshPassword", SSHServer::password);
    EXPECT_TRUE(resultOf("Save").startsWith("Could not save the password"));
    // Doing without the new password is no way round this, as the old passphrase would still be
    // there.
    EXPECT_TRUE(resultOf("Save Without Password").startsWith("Could not remove the SSH secret"));
    EXPECT_THAT(manager.connections(), ElementsAre(connection));

    // With no key ring running there is no stored passphrase to be read by mistake, so the record
    // may be saved. The first Save is there to bring up the button "Save Without Password".
    KeyRing::stop();
    resultOf("Save");
    clickAndWaitUntilClosed("Save Without Password");
    EXPECT_EQ(manager.connections().first().sshConfig->authMethod, SSHAuthMethod::password);
}

TEST_F(ConnectionEditorTest, APassphraseWhoseRecordCannotBeWrittenNeverPassesForTheSSHPassword)
{
    Connection connection = PostgreSQLServer::createDatabase().connection;
    connection.sshConfig = SSHServer::shared().trusted().passwordLogin();
    openSaved(connection, { {}, SSHServer::password });
    const QString file = applicationSupportFolder() + "/connections.json";
    // The editor is open by now; replacing the record file with a folder makes the coming save
    // fail.
    ASSERT_TRUE(QFile::remove(file) && QDir().mkdir(file));
    choose("sshAuthentication", "Key file");
    type("sshKeyFile", SSHServer::shared().keyPath("ed25519"));
    type("sshPassphrase", "private");
    EXPECT_TRUE(resultOf("Save").startsWith("Could not save the connection."));
    // The record that remains still logs in by password, so the slot must not hold the passphrase.
    // It ends up empty, and the old SSH password is gone as well.
    EXPECT_EQ(wait(ConnectionSecrets::read(connection)).ssh, std::nullopt);
}

TEST_F(ConnectionEditorTest, AnEncryptedFileOpensOnlyWithItsKey)
{
    const QString path = TestRun::makeFolder() + "/vault.db";
    openEditor();
    type("connectionURL", "sqlite://" + path);
    showDetails();
    click("Encrypted (SQLCipher)");
    type("encryptionKey", "right key");
    clickAndWaitUntilClosed("Connect");
    // SQLite leaves a new file empty until something is written, and an empty file would open with
    // any key. The table makes the key matter.
    wait(manager.activeEngineAs<SQLDatabaseEngine>()->execute("CREATE TABLE t (id int)"));

    // Copied because openSaved saves into the very list that this reference points into. The empty
    // secrets leave the encryption key stored by Connect in place.
    openSaved(Connection(manager.connections().first()), {});
    EXPECT_EQ(resultOf("Test Connection"), "✓ Connected");
    // A typed key takes precedence over the saved one, so the test must now fail.
    type("encryptionKey", "wrong key");
    EXPECT_NE(resultOf("Test Connection"), "✓ Connected");
}

TEST_F(ConnectionEditorTest, OnlyTheOwnerGetsPastTheOwnerCheck)
{
    auto [connection, password] = PostgreSQLServer::createDatabase();
    connection.requiresTouchID = true;
    bool isOwner = false;
    // The prompt reads isOwner when it is asked, so the test can change the answer halfway.
    setOwnerPrompt([&isOwner](const QString &, const Asker &) { return QtFuture::makeReadyFuture(bool(isOwner)); });
    openSaved(connection, { password, {} });
    // Switches the check off in the form alone. The saved record still demands it, so both the
    // test and the save that would lift it need the owner's consent.
    field<QAbstractButton>("ownerCheck")->click();
    EXPECT_NE(resultOf("Test Connection"), "✓ Connected");
    EXPECT_TRUE(resultOf("Save").startsWith("Only the owner"));
    EXPECT_TRUE(manager.connections().first().requiresTouchID);

    isOwner = true;
    EXPECT_EQ(resultOf("Test Connection"), "✓ Connected");
    clickAndWaitUntilClosed("Save");
    EXPECT_FALSE(manager.connections().first().requiresTouchID);
}
