#include "EditorFixture.h"

#include "platform/files/Files.h"
#include "support/SSHServer.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileInfo>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>

class ConnectionFormTest : public EditorFixture {
protected:
    QString text(const char *name) const { return field<QLineEdit>(name)->text(); }
    bool scrolls() const { return editor->findChild<QScrollArea *>()->verticalScrollBar()->maximum() > 0; }
};

TEST_F(ConnectionFormTest, AURLFillsTheDetailsWhileItIsTyped)
{
    openEditor();
    savePictures(&window, "connection-editor-new");
    QTest::keyClicks(editor->focusWidget(), "mysql://ada:s#cret@db.example.com:3307/shop?sslmode=require");
    EXPECT_TRUE(shows("MySQL · ada · db.example.com:3307 · shop"));
    EXPECT_EQ(field<QLineEdit>("name")->placeholderText(), "shop");
    EXPECT_FALSE(scrolls());
    savePictures(&window, "connection-editor-url");

    showDetails();
    EXPECT_EQ((QStringList { text("host"), text("port"), text("user"), text("password"), text("database") }),
              (QStringList { "db.example.com", "3307", "ada", "s#cret", "shop" }));
    EXPECT_TRUE(shows("Encrypted. The server's certificate is checked, but not its name."));
    EXPECT_FALSE(scrolls());
    savePictures(&window, "connection-editor-details");
}

TEST_F(ConnectionFormTest, AProblemShowsOnceItsFieldIsLeftAndKeepsFromSaving)
{
    const QString portProblem = "The port must be a number from 1 to 65535.";
    openEditor();
    click("Save");
    EXPECT_TRUE(shows("Start with postgresql://, mysql://, sqlite:// or mongodb://."));

    showDetails();
    type("port", "70000");
    EXPECT_FALSE(shows(portProblem));
    type("database", "shop");
    EXPECT_TRUE(shows(portProblem));

    click("Connect through an SSH tunnel");
    EXPECT_FALSE(shows("Enter the SSH server."));
    click("Save");
    EXPECT_TRUE(shows("Enter the SSH server.") && shows("Enter the SSH user."));
    EXPECT_EQ(editor->focusWidget(), field("port"));
    EXPECT_TRUE(manager.connections().isEmpty());
    savePictures(&window, "connection-editor-problems");

    type("port", "5433");
    EXPECT_FALSE(shows(portProblem));
}

TEST_F(ConnectionFormTest, TabGoesThroughTheFieldsFromTheTop)
{
    openEditor();
    showDetails();
    field("page")->setFocus();
    for (const char *name : { "engine", "name", "environment", "host", "port", "user", "password", "database",
                              "sslMode", "sshTunnel", "advanced" }) {
        QTest::keyClick(editor->focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(editor->focusWidget()->objectName(), name);
    }
}

TEST_F(ConnectionFormTest, FitsASmallWindowWithEverythingUnfolded)
{
    openEditor();
    showDetails();
    choose("engine", "MongoDB");
    click("Connect through an SSH tunnel");
    choose("sshAuthentication", "Key file");
    savePictures(&window, "connection-editor-ssh");
    click("Advanced");
    EXPECT_TRUE(scrolls());
    EXPECT_TRUE(window.rect().contains(editor->geometry()));
    EXPECT_FALSE(field("mongoHosts")->visibleRegion().isEmpty());
    savePictures(&window, "connection-editor-advanced");

    for (const QWidget *control : editor->findChildren<QLineEdit *>())
        EXPECT_NE(control->accessibleName(), "") << control->objectName();
}

TEST_F(ConnectionFormTest, AMongoURILocksTheFieldsThatItOverrides)
{
    openEditor(Connection { .name = "Events",
                            .type = DatabaseType::mongodb,
                            .host = "old",
                            .port = 27017,
                            .mongoWriteConcern = "two-regions" });
    EXPECT_EQ(field<QComboBox>("mongoWriteConcern")->currentText(), "two-regions");
    type("mongoURI", "mongodb://ada:secret@a:1,b:2/events?replicaSet=rs0&w=majority");
    EXPECT_EQ((QStringList { text("host"), text("password"), text("mongoHosts"), text("mongoReplicaSet") }),
              (QStringList { "a", "secret", "a:1, b:2", "rs0" }));
    EXPECT_EQ(field<QComboBox>("mongoWriteConcern")->currentText(), "majority");
    for (const char *name : { "host", "port", "user", "database", "tls", "mongoHosts", "mongoWriteConcern" })
        EXPECT_FALSE(field(name)->isEnabled()) << name;
    EXPECT_TRUE(field("password")->isEnabled());
    savePictures(&window, "connection-editor-mongo-uri");
}

TEST_F(ConnectionFormTest, AnSSHAliasFillsInTheTunnel)
{
    appendToSSHFile("config", "Host bastion.test");
    openEditor();
    showDetails();
    click("Connect through an SSH tunnel");
    choose("sshAlias", "bastion.test");
    ASSERT_TRUE(eventually([this] { return text("sshHost") == "bastion.test"; }));
    EXPECT_NE(text("sshUser"), "");
}

TEST_F(ConnectionFormTest, ThePanelForANewDatabaseLeavesAnExistingFileAlone)
{
    const QString path = TestRun::makeFolder() + "/database.sqlite";
    openEditor();
    showDetails();
    choose("engine", "SQLite");
    type("file", QFileInfo(path).path() + "/other.db");
    EXPECT_TRUE(shows("A new database is created here when you connect."));
    click("Encrypted (SQLCipher)");
    savePictures(&window, "connection-editor-sqlite");

    writeFileAtomically(path, "content");
    click("New…");
    editor->findChild<QDialog *>()->accept();
    EXPECT_EQ(text("file"), path);
    EXPECT_EQ(readFile(path), "content");
    EXPECT_FALSE(shows("A new database is created here when you connect."));

    click("New…");
    auto *panel = editor->findChild<QFileDialog *>();
    panel->selectFile("shop v1.2");
    static_cast<QDialog *>(panel)->accept();
    EXPECT_EQ(text("file"), QFileInfo(path).path() + "/shop v1.2.sqlite");
}

TEST_F(ConnectionFormTest, AFileMayHaveQuotationMarksInItsName)
{
    const QString path = TestRun::makeFolder() + "/club \"north\".sqlite";
    openEditor();
    showDetails();
    choose("engine", "SQLite");
    type("file", QFileInfo(path).path() + "/other.db");
    const auto typeName = [this](const QString &name) {
        auto *panel = editor->findChildren<QFileDialog *>().last(); // the one before may still be there
        panel->findChild<QLineEdit *>("fileNameEdit")->setText(name);
        return panel;
    };
    click("New…");
    static_cast<QDialog *>(typeName("club \"north\""))->accept();
    EXPECT_EQ(text("file"), path);

    writeFileAtomically(path, "content");
    click("Open…");
    auto *buttons = typeName(QFileInfo(path).fileName())->findChild<QDialogButtonBox *>();
    QTest::mouseClick(buttons->button(QDialogButtonBox::Open), Qt::LeftButton);
    EXPECT_EQ(text("file"), path);
}
