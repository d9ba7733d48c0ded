#include "ai/service/AIService.h"
#include "platform/json/Json.h"
#include "support/HttpServer.h"
#include "support/KeyRing.h"
#include "support/StandInAI.h"
#include "support/Testing.h"

#include <QTimer>

namespace {

using enum AIProviderType;
using End = HttpServer::End;
using testing::ElementsAre;

QByteArray anthropicEvent(const QByteArray &piece)
{
    return "event: content_block_delta\r\ndata: "
           R"({"type":"content_block_delta","delta":{"type":"text_delta","text":")"
        + piece + "\"}}\r\n\r\n";
}

const QByteArray anthropicEnd = R"(data: {"type":"message_stop"})";

struct HttpProviders : testing::Test {
    HttpProviders() { KeyRing::use(); }

    void select(AIProviderType provider)
    {
        AIConfiguration configuration = service.configuration();
        configuration.selectedProvider = provider;
        configuration.openAIKey = configuration.anthropicKey = configuration.customAPIKey = "secret-key";
        configuration.ollamaEndpoint = server.url("/");
        configuration.customEndpoint = server.url("/own/");
        wait(service.saveConfiguration(configuration));
    }

    QString ask(std::stop_token stop = {})
    {
        snapshots.clear();
        const auto note = [this](const QString &text) { snapshots << text; };
        return wait(service.streamResponse({ "Who?", "TABLE t" }, DatabaseType::sqlite, note, stop)).text;
    }

    HttpServer server;
    AIService service { { server.url("/v1"), server.url("/v1/messages") } };
    QStringList snapshots;
};

TEST_F(HttpProviders, SendTheirRequestAndPutTheAnswerTogether)
{
    const QByteArray events = ": ping\n\n" + openAIEvent("SELECT ")
        + R"(data: {"choices":[{"delta":{"content":null}}]})" + "\n\ndata: {\"choices\":[]}\n\n"
        + openAIEvent("'größer'") + "data: [DONE]\n\n";
    const QByteArray thinkingAloud = R"(data: {"choices":[{"delta":{"content":[{"type":"thinking","thinking":[]},)"
                                     R"({"type":"text","text":"SELECT "}]}}]})"
                                     "\n"
        + openAIEvent("'größer'") + "data: [DONE]\n";
    const QByteArray turns = R"("messages":[{"role":"system","content":"SYSTEM"},{"role":"user","content":"Who?"}])";
    const struct {
        AIProviderType provider;
        QByteArray reply, path, keyHeader, key, body;
    } cases[] {
        { openai, events, "/v1/chat/completions", "authorization", "Bearer secret-key",
          R"({"model":"gpt-6-luna",)" + turns + R"(,"stream":true,"reasoning_effort":"none"})" },
        { custom, events, "/own/chat/completions", "authorization", "Bearer secret-key",
          R"({"model":"gpt-6-luna",)" + turns + R"(,"stream":true})" },
        { custom, thinkingAloud, "/own/chat/completions", "authorization", "Bearer secret-key",
          R"({"model":"gpt-6-luna",)" + turns + R"(,"stream":true})" },
        { anthropic,
          "data: {\"type\":\"ping\"}\ndata: \n" + anthropicEvent("SELECT ") + anthropicEvent("'größer'") + anthropicEnd,
          "/v1/messages", "x-api-key", "secret-key",
          R"({"model":"claude-sonnet-5-6","max_tokens":32000,"system":"SYSTEM",)"
          R"("messages":[{"role":"user","content":"Who?"}],"stream":true})" },
        { ollama, "{\"response\":\"SELECT \"}\n\n{\"response\":\"'größer'\"}\n{\"response\":\"\",\"done\":true}",
          "/api/generate", "authorization", "",
          R"({"model":"llama3","prompt":"Who?","system":"SYSTEM","stream":true,"truncate":false,)"
          R"("options":{"num_ctx":8192}})" },
    };
    for (const auto &[provider, reply, path, keyHeader, key, body] : cases) {
        SCOPED_TRACE(rawValue(provider));
        select(provider);
        server.replyWith({ .body = reply, .pieceSize = 3 });
        EXPECT_EQ(ask(), "SELECT 'größer'");
        EXPECT_THAT(snapshots, ElementsAre("SELECT ", "SELECT 'größer'"));
        const auto seen = server.requests().last();
        EXPECT_EQ(seen.method + ' ' + seen.path, "POST " + path);
        EXPECT_EQ(seen.headers[keyHeader], key);
        EXPECT_EQ(
            QString(seen.body).replace(QRegularExpression("You are a SQL assistant for a sqlite.*TABLE t"), "SYSTEM"),
            body);
    }
}

