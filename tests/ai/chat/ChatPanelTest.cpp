/*
 * Drives the AI chat panel as a user would, by typing, clicking and reading what is in sight,
 * while a local HTTP server plays the model. The fixture joins the panel to that server, to a
 * context that holds connection and schema, and to a small SQLite database on which queries really
 * run. A test queues a reply before it sends the question that needs it. A reply may be held open
 * and continued later, so that the panel can be examined in the middle of an answer. Because
 * replies arrive through the event loop, results are mostly awaited rather than read at once.
 */
#include "ai/chat/AIChatPanelView.h"
#include "ai/chat/ReadIn.h"
#include "ai/chat/answer/AICodeCard.h"
#include "ai/chat/answer/AIInlineQueryResultView.h"
#include "ai/chat/answer/ChatText.h"
#include "ai/service/AIService.h"
#include "model/UserSettings.h"
#include "model/engine/SessionWork.h"
#include "platform/json/Json.h"
#include "support/HttpServer.h"
#include "support/SampleSchema.h"
#include "support/Widgets.h"
#include "ui/chart/NotebookChartView.h"
#include "ui/controls/Badge.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTableView>
#include <QTextBlock>

namespace {

using End = HttpServer::End;
using testing::ElementsAre;

// One piece of a streamed Ollama answer: an object on a line of its own, whose "response" holds
// the next bit of text. The pieces are joined by the receiver, so a word or a code fence may be
// split between two of them.
QByteArray line(const QString &piece) { return jsonBytes({ { "response", piece } }) + '\n'; }

// The line with which Ollama closes a stream. It is kept apart from line() so that a test can hold
// an answer open and send this later, or not at all.
const QByteArray end = "{\"done\":true}\n";

// The recursion has no condition that ends it, and max() must see all rows before it can give one.
// The query therefore runs until it is cancelled, which lets a test rely on a run being still
// under way.
const QString endless = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n";

// The members are built in the order of their declaration and destroyed in reverse. The panel
// comes last because it holds on to the service, the context and, through its callbacks, the
// database and the list of inserted code.
struct ChatPanel : testing::Test {
    ChatPanel()
    {
        AIConfiguration configuration = AIConfiguration().selectingModel(AIProviderType::ollama, "llama3");
        configuration.ollamaEndpoint = server.url();
        // Saving is asynchronous; without the wait a question might be sent before the test's
        // server is the one in use.
        wait(service.saveConfiguration(configuration));
        // The schema has one table without columns, which the prompt later describes as
        // "public"."fruit"(). The context says PostgreSQL, and so do the badges, although the
        // queries run on SQLite.
        context.setConnected(orchard, { { { "public", { { "fruit", "public" } } } } });
        // The window must be active, since several tests send keys or check the focus.
        showAndActivate(&panel, 360, 720);
    }

    // Returns as soon as the key is pressed, without waiting for the answer, so that a test can
    // act while the reply is pending.
    void send(const QString &text)
    {
        QTextEdit *input = panel.findChildren<QTextEdit *>().last();
        // Guards against taking another text view for the input, as it is found only by being the
        // last. A failed ASSERT leaves this helper and not the test that called it.
        ASSERT_EQ(input->accessibleName(), "AI query input");
        input->setPlainText(text);
        QTest::keyClick(input, Qt::Key_Return);
    }
    // Takes the return of "Send" as the sign that the answer is over. That works because the
    // button reads "Stop generating" while one is under way.
    void waitForAnswer()
    {
        ASSERT_TRUE(eventually([this] { return findButton(&panel, "Send"); }));
    }
    // A whole exchange. The reply is queued first, because the request may go out as soon as the
    // question is sent.
    void ask(const QString &question, const QString &answer)
    {
        server.replyWith({ line(answer) + end });
        send(question);
        waitForAnswer();
    }
    // Needs at least one request to have reached the server, since last() may not be called on an
    // empty list.
    Json lastRequest() const { return parseJson(server.requests().last().body); }
    QString prompt() const { return lastRequest()["prompt"].get<QString>(); }
    // Looked up afresh at each call, so that no pointer is kept to a box that the panel may have
    // replaced.
    QCheckBox *lastQueryMark() const { return panel.findChild<QCheckBox *>(); }

