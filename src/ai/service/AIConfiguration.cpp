#include "ai/service/AIConfiguration.h"

#include "model/UserSettings.h"
#include "platform/json/JsonFields.h"

namespace {

/// Null where the model is fixed.
QString AIConfiguration::*modelField(AIProviderType provider)
{
    switch (provider) {
    case AIProviderType::claudeCLI: return &AIConfiguration::claudeCLIModel;
    case AIProviderType::codexCLI: return &AIConfiguration::codexCLIModel;
    case AIProviderType::ollama: return &AIConfiguration::ollamaModel;
    case AIProviderType::custom: return &AIConfiguration::customModel;
    default: return nullptr;
    }
}

void textFields(auto &configuration, const auto &field)
{
    field.orDefault("openAIKey", configuration.openAIKey);
    field.orDefault("anthropicKey", configuration.anthropicKey);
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

QString AIConfiguration::model(AIProviderType provider) const
{
    if (const auto field = modelField(provider))
        return this->*field;
    return provider == AIProviderType::openai ? openAIModel : anthropicModel;
}

AIConfiguration AIConfiguration::selectingModel(AIProviderType provider, const QString &model) const
{
    AIConfiguration chosen = *this;
    chosen.selectedProvider = provider;
    if (const auto field = modelField(provider))
        chosen.*field = model.trimmed();
    return chosen;
}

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
