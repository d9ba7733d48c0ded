// The schema catalog of a very large database, and the window's longest pause while a long answer streams in.

#include "Measuring.h"
#include "ai/chat/AIChatPanelView.h"
#include "ai/service/AIService.h"
#include "ai/service/context/AIContextBuilder.h"
#include "net/HttpRequest.h"
#include "support/HttpServer.h"
#include "support/SampleSchema.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QTextEdit>

namespace {

constexpr int answerSize = 20'000;
const QString lastWords = "That is all.";

QString filledWith(const QString &piece) { return piece.repeated(answerSize / piece.size() + 1); }

QList<std::pair<QString, QString>> answers()
{
    const QString sentence
        = "The **rental** table links each `customer_id` to a copy of a film, and *when* it came back. ";
    const QString query
        = "SELECT c.customer_id, sum(p.amount) AS total\nFROM customer c JOIN payment p USING (customer_id)\n";
    return {
        { "Prose, lists and cards",
          filledWith("## Rentals\n\n" + sentence.repeated(3) + "\n\n- " + sentence + "\n- " + sentence + "\n\n```sql\n"
                     + query + "```\n\n") },
        { "One paragraph", filledWith(sentence) },
        { "One block of code", "```sql\n" + filledWith(query) + "```" },
        { "One table",
          "| Column | Type | Meaning |\n|-|-|-|\n"
              + filledWith("| `rental_date` | timestamp | when the copy left the shop |\n") },
    };
}

/// From sending until the last words are drawn.
LongestPause pauseWhileStreaming(const QString &answer, qsizetype pieceSize)
{
    const QString text = answer + "\n\n" + lastWords;
    QByteArray lines;
    for (qsizetype start = 0; start < text.size(); start += pieceSize)
        lines += jsonBytes({ { "response", text.mid(start, pieceSize) } }) + '\n';
    lines += jsonBytes({ { "response", "" }, { "done", true } }) + '\n';
    HttpServer server;
    server.replyWith({ .body = lines, .pieceSize = pieceSize + 16 });
    AIService service;
    AIConfiguration configuration = AIConfiguration().selectingModel(AIProviderType::ollama, "llama3");
    configuration.ollamaEndpoint = server.url();
    wait(service.saveConfiguration(configuration));
    AIAssistantContext context;
    AIChatPanelView panel(service, context, {}, {});
    showAndActivate(&panel, 360, 800);
    auto *input = panel.findChild<QTextEdit *>();
    input->setPlainText("Tell me all");

    LongestPause longest;
    longest.note([input] { QTest::keyClick(input, Qt::Key_Return); });
    const auto isDrawn = [&panel] {
        const auto texts = panel.findChildren<QTextEdit *>();
        return texts.size() > 1 && texts[texts.size() - 2]->toPlainText() == lastWords;
    };
    for (int round = 1; round % 100 != 0 || !isDrawn(); ++round) {
        longest.note([] { QCoreApplication::processEvents(); });
        QThread::usleep(500);
    }
    return longest;
}

/// Nobody listens, but TLS and the system's authorities are loaded all the same.
LongestPause pauseWhileBeginningHTTPS()
{
    const HttpRequest request { .url = QUrl("https://127.0.0.1:" + QString::number(TestRun::freePort())) };
    LongestPause longest;
    std::optional<QCoro::Task<HttpResponse>> sending;
    longest.note([&] { sending.emplace(request.send()); });
    while (!sending->isReady())
        longest.note([] { QCoreApplication::processEvents(); });
    return longest;
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QApplication application(argc, argv);
    Look::apply(Look::Appearance::Dark);

    const SchemaInfo schema = sampleSchema(5000);
    const auto buildCatalog = [&schema] {
        AIContextBuilder::schemaContext(schema, schema.schemas[0].tables[40],
                                        "join business_table_1 with business_table_4999", {}, DatabaseType::postgresql,
                                        24000);
    };
    printHeading("The schema catalog of a request");
    printFigure("5,000 tables", mediansInTurn({ [&] { return millisecondsOf(buildCatalog); } }).first(), "ms",
                Aim::atMost, 100);

    printHeading("The window's longest pause in the first request, which comes once and before any text");
    for (const auto &[name, first] : { std::pair { "A short answer", pauseWhileStreaming("Gladly.", 12) },
                                       { "Beginning HTTPS", pauseWhileBeginningHTTPS() } }) {
        printFigure(name, first.byClock, "ms");
        printFigure("  in processor time", first.ofProcessor, "ms");
    }

    printHeading("The window's longest pause while an answer of 20 kB arrives, median of three");
    for (const auto &[name, answer] : answers()) {
        for (const auto &[pace, pieceSize] :
             { std::pair { ", word by word", 12 }, { ", all at once", 2 * answerSize } }) {
            QList<double> byClock, ofProcessor;
            for (int round = 0; round < 3; ++round) {
                const LongestPause longest = pauseWhileStreaming(answer, pieceSize);
                byClock << longest.byClock;
                ofProcessor << longest.ofProcessor;
            }
            printFigure(name + pace, percentile(byClock, 0.5), "ms", Aim::atMost, 16);
            printFigure("  in processor time", percentile(ofProcessor, 0.5), "ms");
        }
    }
}