    /// From top to bottom; a code card reads "[badge|code|Run]".
    QStringList shown() const
    {
        // Sorted by y and then by x, so the cells of a table row read from left to right. A
        // multimap keeps both texts when two views begin at the same point.
        QMultiMap<std::pair<int, int>, QString> texts;
        const auto add = [&](const QWidget *view, const QString &text) {
            // The views sit at different depths, so their positions can be compared only in the
            // panel's coordinates.
            const QPoint place = view->mapTo(&panel, QPoint());
            if (view->isVisible())
                texts.insert({ place.y(), place.x() }, text);
        };
        for (const auto *text : panel.findChildren<ChatText *>())
            add(text, text->toPlainText());
        for (const auto *card : panel.findChildren<AICodeCard *>()) {
            // Run is written only if the card has that button; a statement that cannot run in chat
            // ends in "]" right after its code.
            add(card,
                '[' + card->findChild<Badge *>()->accessibleName() + '|'
                    + card->findChild<QPlainTextEdit *>()->toPlainText() + (findButton(card, "Run") ? "|Run]" : "]"));
        }
        return texts.values();
    }
    // Compares the whole list, so a text too many fails as well as one that is missing. The time
    // limit is given explicitly, and a failure prints what was there instead.
    void expectShown(const QStringList &texts) const
    {
        EXPECT_TRUE(eventually([&] { return shown() == texts; }, 20'000)) << shown().join("\n");
    }
    // Looks for one entry among the answer texts, the cards and the other visible texts. It must
    // match a whole entry: "Half" is not found in "Half and late".
    void waitFor(const QString &text) const
    {
        ASSERT_TRUE(eventually([&] { return (shown() + visibleTexts(&panel)).contains(text); })) << shown().join("\n");
    }

    // It has no name, so the panel calls it by its database, as in "Run on the connection
    // orchard".
    const Connection orchard { .type = DatabaseType::postgresql, .database = "orchard" };
    HttpServer server;
    AIService service;
    AIAssistantContext context;
    // The NULL of the plum serves two checks: a table must show it as NULL, and a chart must draw
    // it as 0.
    SQLTestDatabase database { DatabaseType::sqlite,
                               "CREATE TABLE fruit (name TEXT, sold INTEGER);"
                               "INSERT INTO fruit VALUES ('fig', 12), ('lime', 30), ('plum', NULL)" };
    QStringList inserted;
    // The first callback records the code and returns true, as the list cannot be empty after the
    // append. The second carries out a run on the SQLite database, whatever connection the context
    // names.
    AIChatPanelView panel { service, context, [this](const QString &code) { return !(inserted << code).isEmpty(); },
                            [this](UserRun &run, QString sql) { return readIn(run, database, sql); } };
};

// Each case gives the model's answer, the texts expected below the question, and the code that
// Insert must hand over. Where that code is empty, there must be no Insert button.
TEST_F(ChatPanel, ShowsEachKindOfAnswer)
{
    const QString offer
        = "I prepared a read-only query for this request. Click Run to execute it and view the results here.";
    const QString advice = " cannot run in chat. Review it, then click Insert to open it in the editor.";
    // A table of 101 columns, which must stay plain text, while the small one of three columns
    // just above it in the list is split into cells.
    const QString vastTable = QString("|a").repeated(101) + '\n' + QString("|-").repeated(101) + "\nb";
    // The cases with blank lines guard the extent of a statement. "UPDATE f SET a = 1", a blank
    // line and "WHERE id = 7" must make one card, because the first part alone would change all
    // rows. Where prose stands between the two, they cannot be joined, and the card must not offer
    // Insert. Other cases check that prose which merely begins with "Select" or "Update" makes no
    // card, and that an interval in another dialect is rewritten for PostgreSQL.
    const std::tuple<QString, QStringList, QString> cases[] {
        { "SELECT 1\n", { offer, "[PGSQL|SELECT 1|Run]" }, "SELECT 1" },
        { "```sql\n-- all\nSELECT 1\n```", { offer, "[PGSQL|-- all\nSELECT 1|Run]" }, "-- all\nSELECT 1" },
        { "SELECT own_function(1)",
          { "I prepared a query for this request. Click Run to execute it read-only and view the results here.",
            "[PGSQL|SELECT own_function(1)|Run]" },
          "SELECT own_function(1)" },
        { "EXPLAIN SELECT 1", { "This command" + advice, "[PGSQL|EXPLAIN SELECT 1]" }, "EXPLAIN SELECT 1" },
        { "SELECT 1 LIMIT ALL", { "This command" + advice, "[PGSQL|SELECT 1 LIMIT ALL]" }, "SELECT 1 LIMIT ALL" },
        { "```PostgreSQL\n\n  SELECT 1\n```", { "[PGSQL|  SELECT 1|Run]" }, "  SELECT 1" },
        { "Select it so, it's \"easy\":\n```sql\nSELECT interval 7 day\n```\nDone -- enjoy.",
          { "Select it so, it’s “easy”:", "[PGSQL|SELECT INTERVAL '7 days'|Run]", "Done – enjoy." },
          "SELECT INTERVAL '7 days'" },
        { "/* tidy */ DELETE FROM fruit",
          { "For safety, this data-changing statement" + advice, "[PGSQL|/* tidy */ DELETE FROM fruit]" },
          "/* tidy */ DELETE FROM fruit" },
        { "db.fruit.find({})", { "This command" + advice, "[MONGO SHELL|db.fruit.find({})]" }, "db.fruit.find({})" },
        { "```mongodb\n// All of it\ndb.fruit\n  .find({})\n```",
          { "This command" + advice, "[MONGO SHELL|// All of it\ndb.fruit\n  .find({})]" },
          "// All of it\ndb.fruit\n  .find({})" },
        { "It is:\n\ndb.fruit.find({})\n\n.limit(5)\n\nEnjoy",
          { "It is:", "[MONGO SHELL|db.fruit.find({})\n\n.limit(5)]", "Enjoy" },
          "db.fruit.find({})\n\n.limit(5)" },
        { "Which <b>year</b>? ![alt](file:///etc/passwd)\n\n<img src='/etc/x.png'>",
          { "Which <b>year</b>? alt", "<img src='/etc/x.png'>" },
          "" },
        { QString("> ").repeated(5000) + "deep", { "deep" }, "" },
        { "a|b|c\n-|-|-\nshort\n1||3", { "a", "b", "c", "short", "1", "3" }, "" },
        { vastTable, { vastTable }, "" },
        { "```sql\n```", { "No response generated." }, "" },
        { "<think>SELECT 0</think>\nHere is the query:\nSELECT f.*, l.*\nFROM f, l;\n\nIt reads *all* rows.",
          { "Here is the query:", "[PGSQL|SELECT f.*, l.*\nFROM f, l;|Run]", "It reads all rows." },
          "SELECT f.*, l.*\nFROM f, l;" },
        { "Here it is: UPDATE f SET a = 1\n\nWHERE id = 7\n\nI hope so",
          { "Here it is:", "[PGSQL|UPDATE f SET a = 1\n\nWHERE id = 7]", "I hope so" },
          "UPDATE f SET a = 1\n\nWHERE id = 7" },
        { "UPDATE f\nSET a = 1\n\n-- only 7\n# really\n\n/* just\n\nit */\nWHERE id = 7;\n\nI hope so",
          { "[PGSQL|UPDATE f\nSET a = 1\n\n-- only 7\n# really\n\n/* just\n\nit */\nWHERE id = 7;]", "I hope so" },
          "UPDATE f\nSET a = 1\n\n-- only 7\n# really\n\n/* just\n\nit */\nWHERE id = 7;" },
        { "UPDATE f SET a = 1\n\n, b = 2\nWHERE id = 7\n\nI hope so",
          { "[PGSQL|UPDATE f SET a = 1\n\n, b = 2\nWHERE id = 7]", "I hope so" },
          "UPDATE f SET a = 1\n\n, b = 2\nWHERE id = 7" },
        { "UPDATE f SET a = *1*\n\nBut only for one film:\n\nWHERE id = 7",
          { "[PGSQL|UPDATE f SET a = *1*]", "But only for one film:", "WHERE id = 7" },
          "" },
        { "Select the rows of f first.\n\nUpdate your notes.",
          { "Select the rows of f first.", "Update your notes." },
          "" },
        { "Two ways:\n- `db.fruit.find({})` lists them\n- `SELECT 1` does not",
          { "Two ways:", "db.fruit.find({}) lists them", "SELECT 1 does not" },
          "" },
    };
    for (const auto &[answer, texts, code] : cases) {
        SCOPED_TRACE(answer.left(80));
        // Clears the previous case away, since expectShown compares everything in the panel.
        clickButton(&panel, "Start a new conversation");
        // The blanks around the question must be gone when it is shown.
        ask(" Show me\n", answer);
        expectShown(QStringList("Show me") + texts);
        EXPECT_TRUE(eventually([&] { return bool(findButton(&panel, "Insert")) == !code.isEmpty(); }));
        if (!code.isEmpty()) {
            inserted.clear();
            clickButton(&panel, "Insert");
            // A user may double-click. The further presses and the stray release follow at once
            // and must not insert the code again, so exactly one entry is expected.
            QTest::mouseDClick(findButton(&panel, "Insert"), Qt::LeftButton);
            QTest::mouseRelease(findButton(&panel, "Insert"), Qt::LeftButton);
            EXPECT_THAT(inserted, ElementsAre(code));
        }
    }
}

// The reply stops in the middle of a sentence, a word in it is selected, and then the rest
// arrives. The text must grow in the same view, as a new one would lose the selection.
TEST_F(ChatPanel, LaysOutMarkdownAndKeepsWhatIsSelectedWhileItGrows)
{
    server.replyWith({ .body = line("## Fruit\n\nThe **table** `fruit` has"), .end = End::heldOpen });
    send("Describe the fruit table and its relationships");
    waitFor("The table fruit has");
    // Becomes null if the panel deletes the view, where a plain pointer would dangle.
    const QPointer<ChatText> growing = panel.findChildren<ChatText *>().last();
    growing->moveCursor(QTextCursor::Start);
    // A successful find() selects the word, and the cursor is not touched again before the
    // selection is checked.
    ASSERT_TRUE(growing->find("table"));
    server.continueReply(
        line(" *two* ~~three~~ columns:\n\n| Column | Holds |\n|-|-|\n| `name` | what the fruit is called at the "
             "market |\n"
             "| `sold` | a count |\n\n3. first\n3. second\n   - [x] inner\n\n> Mind "
             "[NULL](https://example.org).\n\n---\n"
             "```sql\nSELECT name, sold FROM fruit WHERE sold IS NOT NULL ORDER BY sold DESC\nLIMIT 10;\n```\n"
             "```sql\nDROP TABLE fruit;\n```")
        + end);
    // Both statements get a card, but only the SELECT has Run. The address of the link does not
    // show, just its text.
    expectShown({ "Describe the fruit table and its relationships", "Fruit",
                  "The table fruit has two three columns:", "Column", "Holds", "name",
                  "what the fruit is called at the market", "sold", "a count", "first", "second", "inner", "Mind NULL.",
                  "[PGSQL|SELECT name, sold FROM fruit WHERE sold IS NOT NULL ORDER BY sold DESC\nLIMIT 10;|Run]",
                  "[PGSQL|DROP TABLE fruit;]" });
    // The markers of the list are separate labels, which shown() does not collect. Both items are
    // written "3." in the source, yet Markdown counts up from the first, so the second must read
    // "4.".
    EXPECT_THAT(visibleTexts(&panel), testing::IsSupersetOf<QString>({ "3.", "4.", "·" }));
    EXPECT_EQ(growing->textCursor().selectedText(), "table");
    savePictures(&panel, "chat-markdown");
    panel.resize(280, 760);
    savePicture(&panel, "chat-narrow");
}

// Goes through the ways in which an answer ends early, by Stop or by hiding the panel, and checks
// what stays visible and which code may still be inserted.
TEST_F(ChatPanel, StopKeepsWhatCameAndLateTextNeverShows)
{
    // The beginning of a JSON answer is no text for the user. After Stop only the question is
    // left, without a note about an incomplete answer.
    server.replyWith({ .body = line(" {\"sql\":"), .end = End::heldOpen });
    send("one");
    // The first request must have arrived before the second question is tried; that one must
    // neither be sent nor appear.
    ASSERT_TRUE(eventually([this] { return server.requests().size() == 1; }));
    send("ignored");
    EXPECT_FALSE(findButton(&panel, "Choose AI provider and model")->isEnabled());
    clickButton(&panel, "Stop generating");
    expectShown({ "one" });

    server.replyWith({ .body = line("Half"), .end = End::heldOpen });
    send("two");
    waitFor("Half");
    // No wait stands between this piece and the click on Stop, so it may still be on its way when
    // the answer is stopped. The list below shows that "Half" did not grow.
    server.continueReply(line(" and late"));
    findButton(&panel, "Stop generating")->click();
    ask("three", "Whole");
    const QString stopped = "This answer is not complete. You stopped it.";
    expectShown({ "one", "two", "Half", stopped, "three", "Whole" });

    server.replyWith(
        { .body = line("First:\n```sql\nSELECT 1\n```\n```sql\nDELETE FROM fruit"), .end = End::heldOpen });
    send("four");
    waitFor("[PGSQL|DELETE FROM fruit]");
    const auto cards = panel.findChildren<AICodeCard *>();
    // While the answer runs, no card can be inserted, not even the one whose fence is closed. The
    // DELETE shows why: its WHERE comes only with the next piece.
    for (const AICodeCard *card : cards)
        EXPECT_FALSE(findButton(card, "Insert")->isEnabled());
    server.continueReply(line("\nWHERE name = 'fig'\n```\nDone.") + end, End::complete);
    EXPECT_TRUE(eventually([&] { return findButton(cards.last(), "Insert")->isEnabled(); }));
    EXPECT_TRUE(eventually([this] { return !server.hasClient(); }));

    clickButton(&panel, "Start a new conversation");
    server.replyWith({ .body = line("```sql\nSELECT 1\n```\n```sql\nDELETE FROM fruit"), .end = End::heldOpen });
    send("five");
    waitFor("[PGSQL|DELETE FROM fruit]");
    // Hiding the panel ends the answer just as Stop does, with the same note. The first card keeps
    // its Insert because its fence was closed, and the second loses it because the statement may
    // have been cut off.
    panel.hide();
    panel.show();
    expectShown({ "five", "[PGSQL|SELECT 1|Run]", "[PGSQL|DELETE FROM fruit]", stopped });
    EXPECT_TRUE(eventually([this] { return !findButton(panel.findChildren<AICodeCard *>().last(), "Insert"); }));
    EXPECT_TRUE(findButton(&panel, "Insert")) << "that one had ended before";

    // After Stop a statement is offered only if it is known to be whole. A closed fence or a
    // semicolon proves the end; the last case has neither and might have gone on after 'fig'. The
    // second case is whole but has no WHERE while the answer was cut, so it is held back too.
    for (const auto &[answer, isOffered] :
         { std::pair { "```sql\nUPDATE fruit SET sold = 1 WHERE name = 'fig'\n```\nThis", true },
           { "```sql\nUPDATE fruit SET sold = 1;\n```\nThis", false },
           { "UPDATE fruit SET sold = 1 WHERE name = 'fig';", true },
           { "UPDATE fruit SET sold = 1 WHERE name = 'fig'", false } }) {
        clickButton(&panel, "Start a new conversation");
        server.replyWith({ .body = line(answer), .end = End::heldOpen });
        send("six");
        // Stopping before the card exists would test the empty answer instead.
        ASSERT_TRUE(eventually([this] { return panel.findChild<AICodeCard *>(); }));
        clickButton(&panel, "Stop generating");
        waitFor(stopped);
        EXPECT_TRUE(eventually([&] { return bool(findButton(&panel, "Insert")) == isOffered; })) << answer;
    }
}

// The model has split one statement over two fences. Inserted alone, the DELETE would empty the
// table, so its card only warns, while the unrelated SELECT at the end keeps its button.
TEST_F(ChatPanel, OffersNoPieceOfAStatementThatChangesRows)
{
    ask("What does it do?",
        "It deletes\n```sql\nDELETE FROM fruit\n```\nonly some:\n```sql\nWHERE name = 'fig'\n```\nTry\n```sql\nSELECT "
        "name FROM fruit\n```");
    waitFor("Only to be copied. It is about all rows, and a WHERE may be missing.");
    EXPECT_TRUE(findButton(panel.findChildren<AICodeCard *>().last(), "Insert"));
}

// The closing fence arrives in two pieces. Until the third backtick comes, the other two count as
// a line of code; then the code loses that line and the card has to shrink around it.
TEST_F(ChatPanel, KeepsCodeInsideItsCardWhenTheTextShrinks)
{
    const QString code = "SELECT 1\nWHERE 1 = " + QString(60, '1') + "\nORDER BY 1\nLIMIT 1";
    server.replyWith({ .body = line("```sql\n" + code + "\n``"), .end = End::heldOpen });
    send("one");
    waitFor("[PGSQL|" + code + "\n``]");
    server.continueReply(line("`\nDone.") + end);
    waitFor("Done.");
    const auto *card = panel.findChild<AICodeCard *>();
    // The new height is set by a later layout pass, so the geometry means nothing until the card
    // has reached its size hint.
    ASSERT_TRUE(eventually([&] { return card->height() == card->sizeHint().height(); }));
    // Delivers layout requests that are still queued, so that the editor has its final place
    // before it is measured.
    QApplication::sendPostedEvents();
    // The rectangle is drawn in by one pixel on each side, so the code must not even touch the
    // edge of the card.
    EXPECT_TRUE(card->rect().adjusted(1, 1, -1, -1).contains(card->findChild<QPlainTextEdit *>()->geometry()));
}

// Tells failures after some text from failures before any. The first keep the text and add a note;
// the second show an error instead of an answer.
TEST_F(ChatPanel, ShowsAFailureAndSendsAgain)
{
    server.replyWith({ .body = line("DELETE FROM fruit"), .end = End::brokenOff });
    send("one");
    const QString notComplete = "This answer is not complete. ";
    expectShown(
        { "one", "[PGSQL|DELETE FROM fruit]", notComplete + "The reply from 127.0.0.1 broke off: Connection closed" });
    clickButton(&panel, "Start a new conversation");
    // Here the error comes inside the stream, after a piece of text, and not as an HTTP status.
    server.replyWith({ line("An **explanation**") + R"({"error":"Overloaded"})" });
    send("one");
    expectShown({ "one", "An explanation", notComplete + "AI request failed: Overloaded" });

    // The asterisks must appear as they came: a server's message is not laid out as Markdown. A
    // 401 concerns the key, so the way to the settings is offered.
    server.replyWith({ R"({"error":"**no** key"})", 401 });
    send("two");
    waitFor("Error: AI request failed: HTTP 401: **no** key");
    EXPECT_TRUE(findButton(&panel, "Open Settings…"));
    clickButton(&panel, "Start a new conversation");
    // These may pass by themselves. The question goes back into the input, and the settings are
    // not offered, as nothing there would help.
    for (const int status : { 429, 500 }) {
        server.replyWith({ R"({"error":"busy"})", status });
        send("two");
        waitFor("Error: AI request failed: HTTP " + QString::number(status) + ": busy");
        EXPECT_EQ(panel.findChildren<QTextEdit *>().last()->toPlainText(), "two") << "to be sent again";
        EXPECT_FALSE(findButton(&panel, "Open Settings…"));
    }
    ask("three", "Fine");
    waitFor("Fine");
    savePictures(&panel, "chat-errors");
}

TEST_F(ChatPanel, RunsAQueryAndDrawsAChartOfItsRealRows)
{
    ask("Which fruit?", "SELECT * FROM fruit");
    clickButton(&panel, "Run");
    waitFor("The query completed successfully. 3 rows are shown below.");
    const QAbstractItemModel *rows = panel.findChild<QTableView *>()->model();
    // Row 1 holds the lime and row 2 the plum, whose count is NULL; joined, the two cells read
    // "limeNULL".
    EXPECT_EQ(rows->index(1, 0).data().toString() + rows->index(2, 1).data().toString(), "limeNULL");

    // Gives exactly 1000 rows. The message then speaks of the first 1000 and no longer of a plain
    // count, as it did for three.
    ask("All days", "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 1000) SELECT i FROM n");
    clickButton(panel.findChildren<AICodeCard *>().last(), "Run");
    waitFor("The query completed successfully. The first 1000 rows are shown below.");

    // The column of the values is filled in by each use. "Sold" must find the column sold despite
    // its case, while "name" exists but holds no numbers and must lead to the message at the end.
    const QString chart
        = R"({"sql":"SELECT * FROM fruit","chart":{"type":"bar","title":"Sold","xColumn":"name","yColumn":"%1"}})";
    ask("As a chart", "Here it is:\n" + chart.arg("Sold"));
    waitFor("Sold");
    waitFor("Here it is:");
    // Nobody has clicked Run: a chart fetches its rows by itself. The next test shows when it must
    // not.
    EXPECT_THAT(panel.findChild<NotebookChartView *>()->points(),
                ElementsAre(ChartPoint { "fig", 12 }, ChartPoint { "lime", 30 }, ChartPoint { "plum", 0 }));
    savePictures(&panel, "chat-chart");
    ask("Another", chart.arg("name"));
    waitFor("The chart columns are missing or contain no numeric values.");
}

TEST_F(ChatPanel, AfterASwitchOfTheConnectionAChartWaitsForAClick)
{
    server.replyWith({ .body = line("Here it is:\n"), .end = End::heldOpen });
    send("As a chart");
    waitFor("Here it is:");
    // The connection is the same one, but it was set anew while the answer was being written. The
    // chart must no longer start by itself.
    context.setConnected(orchard, {});
    const QString chart
        = R"({"sql":"SELECT * FROM fruit","chart":{"type":"bar","title":"Sold","xColumn":"name","yColumn":"sold"}})";
    server.continueReply(line(chart) + end);
    waitForAnswer();
    // An empty current query is taken as the sign that nothing ran before the click.
    EXPECT_EQ(context.currentSQL(), "");
    clickButton(&panel, "Run");
    waitFor("Sold");

    const QString name = "Run on the connection orchard";
    // The rows on show came from orchard, so they must be labelled as soon as another connection
    // is open.
    context.setConnected({ .name = "Garden", .type = DatabaseType::sqlite, .database = "garden" }, {});
    EXPECT_TRUE(visibleTexts(&panel).contains(name)) << "else the rows seem to be the garden's";
    // The new run belongs to the open connection, and the label goes. Back on orchard, the same
    // rows are foreign again and must name Garden.
    clickButton(&panel, "Run");
    EXPECT_FALSE(visibleTexts(&panel).contains(name));
    context.setConnected(orchard, {});
    waitFor("Run on the connection Garden");
}

// Needs neither server nor panel, so it builds the result view directly, with no more than a
// warning in it.
TEST(AIInlineQueryResultView, TellsWhatTheServerSaysOfTheRows)
{
    CellResult result;
    result.warningCount = 1;
    result.firstWarning = "Read without your changes";
    AIInlineQueryResultView view(result, {});
    view.show();
    EXPECT_TRUE(visibleTexts(&view).contains("1 warning: Read without your changes"));
}

// When an answer ends, Send takes the place of Stop. A click aimed at Stop may then hit Send, and
// must not send the draft that is in the field.
TEST_F(ChatPanel, AClickThatComesTooLateForStopSendsNothing)
{
    server.replyWith({ .body = line("Half"), .end = End::heldOpen });
    send("q1");
    QTest::qWait(600); // so long that somebody could want to stop it
    server.continueReply(line(" and all") + end, End::complete);
    waitForAnswer();
    QTextEdit *input = panel.findChildren<QTextEdit *>().last();
    input->setPlainText("half a dra");
    QTest::mouseClick(findButton(&panel, "Send"), Qt::LeftButton);
    EXPECT_EQ(server.requests().size(), 1);
    // A draft outlives its panel, as the next test shows, so none is left behind.
    input->clear();
}

TEST_F(ChatPanel, AQuestionThatWasNotSentIsThereAfterARestart)
{
    const auto field = [](const AIChatPanelView &view) { return view.findChildren<QTextEdit *>().last(); };
    // The view is a temporary that is destroyed at the end of the statement. The next line builds
    // another, which can know the text only from what was stored. The callbacks stay empty because
    // nothing is inserted or run.
    field(AIChatPanelView(service, context, {}, {}))->setPlainText("half a dra");
    EXPECT_EQ(field(AIChatPanelView(service, context, {}, {}))->toPlainText(), "half a dra");
}

// What makes a connection another one is where it leads and not its name. After the renaming the
// conversation goes on; after the change of host, the old answer is labelled and is left out of
// the next prompt.
TEST_F(ChatPanel, AnAnswerNamesItsConnectionOnceAnotherIsOpen)
{
    ask("Forget the figs", "DELETE FROM fruit WHERE name = 'fig'");
    Connection edited = orchard;
    edited.name = "renamed";
    context.setConnected(edited, {});
    ask("Are they gone?", "Not yet.");
    EXPECT_TRUE(lastRequest()["prompt"].get<QString>().contains("fig")) << "it is the same under any name";
    EXPECT_FALSE(visibleTexts(&panel).contains("From the connection orchard"));
    edited.host = "production";
    context.setConnected(edited, {});
    waitFor("From the connection orchard");
    ask("Which tables are there?", "None.");
    EXPECT_FALSE(lastRequest()["prompt"].get<QString>().contains("fig")) << "it was about the other one";
}

// Starts a query that never ends and gets rid of it in three ways: by Stop, by running another
// card, and by hiding the panel. A short query on the same engine afterwards shows that the engine
// is free again.
TEST_F(ChatPanel, EndsARunThatIsStoppedReplacedOrHidden)
{
    // Thirty paragraphs push both cards out of sight, so that the test can tell whether the panel
    // scrolls to the run.
    const QString more = QString("\n\nThere is more to say.").repeated(30);
    ask("Two ways", "Slow:\n```sql\n" + endless + "\n```\nQuick:\n```sql\nSELECT 1 WHERE 0\n```" + more);
    waitFor("[PGSQL|SELECT 1 WHERE 0|Run]");
    const auto cards = panel.findChildren<AICodeCard *>();
    // Wait until the list has followed the answer to its end; scrolling up earlier could be
    // undone.
    ASSERT_TRUE(eventually([&] { return cards[0]->visibleRegion().isEmpty(); }));
    const auto isInSight = [this](const QString &text) {
        const QList<QLabel *> labels = panel.findChildren<QLabel *>();
        return std::ranges::any_of(labels, [&text](const QLabel *label) {
            // isVisible() is also true for a label that is scrolled away. Only a visible region
            // that is not empty proves that the user can see it.
            return label->isVisible() && label->text().startsWith(text) && !label->visibleRegion().isEmpty();
        });
    };
    auto *list = panel.findChild<QScrollArea *>();
    list->verticalScrollBar()->setValue(0);
    clickButton(cards[0], "Run");
    EXPECT_TRUE(isInSight("Running query…"));
    EXPECT_TRUE(isInSight("Query 1: WITH RECURSIVE"));
    savePictures(&panel, "chat-running");
    // The button vanishes while it has the focus, so the focus must move to a place where a
    // further press does nothing worse than type a blank.
    findButton(&panel, "Stop")->setFocus();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
    EXPECT_FALSE(visibleTexts(&panel).contains("Running query…"));
    EXPECT_EQ(QApplication::focusWidget()->accessibleName(), "AI query input") << "where a second Space does no harm";
    EXPECT_EQ(wait(database.engine->executeReadOnly("SELECT 1")).rows->count(), 1);

    clickButton(cards[0], "Run");
    list->verticalScrollBar()->setValue(0);
    // The first run is still going. The second must end it, or it would wait behind a query that
    // never finishes.
    clickButton(cards[1], "Run");
    EXPECT_TRUE(eventually([&] { return isInSight("No rows returned") && isInSight("Query 2: SELECT 1 WHERE 0"); }));

    clickButton(cards[0], "Run");
    panel.hide();
    panel.show();
    EXPECT_FALSE(visibleTexts(&panel).contains("Running query…"));
    EXPECT_EQ(wait(database.engine->executeReadOnly("SELECT 1")).rows->count(), 1);
}

// The user's own query holds the session first. The chat's run has to wait for it, must say so,
// and must count as running work once its turn has come.
TEST_F(ChatPanel, ARunWaitsItsTurnAndKeepsTheSession)
{
    std::stop_source editor;
    SQLDatabaseEngine &engine = *database.engine;
    // Stands for a query from the editor. It can end only through the stop source, so the test
    // decides when the chat's run gets its turn.
    const auto before = engine.work().requestForUser([&] { return engine.execute(endless, editor.get_token()); });
    ask("One", endless + ";");
    clickButton(&panel, "Run");
    waitFor(UserRun::waitingText);
    editor.request_stop();
    waitFor("Running query…");
    EXPECT_TRUE(engine.work().isRunning()) << "else leaving the connection would end it unasked";
    clickButton(&panel, "Stop");
    // Stopping ends the query but must leave the engine in place, with no work left on it.
    EXPECT_TRUE(eventually([&] { return !engine.work().isRunning(); }));
    EXPECT_TRUE(eventually([this] { return !findButton(&panel, "Stop"); }));
}

// Follows one conversation and checks the prompt after each turn: when the last query is added,
// when its error is, and how earlier turns are repeated.
TEST_F(ChatPanel, SendsTheSchemaTheConversationAndTheQueryInQuestion)
{
    savePictures(&panel, "chat-empty");
    // A failed run is offered for the next question, and the box for it is ticked without the
    // user's doing.
    context.noteRun("SELECT nam FROM fruit", "no column nam");
    server.replyWith({ line("a0") + end });
    clickButton(&panel, "Show the correct column names");
    waitForAnswer();
    // The first prompt has no heading for a conversation or a request, as there is nothing yet to
    // tell apart from the question.
    EXPECT_EQ(prompt(),
              "Show the correct column names\n\nCurrent query:\nSELECT nam FROM fruit\n\nIt failed with error:\nno "
              "column nam");
    EXPECT_TRUE(lastRequest()["system"].get<QString>().endsWith(R"(TABLE "public"."fruit"())"));
    savePictures(&panel, "chat-last-query");

    // Takes the tick away, so q1 goes out without the failed query.
    lastQueryMark()->click();
    ask("q1", "SELECT 'ran'");
    EXPECT_TRUE(prompt().endsWith("Current request:\nq1"));
    clickButton(&panel, "Run");
    waitFor("The query completed successfully. 1 row is shown below.");
    ask("q2", "SELECT 'never ran'");
    EXPECT_TRUE(prompt().endsWith("Current request:\nq2")) << "nothing has failed";
    // Bare objects will do for tabs, because only their identity is compared.
    const QObject tab, another;
    context.setTabInSight(&tab);
    context.noteRun("SELECT secret", "no column secret", &tab);
    lastQueryMark()->click();
    // Leaves the tab and comes back; this must not set the tick again.
    for (const QObject *seen : { &another, &tab })
        context.setTabInSight(seen);
    EXPECT_FALSE(lastQueryMark()->isChecked()) << "the user has said no";
    context.noteRun("SELECT 'never ran'", "no such table");
    ask("Warum?", "a3");
    // The failed query is the one that the assistant gave last, so the failure also appears as a
    // turn of the conversation. The query and its error follow once more after the request,
    // because the box was ticked for this question.
    EXPECT_TRUE(prompt().endsWith(
        "Recent conversation:\nUser: Show the correct column names\nAssistant: a0\nUser: q1\nAssistant: SELECT "
        "'ran'\nUser: q2\nAssistant: SELECT 'never ran'\nUser: That query failed with error:\nno such table\n\nCurrent "
        "request:\nWarum?\n\nCurrent query:\nSELECT 'never ran'\n\nIt failed with error:\nno such table"))
        << prompt();
    EXPECT_EQ(visibleTexts(&panel).count("with your last query"), 2) << "of the suggestion and of the last one";

    context.noteRun("SELECT 1");
    EXPECT_FALSE(lastQueryMark()->isChecked());
    panel.setFocus();
    // Eight pixels from the left and half way down, which is meant to hit the box itself. It ticks
    // the query that ran without an error and was therefore not offered by itself.
    QTest::mouseClick(lastQueryMark(), Qt::LeftButton, {}, QPoint(8, lastQueryMark()->height() / 2));
    EXPECT_FALSE(lastQueryMark()->hasFocus()) << "the question is still being written";
    server.replyWith({ line("a4") + end });
    panel.findChildren<QTextEdit *>().last()->setPlainText("Faster?");
    // The focus of the keys is on the box here and not in the input; Ctrl+Return must send the
    // question from there too.
    QTest::keyClick(lastQueryMark(), Qt::Key_Return, Qt::ControlModifier);
    waitForAnswer();
    EXPECT_TRUE(prompt().endsWith("Faster?\n\nCurrent query:\nSELECT 1"));
    EXPECT_FALSE(lastQueryMark()->isChecked()) << "that was for one question";
}

// The texts of a query are replaced by numbered marks before they go to the model: 'active' is
// hidden_text_1, 'hunter7' is hidden_text_2 and 'eve' is hidden_text_3. The marks in the answer
// must be turned back in prose, in code, in what is inserted or run, and in the title of a chart.
TEST_F(ChatPanel, GivesTheUsersTextsBackWhereTheModelMayNotReadThem)
{
    context.noteRun("UPDATE login SET status = 'active', passwd = 'hunter7' WHERE nam = 'eve'", "no column nam");
    ask("Fix it",
        "Now 'hidden_text_3' counts:\n```sql\nUPDATE login SET status = 'hidden_text_1', passwd = 'hidden_text_2' "
        "WHERE "
        "name = 'hidden_text_3';\n```");
    for (const char *text : { "active", "hunter7", "eve" })
        EXPECT_FALSE(prompt().contains(text)) << text;
    const QString fixed = "UPDATE login SET status = 'active', passwd = 'hunter7' WHERE name = 'eve';";
    // Prose gets curly quotes, while the quotes in code must stay as they are or the statement
    // would break.
    expectShown({ "Fix it", "Now ‘eve’ counts:", "[PGSQL|" + fixed + "]" });
    clickButton(&panel, "Insert");
    EXPECT_THAT(inserted, ElementsAre(fixed));

    context.noteRun(fixed, "no table login");
    ask("And now?", "SELECT name FROM fruit WHERE name = 'hidden_text_3'");
    // The history, too, is sent with the marks and not with the texts that the user sees.
    EXPECT_TRUE(prompt().contains("Assistant: Now 'hidden_text_3' counts:"));
    for (const char *text : { "active", "hunter7", "eve" })
        EXPECT_FALSE(prompt().contains(text)) << text;
    clickButton(panel.findChildren<AICodeCard *>().last(), "Run");
    // The query compared names with 'eve', and no fruit is called that.
    waitFor("The query completed successfully but returned no rows.");

    ask("As a chart",
        R"({"sql":"SELECT * FROM fruit","chart":{"type":"bar","title":"For hidden_text_3","xColumn":"name","yColumn":"sold"}})");
    waitFor("For eve");

    clickButton(&panel, "Start a new conversation");
    context.noteRun("ALTER ROLE eve PASWORD 'hunter7'; ALTER ROLE eve PASSWORD 'hunter8'", "syntax error");
    // The panel has no text to put in place of this mark, so the statement may only be copied.
    ask("Fix it", "ALTER ROLE eve PASSWORD 'hidden_text_2'");
    waitFor("Only to be copied. It lacks a text of yours that the assistant was not told.");
    EXPECT_FALSE(findButton(&panel, "Insert")) << "else the mark would be the password";
    savePictures(&panel, "chat-doubt");
}

// With 400 tables only some are described to the model, picked by what the question names. The
// second question names none, so the table must be carried over from the first, and an unrelated
// one must stay out.
TEST_F(ChatPanel, AFollowUpQuestionKeepsTheTablesOfTheFirst)
{
    context.setSchema(sampleSchema(400), "shop");
    const auto describes = [this](const char *table) {
        // The bracket belongs to what is searched for: it marks a description of the table, and
        // not a mere mention of its name.
        return lastRequest()["system"].get<QString>().contains(QString("\"%1\"(").arg(table));
    };
    ask("How many rows has business_table_387?", "SELECT 1");
    EXPECT_TRUE(describes("business_table_387"));
    ask("And this year?", "SELECT 1");
    EXPECT_TRUE(describes("business_table_387"));
    EXPECT_FALSE(describes("business_table_389"));
}

// Tries several providers in the picker before one is applied. Only the applied choice may be
// stored, and it must reach the next request.
TEST_F(ChatPanel, UsesAndRemembersTheChosenModel)
{
    clickButton(&panel, "Choose AI provider and model");
    QWidget *picker = QApplication::activePopupWidget();
    auto *provider = picker->findChild<QComboBox *>();
    auto *model = picker->findChild<QLineEdit *>();
    provider->setCurrentText("OpenAI");
    EXPECT_TRUE(model->isVisible() && findButton(picker, "Apply")->isEnabled());
    EXPECT_EQ(model->text(), "") << "else ours would be stored as the user's choice";
    provider->setCurrentText("Codex CLI");
    provider->showPopup();
    // The open list is a popup above the popup, so the keys go to its window. Up moves from Codex
    // CLI to Claude CLI, and Return must close just the list.
    QWindow *list = QApplication::activePopupWidget()->windowHandle();
    QTest::keyClick(list, Qt::Key_Up);
    QTest::keyClick(list, Qt::Key_Return);
    ASSERT_TRUE(QApplication::activePopupWidget()) << "Return belongs to the list, and not to Apply";
    EXPECT_EQ(provider->currentText(), "Claude CLI");
    clickButton(picker, "opus");
    EXPECT_EQ(model->text(), "opus");
    savePicture(&panel, "chat-picker");
    // An invisible character in the middle of the name, which trimming the ends would not remove.
    model->setText("a\u200Bb");
    EXPECT_FALSE(findButton(picker, "Apply")->isEnabled());
    provider->setCurrentText("Ollama");
    // Each provider has its own model, so coming back shows the one that was configured and not
    // what was typed for another.
    EXPECT_EQ(model->text(), "llama3");
    model->setText(" ");
    EXPECT_FALSE(findButton(picker, "Apply")->isEnabled());
    provider->setCurrentText("Custom");
    EXPECT_TRUE(findButton(picker, "Apply")->isEnabled()) << "its model may be left to the program";
    provider->setCurrentText("Ollama");
    model->setText(" tiny ");
    // Return in the field applies the choice, and the blanks around the name are dropped: " tiny "
    // is stored as "tiny".
    QTest::keyClick(model, Qt::Key_Return);

    waitFor("Ollama · tiny");
    ask("Who?", "Me");
    EXPECT_EQ(lastRequest()["model"].get<QString>(), "tiny");
    // A new service reads what was saved, so equality shows that the choice would survive a
    // restart.
    EXPECT_TRUE(AIService().configuration() == service.configuration());
    // "opus" was clicked, but another provider was applied in the end.
    EXPECT_EQ(service.configuration().claudeCLIModel, "");
    EXPECT_EQ(settings().value(UserSettings::aiOllamaModel), "tiny");
}

TEST_F(ChatPanel, MakesLinksOfWebAndMailAddressesOnly)
{
    ask("Where?",
        "[a](https://example.org/x) [b](file:///etc/passwd) [c](/bin/sh) <mailto:me@example.org> [d](ssh://host) "
        "www.example.org [e](javascript:alert(1)) [f](http:///etc/passwd) "
        "[g](MAILTO:you@example.org?attach=/etc/passwd)");
    waitFor("a b c mailto:me@example.org d www.example.org e f g");
    QStringList links;
    // The answer is a single paragraph, so the first block of the document holds all its links.
    for (const auto &range : panel.findChildren<ChatText *>().last()->document()->begin().textFormats()) {
        if (range.format.isAnchor())
            links << range.format.anchorHref();
    }
    EXPECT_THAT(links, ElementsAre("https://example.org/x", "mailto:me@example.org", "mailto:you@example.org"));
}

}
