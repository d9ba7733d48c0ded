#include "settings/ai/AISettingsView.h"

#include "ai/service/AISettings.h"
#include "platform/waiting/Await.h"
#include "settings/ai/CLIProgramSection.h"
#include "settings/ai/OllamaSection.h"
#include "settings/form/SettingControls.h"
#include "settings/form/SettingField.h"
#include "ui/FocusOrder.h"
#include "ui/look/Symbols.h"
#include "ui/controls/LinkButton.h"
#include "ui/feedback/Spinner.h"

#include <QButtonGroup>
#include <QPushButton>
#include <QUrl>

using namespace DesignTokens;

namespace {

using enum AIProviderType;

struct ProviderTexts {
    const char *symbolName;
    const char *description;
};

/// In the order of AIProviderType.
constexpr ProviderTexts providerTexts[] {
    { "terminal", "Use your authenticated Claude CLI account." },
    { "chevron.left.forwardslash.chevron.right", "Use your authenticated Codex CLI account." },
    { "globe", "Cloud AI via OpenAI API. Requires an API key from platform.openai.com." },
    { "globe", "Cloud AI via Anthropic API. Requires an API key from console.anthropic.com." },
    { "desktopcomputer", "Local LLM via Ollama. Requires Ollama running on your machine." },
    { "server.rack", "Any OpenAI-compatible endpoint (OpenRouter, Azure, local server)." },
};

QWidget *makeServiceSection(AIProviderType provider, SettingField *keyField, const QUrl &keyPage,
                            SettingField *modelField)
{
    auto *card = new SettingsCard(rawValue(provider));
    card->addRow("API Key:", { keyField });
    card->addDetail({ nullptr, makeLinkButton("Get API key from " + keyPage.host(), keyPage) });
    card->addRow("Model:", { modelField });
    return card;
}

QWidget *makeCustomEndpointSection(const AIChoices &choices)
{
    auto *card = new SettingsCard("Custom Endpoint");
    card->addRow("Endpoint:", { choices.makeField(&AIConfiguration::customEndpoint, "https://api.example.com/v1") });
    card->addRow("API Key:", { choices.makeKeyField(&AIConfiguration::customAPIKey, "Only if the server wants one") });
    card->addRow("Model:", { choices.makeField(&AIConfiguration::customModel, AIConfiguration::defaultModel(openai)) });
    card->addDetail({ makeNote("Must be OpenAI-compatible (POST /chat/completions)") });
    return card;
}

QWidget *makeSection(AIProviderType provider, const AIChoices &choices)
{
    switch (provider) {
    case claudeCLI:
    case codexCLI: return new CLIProgramSection(provider, choices);
    case openai:
        return makeServiceSection(
            provider, choices.makeKeyField(&AIConfiguration::openAIKey, "sk-..."),
            QUrl("https://platform.openai.com/api-keys"),
            choices.makeField(&AIConfiguration::openAIModel, AIConfiguration::defaultModel(provider)));
    case anthropic:
        return makeServiceSection(
            provider, choices.makeKeyField(&AIConfiguration::anthropicKey, "sk-ant-..."),
            QUrl("https://console.anthropic.com/settings/keys"),
            choices.makeField(&AIConfiguration::anthropicModel, AIConfiguration::defaultModel(provider)));
    case ollama: return new OllamaSection(choices);
    case custom: break;
    }
    return makeCustomEndpointSection(choices);
}

}

AISettingsView::AISettingsView(AIService &service)
    : m_problem(makeNote({}, Color::error)),
      m_choices(service, m_problem),
      m_providers(new QButtonGroup(this)),
      m_description(makeNote({})),
      m_providerSection(new ChangingView),
      m_testButton(new QPushButton("Test Connection")),
      m_testOutcome(new ChangingView)
{
    addProviderCard();
    add(m_providerSection);
    add(m_problem);
    m_problem->hide();
    m_testButton->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    m_testOutcome->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    addCard("Verify")->addRow({ m_testButton, m_testOutcome });

    m_choices.apply(withStoredSettings(m_choices.current()));
    showSelectedProvider();
    connect(&service, &AIService::configurationChanged, this, &AISettingsView::showSelectedProvider);
    connect(m_testButton, &QPushButton::clicked, this, [this] { launch(runConnectionTest()); });
}

void AISettingsView::addProviderCard()
{
    QWidgetList buttons;
    for (const AIProviderType provider : allCases<AIProviderType>()) {
        auto *button = new QRadioButton(rawValue(provider));
        button->setIcon(symbol(providerTexts[int(provider)].symbolName));
        m_providers->addButton(button, int(provider));
        buttons << button;
    }
    connect(m_providers, &QButtonGroup::idToggled, this, [this] {
        AIConfiguration chosen = m_choices.current();
        chosen.selectedProvider = AIProviderType(m_providers->checkedId());
        m_choices.apply(chosen);
    });
    SettingsCard *card = addCard("Provider");
    card->addRow("AI Provider:", { makeRadioColumn(buttons) });
    card->addRow({ m_description });
}

void AISettingsView::showSelectedProvider()
{
    const AIProviderType provider = m_choices.current().selectedProvider;
    if (std::exchange(m_shownProvider, provider) == provider)
        return;
    m_test.stop();
    showTestOutcome(nullptr);
    m_providers->button(int(provider))->setChecked(true);
    m_description->setText(providerTexts[int(provider)].description);
    m_providerSection->setContent(makeSection(provider, m_choices));
}

QCoro::Task<> AISettingsView::runConnectionTest()
{
    const auto stop = m_test.begin();
    setEnabledKeepingFocus(m_testButton, false);
    m_testOutcome->setContent(makeRow({ new Spinner, nullptr }));
    try {
        co_await awaitFor(this, m_choices.service().testConnection(stop));
        if (!stop.stop_requested())
            showTestOutcome(makeNote("checkmark.circle", "Connected", Color::success));
    } catch (const std::exception &error) {
        if (!stop.stop_requested())
            showTestOutcome(makeNote("xmark.circle", errorExcerpt(errorMessage(error)), Color::error));
    }
}

void AISettingsView::showTestOutcome(QWidget *outcome)
{
    setEnabledKeepingFocus(m_testButton, true);
    m_testOutcome->setContent(outcome);
}
