#include "SettingsTest.h"

#include "model/UserSettings.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "settings/ai/AISettingsView.h"
#include "support/HttpServer.h"
#include "support/KeyRing.h"
#include "support/StandInAI.h"

#include <QApplication>
#include <QClipboard>
#include <QDirIterator>
#include <QFileDialog>
#include <QMenu>

namespace {

class AISettings : public SettingsTest {
protected:
    void TearDown() override
    {
        window.reset();
        KeyRing::stop();
    }

    void openPane()
    {
        open([this] { return new AISettingsView(service); });
    }
    void openOllama(const QString &model)
    {
        settings().setValue(UserSettings::aiSelectedProvider, "Ollama");
        settings().setValue(UserSettings::aiOllamaEndpoint, server.url());
        settings().setValue(UserSettings::aiOllamaModel, model);
        openPane();
    }
    static std::optional<QString> storedKey(const QString &provider)
    {
        return wait(keychainRead("brindle.ai." + provider));
    }

    StandInAI programs;
    HttpServer server;
    AIService service;
};

TEST_F(AISettings, FindTheProgramAndPassOnItsModel)
{
    const QString path = programs.install("claude", R"(echo '{"type": "result", "result": "SELECT 1"}')");
    openPane();
    EXPECT_TRUE(findButton(window.get(), "Claude CLI")->isChecked());
    EXPECT_TRUE(comesToSay("1.2.3"));
    EXPECT_TRUE(says(path));

    click("Choose a suggested model");
    chooseMenuItem(qobject_cast<QMenu *>(QApplication::activePopupWidget()), "haiku");
    EXPECT_EQ(control<QLineEdit>("Model:")->text(), "haiku");
    click("Test Connection");
    EXPECT_TRUE(comesToSay("Connected"));
    EXPECT_THAT(programs.arguments(), testing::Contains("haiku"));
    click("Advanced");
    savePictures(window.get(), "settings-ai-program");

    click("Codex CLI");
    EXPECT_FALSE(says("Connected"));
    EXPECT_TRUE(comesToSay("Codex CLI was not found"));
    EXPECT_EQ(AIService().configuration().selectedProvider, AIProviderType::codexCLI);

    const QString elsewhere = TestRun::makeFolder();
    QFile::rename(programs.install("codex", "true"), elsewhere + "/program");
    QFile::link(elsewhere + "/program", elsewhere + "/link");
    click("Advanced");
    click("Choose…");
    QDialog *panel = waitForSheet();
    panel->findChild<QLineEdit *>("fileNameEdit")->setText(elsewhere + "/link");
    panel->accept();
    EXPECT_TRUE(comesToSay(elsewhere + "/program"));
    EXPECT_EQ(settings().value(UserSettings::aiCodexCLIPath), elsewhere + "/program");
    enter("Executable", elsewhere + "/nothing");
    EXPECT_TRUE(comesToSay("Codex CLI was not found"));
}

TEST_F(AISettings, KeysAreStoredReplacedAndDeletedInTheKeyRingAlone)
{
    KeyRing::use();
    wait(keychainSave("secret-old", "brindle.ai.openai"));
    wait(keychainSave("secret-gone", "brindle.ai.anthropic"));
    openPane();

    click("OpenAI");
    ASSERT_TRUE(eventually([this] { return control<QLineEdit>("API Key:")->text() == "secret-old"; }));
    EXPECT_EQ(service.configuration().anthropicKey, "") << "a locked key ring would ask once for each key";
    EXPECT_FALSE(control<QLineEdit>("API Key:")->displayText().contains("secret"));
    savePictures(window.get(), "settings-ai-key");
    enter("Model:", "gpt-next");
    typeOver("API Key:", "secret-new"); // finished by the choice of another provider
    click("Anthropic");
    enter("API Key:", "");
    click("Custom");
    enter("Endpoint:", server.url("/v1"));
    enter("API Key:", "secret-custom");
    server.replyWith({ .body = openAIEvent("SELECT 1") + "data: [DONE]\n\n" });
    click("Test Connection");
    ASSERT_TRUE(comesToSay("Connected"));
    EXPECT_EQ(server.requests().last().headers["authorization"], "Bearer secret-custom");
    savePictures(window.get(), "settings-ai-custom");

    EXPECT_EQ(AIService().configuration().selectedProvider, AIProviderType::custom);
    EXPECT_EQ(AIService().configuration().openAIModel, "gpt-next");
    EXPECT_EQ(settings().value(UserSettings::aiOpenAIModel), "gpt-next");
    EXPECT_EQ(storedKey("openai"), "secret-new");
    EXPECT_EQ(storedKey("anthropic"), std::nullopt);
    EXPECT_EQ(storedKey("custom"), "secret-custom");
    for (const QString &folder : { configurationFolder(), applicationSupportFolder() }) {
        for (QDirIterator files(folder, QDir::Files); files.hasNext();)
            EXPECT_FALSE(readFile(files.next())->contains("secret-")) << files.filePath();
    }
}

TEST_F(AISettings, ALockedKeyRingLosesNoKeyAndSaysThatItTookNone)
{
    KeyRing::use();
    wait(keychainSave("secret", "brindle.ai.openai"));
    KeyRing::lock();
    openPane();
    click("OpenAI");
    enter("API Key:", "");
    click("Anthropic");
    EXPECT_FALSE(says("not saved"));
    enter("API Key:", "other");
    EXPECT_TRUE(comesToSay("The AI settings were not saved"));
    EXPECT_EQ(service.configuration().anthropicKey, "other");
    EXPECT_TRUE(wait(keychainContains("brindle.ai.openai")));
    savePictures(window.get(), "settings-ai-not-saved");
}

TEST_F(AISettings, AnotherProviderEndsTheTestAndTheChatsChoiceShows)
{
    server.replyWith({ .end = HttpServer::End::silent });
    openOllama("tiny");
    click("Test Connection");
    EXPECT_FALSE(findButton(window.get(), "Test Connection")->isEnabled());
    ASSERT_TRUE(eventually([this] { return server.requests().size() == 2; }));

    wait(service.saveConfiguration(service.configuration().selectingModel(AIProviderType::codexCLI, "large")));
    EXPECT_TRUE(findButton(window.get(), "Codex CLI")->isChecked());
    EXPECT_EQ(control<QLineEdit>("Model:")->text(), "large");
    EXPECT_TRUE(findButton(window.get(), "Test Connection")->isEnabled());
    EXPECT_TRUE(eventually([this] { return !server.hasClient(); }));
    EXPECT_FALSE(says("cancelled"));
}

TEST_F(AISettings, TheKeyboardComesBackToTheTestButtonUnlessItWasMoved)
{
    programs.install("claude", R"(echo '{"type": "result", "result": "SELECT 1"}')");
    openPane();
    QAbstractButton *test = findButton(window.get(), "Test Connection");
    for (QWidget *next : QWidgetList { test, control<QLineEdit>("Model:") }) {
        test->setFocus();
        QTest::keyClick(test, Qt::Key_Space);
        EXPECT_FALSE(qobject_cast<QAbstractButton *>(window->focusWidget())) << "a second Space must press nothing";
        if (next != test)
            next->setFocus();
        ASSERT_TRUE(comesToSay("Connected"));
        EXPECT_EQ(window->focusWidget(), next);
    }
}

TEST_F(AISettings, OllamasAnswerDecidesTheModel)
{
    const QByteArray three = R"({"models": [{"name": "b:latest", "size": 1}, {"name": "Z:7b"}, {"name": "Z:7b"}]})";
    const struct {
        HttpServer::Reply reply;
        QString saved;
        QString inForce;
        QString message;
    } cases[] {
        { { three }, "Z:7b", "Z:7b" },
        { { three }, "b", "b:latest" },
        { { three }, "", "Z:7b" },
        { { three }, "gone", "Z:7b", "‘gone’ isn’t installed — switched to ‘Z:7b’." },
        { { R"({"models": []})" }, "b", "b", "No models installed" },
        { { three, 404 }, "b", "b", "Ollama not reachable" },
        { { R"({"models": [{"size": 1}]})" }, "b", "b", "Ollama not reachable" },
        { { R"({"models": null})" }, "b", "b", "Ollama not reachable" },
        { { "<html>" }, "b", "b", "Ollama not reachable" },
    };
    for (const auto &[reply, saved, inForce, message] : cases) {
        SCOPED_TRACE(reply.body.toStdString() + saved.toStdString());
        server.replyWith(reply);
        openOllama(saved);
        ASSERT_TRUE(eventually([this] { return !says("Loading models…"); }));
        EXPECT_EQ(service.configuration().ollamaModel, inForce);
        EXPECT_TRUE(message.isEmpty() ? !says("installed") : says(message));
        if (const auto *picker = control<QComboBox>("Model:")) {
            EXPECT_EQ(picker->currentText(), inForce);
            EXPECT_EQ(picker->count(), 2);
        }
        if (saved == "gone")
            savePictures(window.get(), "settings-ai-ollama");
    }
    EXPECT_EQ(server.requests().last().path, "/api/tags");
    savePictures(window.get(), "settings-ai-no-ollama");
    click("Copy");
    EXPECT_EQ(QApplication::clipboard()->text(), "ollama serve");
}

TEST_F(AISettings, OnlyTheNewestOllamaEndpointCounts)
{
    server.replyWith({ .body = R"({"models": [{"name": "old"}])", .end = HttpServer::End::heldOpen });
    HttpServer newer;
    newer.replyWith({ R"({"models": [{"name": "first"}, {"name": "kept"}]})" });
    openOllama("kept");
    ASSERT_TRUE(eventually([this] { return !server.requests().isEmpty(); }));

    typeOver("Endpoint:", newer.url());
    server.continueReply("}");
    ASSERT_TRUE(eventually([this] { return control<QComboBox>("Model:") && !server.hasClient(); }));
    EXPECT_EQ(service.configuration().ollamaModel, "kept");
    EXPECT_EQ(service.configuration().ollamaEndpoint, newer.url());
    EXPECT_EQ(newer.requests().size(), 1);

    choose("Model:", "first");
    EXPECT_EQ(service.configuration().ollamaModel, "first");

    typeOver("Endpoint:", "");
    click("Custom");
    EXPECT_EQ(service.configuration().ollamaServer(), "http://localhost:11434");
}

}
