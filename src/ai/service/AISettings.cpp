#include "ai/service/AISettings.h"

#include "model/UserSettings.h"

namespace {

using namespace UserSettings;

constexpr std::pair<const SettingKey<QString> *, QString AIConfiguration::*> texts[] {
    { &aiOpenAIModel, &AIConfiguration::openAIModel },       { &aiAnthropicModel, &AIConfiguration::anthropicModel },
    { &aiOllamaEndpoint, &AIConfiguration::ollamaEndpoint }, { &aiOllamaModel, &AIConfiguration::ollamaModel },
    { &aiCustomEndpoint, &AIConfiguration::customEndpoint }, { &aiCustomModel, &AIConfiguration::customModel },
    { &aiClaudeCLIModel, &AIConfiguration::claudeCLIModel }, { &aiClaudeCLIPath, &AIConfiguration::claudeCLIPath },
    { &aiCodexCLIModel, &AIConfiguration::codexCLIModel },   { &aiCodexCLIPath, &AIConfiguration::codexCLIPath },
};

AIProviderType storedProvider()
{
    return fromRawValue<AIProviderType>(settings().value(aiSelectedProvider)).value_or(AIProviderType::claudeCLI);
}

}

AIConfiguration withStoredSettings(AIConfiguration configuration)
{
    if (settings().storedValue(aiSelectedProvider))
        configuration.selectedProvider = storedProvider();
    for (const auto &[key, field] : texts)
        configuration.*field = settings().storedValue(*key).value_or(configuration.*field);
    return configuration;
}

void storeInSettings(const AIConfiguration &configuration)
{
    if (storedProvider() != configuration.selectedProvider)
        settings().setValue(aiSelectedProvider, rawValue(configuration.selectedProvider));
    for (const auto &[key, field] : texts) {
        if (settings().value(*key) != configuration.*field)
            settings().setValue(*key, configuration.*field);
    }
}

QStringList suggestedModels(AIProviderType program)
{
    if (program == AIProviderType::claudeCLI)
        return { "", "sonnet", "opus", "haiku" };
    return { "", "gpt-5.6-sol" };
}
