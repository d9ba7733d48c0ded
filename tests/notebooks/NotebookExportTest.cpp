/*
 * Checks what a notebook becomes when it is exported to HTML, Jupyter and PDF. A sample notebook
 * with markup in its values goes through the HTML and Jupyter exporters, whose output is searched
 * for exact fragments; Python's nbformat also validates the Jupyter data. PDFs are made in the
 * background and turned back into text, so python3 and pdftotext must lie in /usr/bin. The PDF
 * tests share a fixture that changes environment variables of the whole process and looks for
 * leftover temporary files.
 */
#include "SampleNotebook.h"
#include "notebooks/export/ExportedTable.h"
#include "notebooks/export/NotebookExporter.h"
#include "platform/files/Files.h"
#include "platform/waiting/SerialQueue.h"
#include "platform/json/Json.h"
#include "platform/process/ChildProcess.h"
#include "support/Testing.h"

#include <QDir>
#include <QTcpServer>
#include <unistd.h>

using testing::HasSubstr;
using testing::Not;

namespace {

// The order of the cells matters, since the tests address them by index and expect their numbers
// in the output. The fifth cell has no result, and the table and the Mongo result name no
// connection.
NotebookDocument sampleNotebook()
{
    NotebookCell failed = cellOf(CellType::sql, "SELECT '<b>' & \"x\"", CellResult::failure("no <such>\ntable"));
    // An edit one second after the run makes this the one cell with a stale result.
    failed.sourceModifiedAt = failed.result->executedAt + std::chrono::seconds(1);
    failed.result->connection = "Shop";
    const CellResult changed { .rowCount = 194, .changedRowCount = 194, .connection = "<Shop> test" };
    // The %1 would be swallowed if the exporter put this value into a template and then called
    // QString::arg on the whole. The second value is null and must show as NULL.
    const auto hostile = CellResult::from(
        QueryResult::fromValues({ { "<th>" }, { "n" } }, { { DatabaseValue::text("<script>%1"), {} } }));
    return { .connection = NotebookConnection { "<id>", "file" },
             .cells = { cellOf(CellType::markdown, "# Title\n"), cellOf(CellType::sql, "a\nb", tableOf(1500, 2)),
                        failed, cellOf(CellType::mongoShell, "db.a.find()", hostile), cellOf(CellType::sql, ""),
                        cellOf(CellType::sql, "UPDATE t", changed) } };
}

// Feeds the input to the program and returns what it prints. A failed exit is recorded with the
// program's error text but does not stop the test, because ASSERT macros cannot be used in a
// function that returns a value.
std::string outputOf(const QString &program, const QStringList &arguments, const QByteArray &input)
{
    const auto result = wait(ChildProcess { program, arguments, input, {}, std::chrono::minutes(2) }.run());
    EXPECT_EQ(result.exitCode, 0) << result.standardError.toStdString();
    return result.standardOutput.toStdString();
}

// Gives each PDF test a temporary folder of its own and checks afterwards that the export left
// nothing in it.
class PDFExport : public testing::Test {
protected:
    PDFExport()
    {
        qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1"); // it works neither for root nor in most containers
        // QDir::tempPath() reads TMPDIR on Unix, so temporary files made from here on land in the
        // folder that the destructor inspects.
        qputenv("TMPDIR", scratchFolder.toUtf8());
    }
    ~PDFExport() override
    {
        EXPECT_TRUE(QDir(scratchFolder).isEmpty());
        // The variable belongs to the whole process, so later tests would otherwise keep using
        // this test's folder.
        qputenv("TMPDIR", formerScratchFolder.toUtf8());
    }

    // The cells are captured by value, so the background work has its own list. The two dashes
    // make pdftotext read the PDF from standard input and write to standard output; options have
    // to come before them.
    static std::string textOfPDF(const QList<NotebookCell> &cells, const QStringList &options = {})
    {
        const auto pdf = wait(runInBackground([cells] { return NotebookExporter::exportPDF({ .cells = cells }, {}); }));
        return outputOf("/usr/bin/pdftotext", options + QStringList { "-", "-" }, pdf);
    }

    // Members are initialised before the constructor's body runs, so this still sees the path from
    // before TMPDIR changes.
    const QString formerScratchFolder = QDir::tempPath();
    const QString scratchFolder = TestRun::makeFolder();
};

}

