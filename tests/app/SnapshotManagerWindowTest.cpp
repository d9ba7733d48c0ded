#include "AppTest.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "support/ContainerEngine.h"
#include "support/KeyRing.h"
#include "support/SnapshotDestinations.h"
#include "terminal/TerminalText.h"
#include "terminal/view/RestartableTerminalView.h"
#include "ui/Commands.h"
#include "wire/MCPRecords.h"
#include "wire/SocketCall.h"

#include <QApplication>
#include <QDialog>
#include <QLocalServer>
#include <QLocalSocket>
#include <QPushButton>

using ContainerEngine::docker;

class SnapshotManagerWindow : public AppTest {
protected:
    QDialog *openManager()
    {
        clickButton(window, "Choose connection");
        clickButton(QApplication::activePopupWidget(), "Snapshots…");
        return waitForSheet();
    }

    void chooseForCopy(const QString &item)
    {
        clickButton(window, "Choose connection");
        clickButton(QApplication::activePopupWidget(), "Actions for Copy");
        chooseMenuItem(qobject_cast<QMenu *>(QApplication::activePopupWidget()), item);
    }

    void quit()
    {
        activate();
        press("Ctrl+Q");
        waitForEnd();
    }
};

TEST_F(SnapshotManagerWindow, WithoutASnapshotOnlyTheManagerAsksDocker)
{
    QLocalServer engine;
    ASSERT_TRUE(engine.listen(QDir::homePath() + "/engine"));
    int calls = 0;
    QObject::connect(&engine, &QLocalServer::newConnection, [&] {
        ++calls;
        engine.nextPendingConnection()->abort();
    });
    qputenv("DOCKER_HOST", "unix://" + engine.fullServerName().toUtf8());
    saveOrchard("Orchard");
    start();
    connectTo("Orchard");
    quit();
    EXPECT_EQ(calls, 0);

    start();
    openManager();
    EXPECT_TRUE(shows("No local snapshots"));
    EXPECT_GT(calls, 0);
}

TEST_F(SnapshotManagerWindow, AContainerRunsFromOpeningItsSnapshotUntilQuitting)
{
    SKIP_WITHOUT_CONTAINERS();
    KeyRing::use();
    const auto destination = newContainer();
    {
        ConnectionManager earlierRun;
        wait(registerProvisionedDestination(destination, &earlierRun));
    }
    start();
    quit();
    EXPECT_EQ(docker({ "ps", "--quiet" }), "");

    start();
    const Json arguments = { { "sql", "SELECT 40 + 2" }, { "connection_id", destination.connection.id } };
    SocketCall agent = SocketCall::connect().value();
    agent.send(IPCMessage::carrying(Json { { "tool", "execute_query" }, { "arguments", arguments } }));
    ASSERT_TRUE(eventually([&agent] { return agent.receive(); }));
    EXPECT_TRUE(agent.reply<MCPToolResponse>().value().content.value_or("").contains("\n42\n"));
    quit();
    EXPECT_EQ(docker({ "ps", "--quiet" }), "");

    start();
    chooseForCopy("Open Terminal");
    ASSERT_TRUE(eventually([this] { return findButton(window, "Connect via…"); }));
    chooseMenuItem(static_cast<QPushButton *>(findButton(window, "Connect via…"))->menu(), "Connect via psql");
    auto *terminal = window->findChild<RestartableTerminalView *>();
    EXPECT_TRUE(eventually([terminal] { return terminalText(terminal).contains("=#"); }));
    dispatchCommand(Command::quit); // the terminal would take the key
    waitForEnd();
    EXPECT_EQ(docker({ "ps", "--quiet" }), "");

    start();
    clickButton(openManager(), "Open");
    waitUntilConnectedTo("Copy");
    EXPECT_FALSE(frontSheet());
    savePictures(window, "window-snapshot");

    chooseForCopy("Delete Snapshot…");
    answer("Delete");
    ASSERT_TRUE(shows("Choose a connection"));
    quit(); // in the middle of the deletion
    EXPECT_THAT(ConnectionManager().connections(), testing::IsEmpty());
    EXPECT_THAT(ContainerEngine::contents(), testing::IsEmpty());
}
