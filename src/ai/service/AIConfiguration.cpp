#include "ai/service/AIConfiguration.h"

#include "model/UserSettings.h"
#include "platform/json/JsonFields.h"

namespace {

QString AIConfiguration::*modelField(AIProviderType provider)
{
    switch (provider) {
    case AIProviderType::claudeCLI: return &AIConfiguration::claudeCLIModel;
    case AIProviderType::codexCLI: return &AIConfiguration::codexCLIModel;
    case AIProviderType::openai: return &AIConfiguration::openAIModel;
    case AIProviderType::anthropic: return &AIConfiguration::anthropicModel;
    case AIProviderType::ollama: return &AIConfiguration::ollamaModel;
    case AIProviderType::custom: break;
    }
    return &AIConfiguration::customModel;
}

void textFields(auto &configuration, const auto &field)
{
    field.orDefault("openAIKey", configuration.openAIKey);
    field.orDefault("anthropicKey", configuration.anthropicKey);
    field.orDefault("openAIModel", configuration.openAIModel);
    field.orDefault("anthropicModel", configuration.anthropicModel);
    field.orDefault("ollamaEndpoint", configuration.ollamaEndpoint);
    field.orDefault("ollamaModel", configuration.ollamaModel);
    field.orDefault("customEndpoint", configuration.customEndpoint);
    field.orDefault("customAPIKey", configuration.customAPIKey);
    field.orDefault("customModel", configuration.customModel);
    field.orDefault("claudeCLIModel", configuration.claudeCLIModel);
    field.orDefault("codexCLIModel", configuration.codexCLIModel);
    field.orDefault("claudeCLIPath", configuration.claudeCLIPath);
    field.orDefault("codexCLIPath", configuration.codexCLIPath);
}

}

AIConfiguration::AIConfiguration()
    : ollamaEndpoint(UserSettings::aiOllamaEndpoint.defaultValue),
      ollamaModel(UserSettings::aiOllamaModel.defaultValue)
{
}

QString AIConfiguration::model(AIProviderType provider) const { return this->*modelField(provider); }

QString AIConfiguration::defaultModel(AIProviderType provider)
{
    switch (provider) {
    case AIProviderType::openai: return "gpt-6-luna";
    case AIProviderType::anthropic: return "claude-sonnet-5-6";
    default: return {};
    }
}

AIConfiguration AIConfiguration::selectingModel(AIProviderType provider, const QString &model) const
{
    AIConfiguration chosen = *this;
    chosen.selectedProvider = provider;
    chosen.*modelField(provider) = model.trimmed();
    return chosen;
}

static QString withoutLastSlashes(QString endpoint)
{
    endpoint = endpoint.trimmed();
    while (endpoint.endsWith('/'))
        endpoint.chop(1);
    return endpoint;
}

QString AIConfiguration::ollamaServer() const
{
    return withoutLastSlashes(ollamaEndpoint.isEmpty() ? AIConfiguration().ollamaEndpoint : ollamaEndpoint);
}

QString AIConfiguration::customServer() const { return withoutLastSlashes(customEndpoint); }

void to_json(Json &json, const AIConfiguration &configuration)
{
    json["selectedProvider"] = configuration.selectedProvider;
    textFields(configuration, FieldWriter { json });
}

void from_json(const Json &json, AIConfiguration &configuration)
{
    if (!json.is_object())
        throw JsonError("Not an object");
    // A provider of earlier versions, whose users get the default one.
    if (optionalField<QString>(json, "selectedProvider") != "Apple Intelligence")
        FieldReader { json }.orDefault("selectedProvider", configuration.selectedProvider);
    textFields(configuration, FieldReader { json });
}