TEST(HTMLExport, EscapesWhatItShowsAndSaysWhatItLeavesOut)
{
    const QString html = NotebookExporter::html(sampleNotebook());
    // The connections come from the results, not from the notebook's own connection: the table has
    // none, then come Shop and the escaped name, and the second result without one adds no repeat.
    for (const char *expected :
         { "<dt>Connections</dt><dd>not known, Shop, &lt;Shop&gt; test</dd>", " on &lt;Shop&gt; test<",
           "6 (4 SQL · 1 Markdown · 1 Mongo)", "<h1>Title</h1>", ">[6]<", "<td>r1000c2</td>",
           "Showing 1,000 of 1,500 rows · Result truncated for export", "ms · 1,500 rows<",
           "SELECT &#39;&lt;b&gt;&#39; &amp; &quot;x&quot;", "<strong>Error</strong><pre>no &lt;such&gt;",
           "<th>&lt;th&gt;</th>", "<td>&lt;script&gt;%1</td><td class=\"bn-cell-null\">NULL</td>", "ms · 1 row<",
           "bn-cell--mongoshell", "ms · 194 rows changed<" })
        EXPECT_TRUE(html.contains(expected)) << expected;
    // Of 1,500 rows the first 1,000 are kept, so r1000c2 is present and row 1001 is not.
    EXPECT_FALSE(html.contains("r1001c1"));
    EXPECT_EQ(html.count("Result truncated"), 1);
    EXPECT_EQ(html.count("⚠ Source modified after execution"), 1);
    // Four cells have results, but the failure is not counted: the three others are those matched
    // above by their row counts.
    EXPECT_EQ(html.count("Executed in"), 3);
}

TEST(HTMLExport, HoldsFewerRowsOfAVastTable)
{
    CellResult vast = tableOf(1000, 1);
    // Only the list of names grows to 5,000 while the stored rows stay one value wide, which gives
    // a vast table cheaply. The 100 rows kept still stand for 500,000 cells.
    vast.columns = QStringList(5000, "c");
    EXPECT_EQ(ExportedTable { vast }.rowCount(), 100);
}

TEST(JupyterExport, IsAValidNotebookWithTheKeptResults)
{
    const QByteArray data = NotebookExporter::jupyterData(sampleNotebook());
    // Python raises on an invalid notebook, and the -W option turns a UserWarning into an error
    // too. Either ends in a non-zero exit code, which outputOf reports.
    outputOf("/usr/bin/python3",
             { "-W", "error::UserWarning", "-c",
               "import json, nbformat, sys; nbformat.validate(json.load(sys.stdin.buffer))" },
             data);

    const Json cells = parseJson(data)["cells"];
    EXPECT_EQ(cells[0]["source"], Json::array({ "# Title\n" }));
    // Source is stored as a list of lines in which each line but the last keeps its line break.
    EXPECT_EQ(cells[1]["source"], Json::array({ "a\n", "b" }));
    // The number is the cell's position, counting the Markdown cell before it, and not the number
    // of runs.
    EXPECT_EQ(cells[1]["execution_count"], 2);
    const Json table = cells[1]["outputs"][0]["data"];
    // The first row stands at index 1, so one line precedes the 1,000 kept rows and two follow
    // them.
    EXPECT_EQ(table["text/plain"].size(), 1003u);
    EXPECT_EQ(table["text/plain"][1], "r1c1\tr1c2\n");
    EXPECT_TRUE(table["text/html"][0].get<QString>().endsWith("Showing 1000 of 1500 rows</div>"));
    // The failure's message contains a line break, and its second line becomes an entry of its
    // own.
    EXPECT_EQ(cells[2]["outputs"][0]["traceback"][1], "table");
    EXPECT_EQ(cells[3]["metadata"]["brindle_cell_type"], "mongoShell");
    EXPECT_TRUE(cells[4]["execution_count"].is_null());
}

TEST(NotebookExporter, SaysOfEachResultWhenAndWhereItWasMade)
{
    const CellResult changed { .rowCount = 1, .changedRowCount = 1 };
    // Tries a table, a failure and a change count, each with a known and an unknown connection.
    // The loop variable is a copy because its time and connection are overwritten.
    for (CellResult result : { tableOf(1, 1), CellResult::failure("no such table"), changed }) {
        result.executedAt = *parseISO8601("2026-01-31T09:05:00Z");
        for (const auto &[connection, text] :
             { std::pair { std::optional<QString>("Shop"), "Run 2026-01-31T09:05:00Z on Shop" },
               { std::nullopt, "Run 2026-01-31T09:05:00Z on an unknown connection" } }) {
            result.connection = connection;
            const NotebookDocument document { .connection = NotebookConnection { "id", "Head" },
                                              .cells = { cellOf(CellType::sql, "", result) } };
            EXPECT_TRUE(NotebookExporter::html(document).contains(text)) << text;
            // The notebook's present connection must not pass for the one on which the result was
            // made.
            EXPECT_FALSE(NotebookExporter::html(document).contains("Head"));
            const Json output = parseJson(NotebookExporter::jupyterData(document))["cells"][0]["outputs"][0];
            EXPECT_TRUE(jsonBytes(output).contains(text)) << jsonBytes(output).toStdString();
        }
    }
}

