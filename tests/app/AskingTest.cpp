// Questions that agents and `brin` cause while the user types.

#include "AppTest.h"

#include "platform/UUID.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "support/SSHServer.h"
#include "ui/Commands.h"
#include "wire/ConnectRecords.h"
#include "wire/MCPRecords.h"
#include "wire/SocketCall.h"

#include <QApplication>
#include <QDialog>
#include <QPlainTextEdit>

namespace {

class Asking : public AppTest {
protected:
    void SetUp() override
    {
        KeyRing::use();
        hidden.connection.name = "Hidden";
        hidden.connection.sshConfig = server.passwordLogin();
        guarded.connection.name = "Guarded";
        guarded.connection.requiresTouchID = true;
        ledger.connection.name = "Ledger";
        ConnectionManager manager;
        for (const auto &database : { &hidden, &guarded, &ledger }) {
            wait(ConnectionSecrets::store(database->connection, { database->password, SSHServer::password }));
            manager.saveConnection(database->connection);
        }
        start();
        connectTo("Ledger");
    }

    static SocketCall agentConnects(const TestDatabase &database)
    {
        return send(IPCMessage::carrying(
            { "connect_connection", { { "connection_id", { uuidText(database.connection.id) } } } }));
    }

    static SocketCall brinOpensProject()
    {
        return send(CLIConnectRequest { .type = "sqlite", .database = "dev.db", .filePath = "/none" });
    }

    static SocketCall send(const Json &request)
    {
        SocketCall call = SocketCall::connect().value();
        call.send(request);
        return call;
    }

    /// The names of what the user could press or type into if the question did not lie there.
    QStringList controlsUnder(const QWidget *question) const
    {
        QStringList names;
        for (const QWidget *control : window->findChildren<QWidget *>()) {
            const QRect place(control->mapTo(window, QPoint()), control->size());
            if (control->isVisible() && control->focusPolicy() != Qt::NoFocus && !question->isAncestorOf(control)
                && place.intersects(question->geometry()))
                names << control->metaObject()->className();
        }
        return names;
    }

    const SSHServer server = SSHServer::own();
    SQLTestDatabase hidden { DatabaseType::postgresql }, guarded { DatabaseType::postgresql },
        ledger { DatabaseType::postgresql };
};

}

TEST_F(Asking, LeavesTheKeyboardWhereItIsAndEndsWithTheAsker)
{
    const QString agentAsks = "An AI agent wants to connect to “%1”.";
    const struct {
        QString request;
        QString title;
        std::function<SocketCall()> ask;
    } cases[] = {
        { agentAsks.arg("Hidden"), "Unknown SSH Host", [this] { return agentConnects(hidden); } },
        { agentAsks.arg("Guarded"), "Confirm It Is You", [this] { return agentConnects(guarded); } },
        { "The command brin wants to open “dev.db”.", "Roll back the open transaction?", brinOpensProject },
        { agentAsks.arg("Ledger"), "Unlock the key ring?",
          [this] {
              KeyRing::lock();
              return agentConnects(ledger);
          } },
    };
    run("BEGIN");
    for (const auto &[request, title, ask] : cases) {
        SCOPED_TRACE(title.toStdString());
        for (const bool isOpened : { false, true }) {
            write("a");
            std::optional<SocketCall> call = ask();
            ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
            EXPECT_THAT(visibleTexts(waitingQuestion()), testing::IsSupersetOf({ request, title }));
            EXPECT_THAT(controlsUnder(waitingQuestion()), testing::IsEmpty());
            savePictures(window, "app-asking-" + title.section(' ', 0, 0).toLower());
            for (const char *key : { "Space", "Return", "B" })
                press(key);
            EXPECT_EQ(editor()->toPlainText(), "a \nb");
            ASSERT_TRUE(waitingQuestion());
            if (isOpened) {
                EXPECT_THAT(visibleTexts(waitForSheet()), testing::IsSupersetOf({ request, title }));
                EXPECT_FALSE(waitingQuestion());
            }

            call.reset();
            if (isOpened) {
                const auto isOver
                    = [] { return visibleTexts(frontSheet()).join(' ').contains("This request is over"); };
                ASSERT_TRUE(eventually(isOver));
                press("Escape");
            }
            EXPECT_TRUE(eventually([] { return !waitingQuestion() && !frontSheet(); }));
            EXPECT_TRUE(editor()->hasFocus());
        }
    }
}

TEST_F(Asking, IsToldAtOnceWhenTheQuestionIsOverWithoutAnAnswer)
{
    run("BEGIN");
    SocketCall call = brinOpensProject();
    ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
    run("COMMIT");
    ASSERT_TRUE(eventually([&call] { return call.receive(); }));
    EXPECT_THAT(call.reply<CLIConnectResponse>().value().error->toStdString(), testing::HasSubstr("Try again."));
    EXPECT_FALSE(waitingQuestion());
    EXPECT_TRUE(window->windowTitle().startsWith("Brindle — Ledger"));
}

TEST_F(Asking, OneAfterTheOtherUntilTheUserRefuses)
{
    const auto headline = [] { return waitingQuestion() ? visibleTexts(waitingQuestion()).first() : QString(); };
    const SocketCall first = agentConnects(hidden), second = agentConnects(guarded);
    ASSERT_TRUE(eventually([] { return waitingQuestion() && visibleTexts(waitingQuestion()).contains("1 more"); }));
    QStringList headlines;
    while (waitingQuestion()) {
        headlines << headline();
        ASSERT_TRUE(eventually([&] {
            if (headline() == headlines.last())
                clickButton(waitingQuestion(), "Refuse");
            return headline() != headlines.last();
        }));
    }
    EXPECT_THAT(headlines,
                testing::UnorderedElementsAre("An AI agent wants to connect to “Hidden”.",
                                              "An AI agent wants to connect to “Guarded”."));
}

TEST_F(Asking, ComesIntoSightWhileTheWindowIsMinimised)
{
    run("BEGIN");
    window->showMinimized();
    std::optional<SocketCall> call = agentConnects(hidden);
    ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
    EXPECT_TRUE(waitingQuestion()->isWindow());
    EXPECT_FALSE(waitingQuestion()->isActiveWindow());
    call.reset();
    EXPECT_TRUE(eventually([] { return !waitingQuestion(); }));

    dispatchCommand(Command::quit);
    EXPECT_TRUE(shows("Roll back the open transaction?"));
    EXPECT_FALSE(window->isMinimized());
    window->showMinimized();
    dispatchCommand(Command::quit);
    EXPECT_FALSE(window->isMinimized());
    answer("Cancel");
}

TEST_F(Asking, CanBeAnsweredUnderWhatTheUserHasOpenedAndCoversNothingOfIt)
{
    run("BEGIN");
    const SocketCall call = agentConnects(hidden);
    ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
    dispatchCommand(Command::quit);
    ASSERT_TRUE(shows("Roll back the open transaction?"));
    const QObjectList inWindow = window->children();
    EXPECT_EQ(inWindow.indexOf(waitingQuestion()) + 1, inWindow.indexOf(frontSheet()));
    answer("Cancel");
}
