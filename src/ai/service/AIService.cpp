#include "ai/service/AIService.h"

#include "ai/service/AIConfigurationStore.h"
#include "ai/service/AIError.h"
#include "ai/service/AISettings.h"
#include "ai/service/context/AIContextBuilder.h"
#include "ai/service/providers/CLIProvider.h"
#include "ai/service/providers/HttpProviders.h"
#include "net/ThisMachine.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/Stopping.h"

#include <QRegularExpression>

static std::optional<CLIProvider> cliProvider(AIProviderType type, const AIConfiguration &configuration)
{
    if (type == AIProviderType::claudeCLI)
        return CLIProvider(CLIProviderKind::claude, configuration.claudeCLIModel, configuration.claudeCLIPath);
    if (type == AIProviderType::codexCLI)
        return CLIProvider(CLIProviderKind::codex, configuration.codexCLIModel, configuration.codexCLIPath);
    return std::nullopt;
}

/// What a local model thinks aloud is no part of its answer. The text may still be growing.
static QString withoutThoughts(const QString &text)
{
    static const QRegularExpression thoughts("<think>.*?(</think>\\s*|$)",
                                             QRegularExpression::DotMatchesEverythingOption);
    return QString("<think>").startsWith(text.trimmed()) ? QString() : QString(text).remove(thoughts);
}

AIService::AIService(AIEndpoints endpoints) : m_endpoints(std::move(endpoints)) { reload(); }

AIService::~AIService() = default;

AIService &AIService::shared()
{
    static AIService service;
    return service;
}

void AIService::reload()
{
    m_store = std::make_unique<AIConfigurationStore>();
    m_statuses.clear();
    emit configurationChanged();
}

const AIConfiguration &AIService::configuration() const { return m_store->configuration(); }

QCoro::Task<> AIService::loadKey(AIProviderType provider) { return m_store->loadKey(provider); }

QCoro::Task<> AIService::saveConfiguration(AIConfiguration configuration)
{
    storeInSettings(configuration);
    QCoro::Task<> saving = m_store->save(std::move(configuration));
    m_statuses.clear();
    emit configurationChanged();
    return saving;
}

QCoro::Task<AIResponse> AIService::streamResponse(AIRequest request, DatabaseType databaseType,
                                                  SnapshotHandler onPartial, std::stop_token stop)
{
    const AIProviderType type = configuration().selectedProvider;
    co_await m_store->requireKey(type);
    throwIfStopped(stop);
    const auto provider = makeProvider(type);
    const auto showAnswer = [&onPartial](const QString &text) {
        if (const QString answer = withoutThoughts(text); !answer.isEmpty())
            onPartial(answer);
    };
    const QString text = co_await provider->streamCompletion(
        AIContextBuilder::userPrompt(request, databaseType),
        AIContextBuilder::systemPrompt(databaseType, request.schemaContext, request.requestType), showAnswer, stop);
    const QString answer = withoutThoughts(text);
    if (answer.trimmed().isEmpty())
        throw AIError::empty();
    co_return AIResponse::parse(answer, request.requestType, databaseType);
}

QCoro::Task<> AIService::testConnection(std::stop_token stop)
{
    const AIRequest request { "Return exactly this SQL query: SELECT 1" };
    const AIResponse response
        = co_await streamResponse(request, DatabaseType::postgresql, [](const QString &) { }, stop);
    if (!looksLikeSQL(*response.generatedSQL, DatabaseType::postgresql))
        throw AIError::invalidResponse();
}

QCoro::Task<std::optional<CLIProviderStatus>> AIService::cliStatus(AIProviderType type, bool forceRefresh)
{
    const AIConfiguration asked = configuration();
    const auto provider = cliProvider(type, asked);
    if (!provider)
        co_return std::nullopt;
    if (!forceRefresh && m_statuses.contains(type))
        co_return std::as_const(m_statuses).at(type);
    const CLIProviderStatus status = co_await awaitFor(this, provider->status());
    if (asked == configuration())
        m_statuses[type] = status;
    co_return status;
}

std::unique_ptr<AIProvider> AIService::makeProvider(AIProviderType type) const
{
    const AIConfiguration &chosen = configuration();
    if (const auto program = cliProvider(type, chosen))
        return std::make_unique<CLIProvider>(*program);

    const QString ourModel
        = AIConfiguration::defaultModel(type == AIProviderType::custom ? AIProviderType::openai : type);
    const QString chosenModel = chosen.model(type).trimmed();
    const QString model = chosenModel.isEmpty() ? ourModel : chosenModel;
    const auto access = [&](const QString &endpoint, const QString &key) {
        const bool isUsersOwn = type == AIProviderType::ollama
            || (type == AIProviderType::custom && isOnThisMachine(QUrl(endpoint).host()));
        // A pasted key may bring a line break along, which would end the header.
        return HttpProvider::Access { endpoint, model, key.simplified(),
                                      isUsersOwn ? std::chrono::hours(24) : m_endpoints.timeout };
    };
    const auto require = [type](const QString &value, const char *name) {
        if (value.trimmed().isEmpty())
            throw AIError::notSetUp(rawValue(type), name);
    };
    switch (type) {
    case AIProviderType::openai:
        require(chosen.openAIKey, "its API key");
        return std::make_unique<OpenAIProvider>(access(m_endpoints.openAI, chosen.openAIKey),
                                                model == ourModel ? std::optional("none") : std::nullopt);
    case AIProviderType::anthropic:
        require(chosen.anthropicKey, "its API key");
        return std::make_unique<AnthropicProvider>(access(m_endpoints.anthropic, chosen.anthropicKey));
    case AIProviderType::custom:
        require(chosen.customEndpoint, "its endpoint");
        return std::make_unique<OpenAIProvider>(access(chosen.customServer(), chosen.customAPIKey), std::nullopt);
    default: return std::make_unique<OllamaProvider>(access(chosen.ollamaServer(), {}));
    }
}