TEST(NotebookExporter, SaysInEachFormatWhereAResultIsFromAndWhatItLacks)
{
    NotebookCell cell = cellOf(CellType::mongoShell, "db.a.find()", tableOf(100, 1));
    // True only if the text is in the HTML page and in both the HTML and the plain form of the
    // Jupyter output. The cell is captured by reference, so each call exports it as the lines in
    // between have left it.
    const auto holds = [&cell](const char *text) {
        const NotebookDocument document { .cells = { cell } };
        const Json output = parseJson(NotebookExporter::jupyterData(document))["cells"][0]["outputs"][0]["data"];
        return NotebookExporter::html(document).contains(text) && output["text/html"][0].get<QString>().contains(text)
            && jsonBytes(output["text/plain"]).contains(text);
    };
    cell.result->connection = "Web / shop";
    EXPECT_TRUE(holds("Web / shop"));
    cell.result->warningCount = 1;
    cell.result->firstWarning = "the last of 2 results";
    EXPECT_TRUE(holds("1 warning: the last of 2 results"));
    cell.result->warningCount.reset();
    EXPECT_TRUE(holds("first 100 rows"));
    // With a limit of 100 in the query itself, 100 rows may be the whole answer and the note must
    // go.
    cell.source = "db.a.find().limit(100)";
    EXPECT_FALSE(holds("first 100 rows"));
    cell.sourceModifiedAt = cell.result->executedAt + std::chrono::seconds(1);
    EXPECT_TRUE(holds("Source modified after execution"));
    EXPECT_EQ(cell.countsText(), "first 100 rows") << "the text that ran may have had no limit";
}

TEST_F(PDFExport, RepeatsTheHeadOnEachPageAndKeepsAllColumns)
{
    const QString text = QString::fromStdString(
        textOfPDF({ cellOf(CellType::sql, "wide", tableOf(2, 20)), cellOf(CellType::sql, "long", tableOf(90, 1)) }));
    EXPECT_TRUE(text.contains("r2c20"));
    EXPECT_TRUE(text.contains("r90c1"));
    // pdftotext ends each page with a form feed. The pattern needs a row number of two digits, so
    // it finds pages of the long table and passes over the wide one, which has two rows.
    const QStringList pagesWithRows = text.split('\f').filter(QRegularExpression(R"(r\d\dc1)"));
    EXPECT_GE(pagesWithRows.size(), 3);
    // Filtering by the column's name must drop nothing: each page that has such rows also has the
    // head.
    EXPECT_EQ(pagesWithRows.filter("col1"), pagesWithRows);
}

TEST_F(PDFExport, BreaksALongWordBeforeItShrinksATable)
{
    const auto rows = QueryResult::fromValues(
        { { "id" }, { "token" } }, { { DatabaseValue::text("short"), DatabaseValue::text(QString(800, 'x')) } });
    // With -bbox pdftotext prints the box of each word. The height of the word "short" shows
    // whether the 800 unbroken letters beside it made the whole table shrink.
    const std::string words = textOfPDF({ cellOf(CellType::sql, "", CellResult::from(rows)) }, { "-bbox" });
    const auto word = QRegularExpression(R"re(yMin="([\d.]+)" xMax="[\d.]+" yMax="([\d.]+)">short<)re")
                          .match(QString::fromStdString(words));
    // If the word is not found, both captures are empty and convert to 0, so the check fails then
    // as well.
    EXPECT_GT(word.captured(2).toDouble() - word.captured(1).toDouble(), 8) << words;
}

TEST_F(PDFExport, SaysWhyRootCannotPrint)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root is sure to have no sandbox";
    // Undoes what the constructor has set. The next PDF test sets it again.
    qunsetenv("QTWEBENGINE_DISABLE_SANDBOX");
    EXPECT_THAT(failureOf([] { textOfPDF({}); }).toStdString(), HasSubstr("Export as HTML"));
}

TEST_F(PDFExport, GivesAHostileCellNoFileNoPortAndNoScript)
{
    // This folder is not the scratch folder, which must be empty when the fixture is destroyed.
    const QString secret = TestRun::makeFolder() + "/secret.txt";
    writeFileAtomically(secret, "TOPSECRET");
    QTcpServer port;
    ASSERT_TRUE(port.listen(QHostAddress::LocalHost));
    const QString address = QString("http://127.0.0.1:%1/").arg(port.serverPort());

    // QString::arg replaces every occurrence of %1, so one call points all these elements at the
    // same target.
    const QString embedding = R"(<link rel="preconnect" href="%1"><link rel="prefetch" href="%1">
<link rel="stylesheet" href="%1"><style>@import "%1";</style><img src="%1"><iframe src="%1"></iframe>
<object data="%1"></object><embed src="%1"><video src="%1"></video>)";
    // A refresh would leave the page instead of loading something into it. The prose in the last
    // cell must still be printed.
    const QString leaving = R"(<meta http-equiv="refresh" content="0; url=%1">)";
    for (const QString &target : { "file://" + secret, address }) {
        const std::string text = textOfPDF({ cellOf(CellType::markdown, embedding.arg(target)),
                                             cellOf(CellType::markdown, "<script>document.write('RAN')</script>"),
                                             cellOf(CellType::markdown, leaving.arg(target)),
                                             cellOf(CellType::markdown, "Honest prose") });
        EXPECT_THAT(text,
                    testing::AllOf(HasSubstr("Honest prose"), Not(HasSubstr("TOPSECRET")), Not(HasSubstr("RAN"))));
    }
    // Lets the server pick up a connection that the system has queued. With the default timeout of
    // zero it does not block, but without the call an attempt could go unnoticed.
    port.waitForNewConnection();
    EXPECT_FALSE(port.hasPendingConnections());
}
