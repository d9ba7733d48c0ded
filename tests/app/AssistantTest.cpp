#include "AppTest.h"

#include "ai/chat/AIChatPanelView.h"
#include "ai/service/AIService.h"
#include "model/store/HistoryStore.h"
#include "notebooks/NotebookViewController.h"
#include "platform/files/Files.h"
#include "platform/Keychain.h"
#include "platform/json/Json.h"
#include "support/KeyRing.h"
#include "support/Processes.h"
#include "support/SQLTestDatabase.h"
#include "support/StandInAI.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "ui/Commands.h"

#include <QApplication>
#include <QCheckBox>
#include <QTextEdit>

namespace {

class Assistant : public AppTest {
protected:
    void SetUp() override { AIService::shared().reload(); }

    void openChat()
    {
        press("Ctrl+Shift+A");
        chat = window->findChild<AIChatPanelView *>();
        ASSERT_EQ(QApplication::focusWidget()->accessibleName(), "AI query input");
    }
    void willAnswer(const QString &answer)
    {
        writeFileAtomically(programs.folder() + "/answer", jsonBytes({ { "type", "result" }, { "result", answer } }));
        programs.install("claude", "cat answer");
    }
    /// In a new conversation.
    void ask(const QString &question, const QString &answer)
    {
        willAnswer(answer);
        clickButton(chat, "Start a new conversation");
        type(question);
        press("Ctrl+Return");
    }
    [[nodiscard]] bool chatSays(const QString &part) const
    {
        return eventually([&] {
            return std::ranges::any_of(chat->findChildren<QTextEdit *>(), [&part](const QTextEdit *text) {
                return text->isVisible() && text->toPlainText().contains(part);
            });
        });
    }

