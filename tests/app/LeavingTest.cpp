// What is under way when the user turns to another connection, or quits.

#include "AppTest.h"

#include "model/UserSettings.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "ui/ConnectionStatusDotView.h"

#include <QApplication>
#include <QDialog>
#include <QMenu>
#include <QTcpServer>

namespace {

class Leaving : public AppTest {
protected:
    void clickInSwitcher(const QString &button)
    {
        clickButton(window, "Choose connection");
        clickButton(QApplication::activePopupWidget(), button);
    }

    void chooseAction(const QString &name, const QString &title)
    {
        clickInSwitcher("Actions for " + name);
        choose(qobject_cast<QMenu *>(QApplication::activePopupWidget()), title);
    }
};

class LeavingAServer : public Leaving, public testing::WithParamInterface<DatabaseType> { };
// SQLite keeps no transaction open from one run to the next.
INSTANTIATE_TEST_SUITE_P(, LeavingAServer, testing::Values(DatabaseType::postgresql, DatabaseType::mysql),
                         [](const auto &each) { return displayName(each.param).toStdString(); });

}

TEST_P(LeavingAServer, AnOpenTransactionIsNeverRolledBackUnasked)
{
    SQLTestDatabase database(GetParam(), "CREATE TABLE t (id int)");
    database.connection.name = "Ledger";
    KeyRing::use();
    wait(ConnectionSecrets::store(database.connection, { database.password }));
    ConnectionManager().saveConnection(database.connection);
    saveOrchard("North");
    start();
    connectTo("Ledger");

    run("BEGIN; INSERT INTO t VALUES (1)");
    press("Ctrl+Q");
    EXPECT_TRUE(shows("Roll back the open transaction?"));
    answer("Cancel");
    clickInSwitcher("North");
    answer("Cancel");
    chooseAction("North", "Edit Connection…");
    const QDialog *form = waitForSheet();
    clickButton(form, "Connect");
    ASSERT_TRUE(eventually([form] { return waitForSheet() != form; }));
    clickButton(waitForSheet(), "Cancel");
    answer("Cancel");
    run("COMMIT");
    connectTo("North");

    connectTo("Ledger");
    run("BEGIN; INSERT INTO t VALUES (2); SELECT nonsense");
    press("Ctrl+Q");
    clickButton(waitForSheet(), "Roll Back");
    waitForEnd();
    EXPECT_EQ(database.query("SELECT sum(id) FROM t"), "1");
}

TEST_F(Leaving, ASlowConnectEndsOnStopAndWithItsConnection)
{
    KeyRing::use();
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    ConnectionManager().saveConnection({ .name = "Silent",
                                         .type = DatabaseType::postgresql,
                                         .host = "127.0.0.1",
                                         .port = silent.serverPort(),
                                         .user = "mina",
                                         .database = "ledger" });
    settings().setValue(UserSettings::connectionTimeoutSeconds, 600);
    start();

    clickInSwitcher("Silent");
    ASSERT_TRUE(eventually([&silent] { return silent.hasPendingConnections(); }));
    savePictures(window, "app-connecting");
    clickButton(window, "Stop Connecting");
    EXPECT_TRUE(eventually([this] { return !findButton(window, "Stop Connecting"); }));
    EXPECT_EQ(window->findChild<ConnectionStatusDotView *>()->accessibleName(), "Not connected");
    EXPECT_FALSE(frontSheet());

    clickInSwitcher("Silent");
    EXPECT_TRUE(findButton(window, "Stop Connecting"));
    chooseAction("Silent", "Delete Connection…");
    answer("Delete");
    EXPECT_TRUE(eventually([this] { return !findButton(window, "Stop Connecting"); }));
}
