#pragma once

#include "platform/json/Json.h"

/// The raw values are also what the user reads.
enum class AIProviderType { claudeCLI, codexCLI, openai, anthropic, ollama, custom };
constexpr auto rawValues(AIProviderType)
{
    return std::array { "Claude CLI", "Codex CLI", "OpenAI", "Anthropic", "Ollama", "Custom" };
}

struct AIConfiguration {
    AIConfiguration();

    AIProviderType selectedProvider = AIProviderType::claudeCLI;
    QString openAIKey;
    QString anthropicKey;
    QString ollamaEndpoint;
    QString ollamaModel;
    /// What stands before "/chat/completions".
    QString customEndpoint;
    QString customAPIKey;
    // Empty: the provider's default.
    QString openAIModel;
    QString anthropicModel;
    QString customModel;
    QString claudeCLIModel;
    QString codexCLIModel;
    // Empty: the program is looked for in the login shell.
    QString claudeCLIPath;
    QString codexCLIPath;

    /// As the user chose it; empty for the default.
    QString model(AIProviderType provider) const;
    /// Named here for the services, which want a name in every request. Empty where the provider has its own.
    static QString defaultModel(AIProviderType provider);
    AIConfiguration selectingModel(AIProviderType provider, const QString &model) const;

    // The endpoints without a "/" at their end, for a path to follow.
    /// An emptied one means the usual one.
    QString ollamaServer() const;
    QString customServer() const;

    bool operator==(const AIConfiguration &) const = default;
};

/// Writes the keys too: whoever saves takes them out first.
void to_json(Json &json, const AIConfiguration &configuration);
void from_json(const Json &json, AIConfiguration &configuration);
