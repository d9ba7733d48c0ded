#include "ai/service/AIService.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "support/HttpServer.h"
#include "support/KeyRing.h"
#include "support/Testing.h"

namespace {

QString path() { return applicationSupportFolder() + "/ai_config.json"; }
QByteArray savedFile() { return readFile(path()).value(); }

void save(AIService &service, QString AIConfiguration::*field, const QString &value)
{
    AIConfiguration configuration = service.configuration();
    configuration.*field = value;
    wait(service.saveConfiguration(configuration));
}

struct AIConfigurationKeys : testing::Test {
    AIConfigurationKeys()
    {
        KeyRing::use();
        wait(keychainDeleteAll("brindle.ai."));
    }
};

TEST(AIConfiguration, TakesWhatAFileHasOrElseTheDefaults)
{
    const AIConfiguration defaults;
    const std::pair<QByteArray, AIConfiguration> cases[] {
        { R"({"selectedProvider":"Ollama","customModel":null,"other":1})",
          defaults.selectingModel(AIProviderType::ollama, "llama3") },
        { R"({"selectedProvider":"Apple Intelligence","claudeCLIModel":"opus"})",
          defaults.selectingModel(AIProviderType::claudeCLI, " opus\n") },
        { R"({"selectedProvider":"Oracle of Delphi","customModel":"m"})", defaults },
        { R"({"selectedProvider":"Ollama","customModel":5})", defaults },
        { "{", defaults },
    };
    for (const auto &[content, expected] : cases) {
        writeFileAtomically(path(), content);
        EXPECT_TRUE(AIService().configuration() == expected) << content.toStdString();
    }
}

TEST_F(AIConfigurationKeys, StandInTheKeyRingOnlyAndGoOnlyWhenTheUserEmptiesThem)
{
    AIService first;
    save(first, &AIConfiguration::anthropicKey, "the-secret");
    EXPECT_FALSE(savedFile().contains("the-secret"));

    AIService second;
    save(second, &AIConfiguration::ollamaModel, "other"); // before it has read any key
    wait(second.loadKey(AIProviderType::anthropic));
    EXPECT_EQ(second.configuration().anthropicKey, "the-secret");
    EXPECT_EQ(AIService().configuration().ollamaModel, "other");

    save(second, &AIConfiguration::anthropicKey, "");
    EXPECT_EQ(wait(keychainRead("brindle.ai.anthropic")), std::nullopt);
}

TEST_F(AIConfigurationKeys, AreNotCalledMissingWhileTheKeyRingIsLocked)
{
    wait(keychainSave("secret", "brindle.ai.openai"));
    wait(keychainSave("secret", "brindle.ai.custom"));
    KeyRing::lock();
    const HttpServer server;
    AIService service { { .openAI = server.url() } };
    for (const AIProviderType provider : { AIProviderType::openai, AIProviderType::custom }) {
        AIConfiguration configuration = service.configuration().selectingModel(provider, "m");
        configuration.customEndpoint = server.url();
        wait(service.saveConfiguration(configuration));
        EXPECT_EQ(failureOf([&service] { wait(service.testConnection()); }),
                  "AI request failed: The key ring is locked. Unlock it and try again.");
    }
    EXPECT_TRUE(server.requests().isEmpty());
}

TEST_F(AIConfigurationKeys, LeaveAnOldFileOnceTheKeyRingHasThem)
{
    writeFileAtomically(path(), R"({"openAIKey":"old-key","anthropicKey":"stale-key"})");
    AIService service;
    KeyRing::lock();
    EXPECT_THROW(save(service, &AIConfiguration::customAPIKey, "new-key"), KeychainError);
    EXPECT_EQ(service.configuration().customAPIKey, "new-key");
    EXPECT_TRUE(savedFile().contains("old-key"));
    EXPECT_FALSE(savedFile().contains("new-key"));

    KeyRing::use();
    wait(keychainSave("newer-key", "brindle.ai.anthropic"));
    save(service, &AIConfiguration::customModel, "m");
    EXPECT_FALSE(savedFile().contains("-key"));
    EXPECT_EQ(wait(keychainRead("brindle.ai.openai")), "old-key");
    EXPECT_EQ(wait(keychainRead("brindle.ai.anthropic")), "newer-key");
    EXPECT_EQ(wait(keychainRead("brindle.ai.custom")), "new-key");
}

}