TEST_F(HttpProviders, GiveEachFailureItsOwnReason)
{
    const std::tuple<AIProviderType, HttpServer::Reply, QString> cases[] {
        { openai,
          { R"({"error":{"message":"Incorrect key: secret-key."}})", 401 },
          "AI request failed: HTTP 401: Incorrect key: [REDACTED]." },
        { custom, { "<html>", 502 }, "AI request failed: HTTP 502" },
        { custom,
          { "[{\n\"error\":{\"message\":\"No such key\"}}\n]", 400 },
          "AI request failed: HTTP 400: No such key" },
        { custom, { R"({"error":{"message":"No credit","code":402}})" }, "AI request failed: No credit" },
        { ollama, { "", 404 }, "AI request failed: Model 'llama3' not found. Run: ollama pull llama3" },
        { ollama, { R"({"error":"out of memory"})" }, "AI request failed: out of memory" },
        { ollama,
          { R"({"error":"{\"error\":{\"code\":400,\"message\":\"request (9 tokens) exceeds the context (4)\"}}"})",
            400 },
          "AI request failed: Model 'llama3' has no room for the schema and the conversation. Choose one that takes "
          "more. "
          "HTTP 400: request (9 tokens) exceeds the context (4)" },
        { anthropic,
          { anthropicEvent("DELETE FROM t") + R"(data: {"type":"error","error":{"message":"Overloaded"}})" },
          "AI request failed: Overloaded" },
        { openai,
          { .body = openAIEvent("DELETE FROM t"), .end = End::brokenOff },
          "The reply from 127.0.0.1 broke off: Connection closed" },
        { openai, { openAIEvent("SELECT") + "data: [1]\n" }, "Could not parse AI response" },
        { custom, { "<html>Welcome</html>" }, "AI request failed: The answer was empty." },
        { openai, { openAIEvent(" \n") + "data: [DONE]\n" }, "AI request failed: The answer was empty." },
    };
    for (const auto &[provider, reply, reason] : cases) {
        select(provider);
        server.replyWith(reply);
        EXPECT_EQ(failureOf([this] { ask(); }), reason);
    }

    server.replyWith({ .end = End::silent });
    AIService impatient({ .openAI = server.url(), .timeout = std::chrono::milliseconds(50) });
    EXPECT_EQ(failureOf([&] { wait(impatient.testConnection()); }),
              "The request timed out: 127.0.0.1 sent nothing for 0.05 seconds.");

    // On a processor a model is silent for long before its first word.
    select(ollama);
    server.replyWith({ .end = End::heldOpen });
    impatient.reload();
    QTimer::singleShot(150, &impatient, [this] { server.continueReply(R"({"response":"SELECT 1","done":true})"); });
    EXPECT_EQ(failureOf([&] { wait(impatient.testConnection()); }), "");
}

TEST_F(HttpProviders, TakeOnlyAnAnswerThatSaysThatItIsWhole)
{
    const std::tuple<AIProviderType, QByteArray, QByteArray> cases[] {
        { custom, openAIEvent("DELETE FROM t"), "data: [DONE]" },
        { custom,
          R"(data: {"choices":[{"delta":{"content":"DELETE FROM t"},"finish_reason":""}]})"
          "\n",
          R"(data: {"choices":[{"delta":{},"finish_reason":"stop"}]})" },
        { anthropic,
          anthropicEvent("DELETE FROM t")
              + R"(data: {"type":"message_delta","delta":{"stop_reason":"end_turn"}})"
                "\n",
          anthropicEnd },
        { ollama, "{\"response\":\"DELETE FROM t\",\"done\":false}\n", R"({"done":true})" },
    };
    for (const auto &[provider, text, end] : cases) {
        select(provider);
        for (const bool isChunked : { false, true }) {
            server.replyWith({ .body = text, .isChunked = isChunked });
            EXPECT_EQ(failureOf([this] { ask(); }), "The reply from 127.0.0.1 broke off: Connection closed")
                << QString(text);
            server.replyWith({ .body = text + end, .isChunked = isChunked });
            EXPECT_EQ(ask(), "DELETE FROM t") << QString(end);
        }
    }
}

TEST_F(HttpProviders, AreNotAskedUntilTheyAreSetUp)
{
    select(custom);
    AIConfiguration configuration = service.configuration();
    configuration.customEndpoint = "file://me:password@host/etc";
    wait(service.saveConfiguration(configuration));
    EXPECT_EQ(failureOf([this] { ask(); }), "AI request failed: Invalid endpoint URL: file://***@host/etc");

    configuration.customEndpoint.clear();
    configuration.openAIKey = configuration.anthropicKey = " ";
    const std::pair<AIProviderType, QString> cases[] {
        { custom, "AI provider 'Custom' is not available: its endpoint is missing" },
        { openai, "AI provider 'OpenAI' is not available: its API key is missing" },
        { anthropic, "AI provider 'Anthropic' is not available: its API key is missing" },
    };
    for (const auto &[provider, reason] : cases) {
        configuration.selectedProvider = provider;
        wait(service.saveConfiguration(configuration));
        EXPECT_EQ(failureOf([this] { ask(); }), reason);
    }
}