    StandInAI programs;
    QWidget *chat = nullptr;
};

TEST_F(Assistant, TellsANewUserWhatToDoAndKeepsTheConversationWhileClosed)
{
    start();
    openChat();
    EXPECT_TRUE(shows("Connect a database to start"));
    type("Hello");
    press("Shift+Return");
    type("there");
    press("Return");
    ASSERT_TRUE(chatSays("Claude CLI was not found. Install it or choose its executable in Settings."));

    clickButton(chat, "Close panel");
    ASSERT_TRUE(eventually([this] { return !chat->isVisible(); }));
    openChat();
    EXPECT_TRUE(chatSays("Hello\nthere"));
    bool isSettingsAsked = false;
    handleCommand(chat, Command::settings, [&] { isSettingsAsked = true; });
    clickButton(chat, "Open Settings…");
    EXPECT_TRUE(isSettingsAsked);
}

TEST_F(Assistant, ExplainsAFailedQueryAndInsertsTheMendedOne)
{
    saveOrchard("Orchard");
    start();
    connectTo("Orchard");
    run("CREATE TABLE baskets (size INTEGER)");
    row("baskets"); // the schema is read once the user asks for nothing more
    run("SELECT nam FROM fruit");
    openChat();
    willAnswer("It is called name:\n```sql\nSELECT name FROM fruit\n```");
    clickButton(chat, "Explain this error");
    ASSERT_TRUE(chatSays("It is called name:"));
    EXPECT_THAT(programs.input().toStdString(),
                testing::ContainsRegex(
                    "Current query:\nSELECT nam FROM fruit\n\nIt failed with error:\n.*no such column: nam"));
    EXPECT_TRUE(programs.arguments().join(' ').contains(R"(TABLE "main"."baskets")"));

    clickButton(chat, "Insert");
    EXPECT_EQ(editor()->toPlainText(), "SELECT nam FROM fruit;\nSELECT name FROM fruit");
    press("Ctrl+Return");
    EXPECT_EQ(cell(0, 0), "fig");
    clickButton(chat, "Start a new conversation");
    EXPECT_TRUE(shows("Explain this query"));
}

TEST_F(Assistant, InsertsIntoANotebookAsACellOfItsOwn)
{
    saveOrchard("Orchard");
    start();
    connectTo("Orchard");
    dispatchCommand(Command::switchToNotebook);
    const NotebookViewController *notebook = nullptr;
    ASSERT_TRUE(eventually([&] { return notebook = window->findChild<NotebookViewController *>(); }));
    openChat();
    for (const QString sql : { "SELECT 1", "SELECT name FROM fruit" }) {
        ask("A query, please", "Take " + sql + ":\n```sql\n" + sql + "\n```");
        ASSERT_TRUE(chatSays("Take " + sql));
        clickButton(chat, "Insert");
    }
    press("Ctrl+Return");
    const QList<NotebookCell> &cells = notebook->document().cells;
    ASSERT_EQ(cells.size(), 2) << "the first takes the place of the new notebook's cell";
    EXPECT_EQ(cells.first().source, "SELECT 1");
    EXPECT_EQ(cells.last().source, "SELECT name FROM fruit");
    EXPECT_TRUE(eventually([&] { return cells.last().result.has_value(); }));

    const QString wrong = "SELECT nam FROM fruit";
    ask("A query, please", wrong);
    ASSERT_TRUE(eventually([&] { return findButton(chat, "Insert"); }));
    clickButton(chat, "Insert");
    press("Ctrl+Return");
    clickButton(chat, "Start a new conversation");
    EXPECT_TRUE(shows("Explain this error"));
}

TEST_F(Assistant, OffersNoFixForAQueryThatWasStopped)
{
    saveOrchard("Orchard");
    start();
    connectTo("Orchard");
    openChat();
    editor()->setFocus();
    run("SELECT nam FROM fruit");
    ASSERT_TRUE(shows("Explain this error"));
    const auto *mark = chat->findChild<QCheckBox *>();
    EXPECT_TRUE(mark->isChecked()) << "the next question is likely to be about it";
    dispatchCommand(Command::switchToNotebook);
    EXPECT_TRUE(eventually([mark] { return !mark->isChecked(); })) << "out of sight";
    press("Ctrl+PgUp");
    EXPECT_TRUE(eventually([mark] { return mark->isChecked(); }));
    editor()->setFocus();
    write("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n");
    press("Ctrl+Return");
    ASSERT_TRUE(shows("Explain this query"));
    dispatchCommand(Command::stopQuery);
    ASSERT_TRUE(eventually([this] { return visibleTexts(window).join(' ').contains("was cancelled"); }));
    EXPECT_TRUE(findButton(chat, "Explain this query"));
}

TEST_F(Assistant, HasRoomInTheSmallestWindowAndLeavesOneThatIsForcedSmaller)
{
    start();
    openChat();
    const QSize smallest = window->minimumSize();
    window->resize(smallest);
    const auto *content = window->findChild<TabContentContainer *>();
    const auto hasRoom = [&] {
        return chat->mapTo(window, QPoint(chat->width(), 0)).x() == smallest.width()
            && content->mapTo(window, QPoint(content->width(), 0)).x() <= chat->mapTo(window, QPoint()).x();
    };
    EXPECT_TRUE(eventually(hasRoom));
    dispatchCommand(Command::toggleAI);
    EXPECT_TRUE(eventually([this] { return !chat->isVisible(); }));
    dispatchCommand(Command::toggleAI);
    EXPECT_TRUE(eventually(hasRoom));
    window->setFixedWidth(smallest.width() - 100);
    EXPECT_TRUE(eventually([this] { return !chat->isVisible(); }));
    window->setFixedWidth(smallest.width());
    EXPECT_TRUE(eventually([this] { return chat->isVisible(); }));
}

TEST_F(Assistant, RunsOnlyWhatReadsAndRecordsIt)
{
    SQLTestDatabase database(DatabaseType::postgresql,
                             "CREATE TABLE t AS SELECT generate_series(1, 1500) AS n;"
                             "CREATE FUNCTION wipe() RETURNS int LANGUAGE sql AS 'DELETE FROM t RETURNING n'");
    database.connection.name = "Numbers";
    KeyRing::use();
    wait(keychainSave(database.password, *ConnectionSecrets::passwordAccount(database.connection)));
    ConnectionManager().saveConnection(database.connection);
    start();
    connectTo("Numbers");
    wait(HistoryStore::shared().clear());
    openChat();

    const QString chart = R"({"sql":"%1","chart":{"type":"bar","xColumn":"n","yColumn":"n"}})";
    const std::pair<QString, QString> cases[] {
        { "DELETE FROM t RETURNING n", "Only one read-only SELECT can run in the chat." },
        { "SELECT wipe() AS n", "read-only transaction" },
        { "SELECT n FROM missing", "does not exist" },
        { "SELECT n FROM t", "1000 rows are shown below." },
    };
    for (const auto &[sql, outcome] : cases) {
        ask("A chart, please", chart.arg(sql));
        ASSERT_TRUE(chatSays(outcome)) << sql;
    }
    EXPECT_EQ(database.query("SELECT count(*) FROM t"), "1500");
    QStringList history;
    for (const HistoryEntry &entry : wait(HistoryStore::shared().recent()))
        history << entry.sql.simplified() + ": " + rawValue(entry.status) + ' ' + QString::number(entry.rowsAffected);
    EXPECT_THAT(history,
                testing::ElementsAre("SELECT n FROM t LIMIT 1000: success 1000",
                                     "SELECT n FROM missing LIMIT 1000: error 0",
                                     "SELECT wipe() AS n LIMIT 1000: error 0"));
}

TEST_F(Assistant, EndsItsProgramAtQuit)
{
    programs.install("claude", "echo $$ > pid; exec sleep 600");
    start();
    openChat();
    type("Hello");
    press("Return");
    ASSERT_TRUE(eventually([this] { return !programs.read("pid").isEmpty(); }));
    press("Ctrl+Q");
    waitForEnd();
    EXPECT_TRUE(eventually([this] { return isProcessGone(programs.read("pid")); }));
}

}
