#include "ai/chat/ReadIn.h"
#include "ai/chat/conversation/ChatConversation.h"
#include "ai/service/AIService.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "support/HttpServer.h"
#include "support/KeyRing.h"
#include "support/StandInAI.h"

namespace {

using enum AIProviderType;
using Phase = AIInlineExecutionState::Phase;

/// All texts in a request, one a line.
QString textsIn(const Json &json)
{
    if (json.is_string())
        return json.get<QString>() + '\n';
    QString texts;
    if (json.is_structured()) {
        for (const Json &value : json)
            texts += textsIn(value);
    }
    return texts;
}

struct Conversation : testing::TestWithParam<AIProviderType> {
    Conversation()
    {
        KeyRing::use();
        AIConfiguration configuration = service.configuration();
        configuration.selectedProvider = GetParam();
        configuration.openAIKey = configuration.anthropicKey = configuration.customAPIKey = "secret-key";
        configuration.ollamaEndpoint = server.url();
        configuration.customEndpoint = server.url("/own");
        wait(service.saveConfiguration(configuration));
        context.setConnected({ .type = DatabaseType::sqlite, .database = "orchard" }, {});
    }

    void willAnswer(const QString &text)
    {
        const Json words = text;
        switch (GetParam()) {
        case claudeCLI: return install("claude", { { "type", "result" }, { "result", words } });
        case codexCLI:
            return install(
                "codex",
                { { "type", "item.completed" }, { "item", { { "type", "agent_message" }, { "text", words } } } });
        case anthropic:
            return server.replyWith({ "data: "
                                      + jsonBytes({ { "type", "content_block_delta" },
                                                    { "delta", { { "type", "text_delta" }, { "text", words } } } })
                                      + "\n\ndata: {\"type\":\"message_stop\"}\n\n" });
        case ollama: return server.replyWith({ jsonBytes({ { "response", words }, { "done", true } }) + '\n' });
        default: server.replyWith({ openAIEvent(text) + "data: [DONE]\n\n" });
        }
    }
    void install(const QString &program, const Json &answer)
    {
        writeFileAtomically(programs.folder() + "/answer", jsonBytes(answer) + '\n');
        programs.install(program, "cat answer");
    }

    /// Gives what the model was told.
    QString ask(const QString &question, const QString &answer)
    {
        willAnswer(answer);
        EXPECT_TRUE(conversation.sendMessage(question));
        EXPECT_TRUE(eventually([this] { return !conversation.isLoading(); }));
        EXPECT_EQ(conversation.messages().last().failure, "");
        return server.requests().isEmpty() ? programs.input() : textsIn(parseJson(server.requests().last().body));
    }
    [[nodiscard]] bool endsIn(Phase phase) const
    {
        return eventually([&] { return conversation.messages().last().execution.phase == phase; });
    }
    void run()
    {
        const ChatMessage &answer = conversation.messages().last();
        conversation.startInlineQuery(answer.id, answer.query->code);
    }

    HttpServer server;
    StandInAI programs;
    AIService service { { server.url("/v1"), server.url("/v1/messages") } };
    AIAssistantContext context;
    SQLTestDatabase database { DatabaseType::sqlite,
                               "CREATE TABLE fruit (name TEXT, sold INTEGER);"
                               "INSERT INTO fruit VALUES ('fig', 12), ('lime', 30)" };
    ChatConversation conversation { service, context,
                                    [this](UserRun &run, QString sql) { return readIn(run, database, sql); } };
};

INSTANTIATE_TEST_SUITE_P(, Conversation, testing::Values(claudeCLI, codexCLI, openai, anthropic, ollama, custom),
                         [](const auto &each) { return rawValue(each.param).remove(' ').toStdString(); });

TEST_P(Conversation, OfFiveTurnsExplainsNothingTwice)
{
    using testing::AllOf;
    const auto tells = [](const char *text) {
        return testing::ResultOf([](const QString &all) { return all.toStdString(); }, testing::HasSubstr(text));
    };

    ask("Which fruit sells best?", "SELECT nam, sold FROM fruit");
    run();
    ASSERT_TRUE(endsIn(Phase::failure));

    EXPECT_THAT(ask("That failed", "SELECT name, sold FROM fruit"),
                AllOf(tells("SELECT nam, sold FROM fruit"), tells("no such column: nam")));
    run();
    ASSERT_TRUE(endsIn(Phase::success));

    EXPECT_THAT(ask("Only above 20", "SELECT name, sold FROM fruit WHERE sold > 20"),
                tells("SELECT name, sold FROM fruit"));

    ask("As a chart",
        "With pleasure:\n```json\n"
        R"({"sql":"SELECT name, sold FROM fruit","chart":{"type":"bar","xColumn":"name","yColumn":"sold"}})"
        "\n```");
    EXPECT_EQ(conversation.messages().last().content, "With pleasure:");
    ASSERT_TRUE(endsIn(Phase::success));

    const QString last = ask("Rather a pie, please", "SELECT 1");
    EXPECT_THAT(last,
                AllOf(tells("Which fruit sells best?"), tells("no such column: nam"), tells("sold > 20"),
                      tells(R"("type":"bar")")));
    EXPECT_FALSE(last.contains("lime")) << "rows stay here";
}

}