TEST_F(HttpProviders, AskForTheChosenModelAndSendNoKeyWhereThereIsNone)
{
    select(openai);
    AIConfiguration configuration = service.configuration().selectingModel(openai, " gpt-4.1 ");
    wait(service.saveConfiguration(configuration));
    server.replyWith({ openAIEvent("SELECT 1") + "data: [DONE]\n\n" });
    ask();
    EXPECT_TRUE(server.requests().last().body.startsWith(R"({"model":"gpt-4.1",)"));
    EXPECT_FALSE(server.requests().last().body.contains("reasoning_effort"))
        << "older models refuse the request for it";

    configuration.selectedProvider = custom;
    configuration.customAPIKey.clear();
    wait(service.saveConfiguration(configuration));
    ask();
    EXPECT_FALSE(server.requests().last().headers.contains("authorization"));
}

TEST_F(HttpProviders, GiveOllamaRoomForTheWholePrompt)
{
    select(ollama);
    server.replyWith({ R"({"response":"SELECT 1","done":true,"done_reason":"stop"})" });
    const auto contextFor = [this](const QString &schema) {
        wait(service.streamResponse({ "Who?", schema }, DatabaseType::sqlite, [](const QString &) { }));
        return parseJson(server.requests().last().body).at("options").at("num_ctx").get<int>();
    };
    EXPECT_EQ(contextFor("TABLE t"), 8192);
    EXPECT_EQ(contextFor(QString(24'000, 't')), 16'384);
}

TEST_F(HttpProviders, TakeNoAnswerThatTheModelCouldNotFinish)
{
    const QString tooLong = "AI request failed: The answer was cut off, because it grew too long.";
    const std::tuple<AIProviderType, QByteArray, QString> cases[] {
        { openai, openAIEvent("DELETE FROM t") + R"(data: {"choices":[{"delta":{},"finish_reason":"length"}]})",
          tooLong },
        { custom, R"(data: {"choices":[{"delta":{"content":"DELETE FROM t"},"finish_reason":"length"}]})", tooLong },
        { anthropic,
          anthropicEvent("DELETE FROM t") + R"(data: {"type":"message_delta","delta":{"stop_reason":"max_tokens"}})",
          tooLong },
        { anthropic, R"(data: {"type":"message_delta","delta":{"stop_reason":"max_tokens"}})", tooLong },
        { anthropic,
          anthropicEvent("DELETE FROM t") + R"(data: {"type":"message_delta","delta":{"stop_reason":"refusal"}})",
          "AI request failed: The service refused to finish the answer." },
        { anthropic,
          R"(data: {"type":"message_delta","delta":{"stop_reason":"refusal","stop_details":{"explanation":"No."}}})",
          "The service refused: No." },
        { openai,
          R"(data: {"choices":[{"delta":{"refusal":"I "}}]})"
          "\n"
          R"(data: {"choices":[{"delta":{"refusal":"cannot."},"finish_reason":"stop"}]})",
          "The service refused: I cannot." },
        { ollama, "{\"response\":\"DELETE FROM t\"}\n{\"response\":\"\",\"done\":true,\"done_reason\":\"length\"}",
          tooLong },
        { custom, R"(data: {"choices":[{"delta":{"content":"DELETE FROM t"},"finish_reason":"MAX_TOKENS"}]})",
          tooLong },
        { custom,
          openAIEvent("DELETE FROM t")
              + R"(data: {"choices":[{"delta":{},"finish_reason":"insufficient_system_resource"}]})",
          "AI request failed: The answer broke off." },
        { custom, openAIEvent("DELETE FROM t") + R"(data: {"object":"error","message":"out of memory","code":500})",
          "AI request failed: out of memory" },
    };
    for (const auto &[provider, reply, reason] : cases) {
        select(provider);
        server.replyWith({ reply + "\ndata: [DONE]\n" });
        EXPECT_EQ(failureOf([this] { ask(); }), reason) << QString(reply);
    }
}

TEST_F(HttpProviders, AbandonTheRequestAtAStop)
{
    select(openai);
    server.replyWith({ .body = openAIEvent("SELECT"), .end = End::heldOpen });
    std::stop_source source;
    const auto stop = [&source](const QString &) { source.request_stop(); };
    EXPECT_THROW(wait(service.streamResponse({ "Who?" }, DatabaseType::sqlite, stop, source.get_token())),
                 UserCancelled);
    EXPECT_TRUE(eventually([this] { return !server.hasClient(); }));
}

TEST_F(HttpProviders, PassTheConnectionTestWithSQLOnly)
{
    select(openai);
    server.replyWith({ openAIEvent("```sql\nselect 1\n```") + "data: [DONE]\n" });
    EXPECT_EQ(failureOf([this] { wait(service.testConnection()); }), "");
    server.replyWith({ openAIEvent("Gladly: SELECT 1") + "data: [DONE]\n" });
    EXPECT_EQ(failureOf([this] { wait(service.testConnection()); }), "Could not parse AI response");
}

}
