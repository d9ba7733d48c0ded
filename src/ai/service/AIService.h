#pragma once

#include "ai/service/AIConfiguration.h"
#include "ai/service/AIResponse.h"
#include "ai/service/providers/AIProvider.h"
#include "ai/service/providers/CLIProviderKind.h"

#include <QObject>
#include <chrono>
#include <map>

class AIConfigurationStore;

struct AIEndpoints {
    QString openAI = "https://api.openai.com/v1";
    QString anthropic = "https://api.anthropic.com/v1/messages";
    /// The longest silence of a service. A model on the user's own processor may take hours to read a full schema, and
    /// is waited for until the user stops it.
    std::chrono::milliseconds timeout = std::chrono::seconds(120);
};

/// The one way to a language model. For the main thread.
class AIService final : public QObject {
    Q_OBJECT
public:
    explicit AIService(AIEndpoints endpoints = {});
    ~AIService() override;
    static AIService &shared();

    /// Reads the file again.
    void reload();

    /// Its API keys are empty until a request or `loadKey` has asked the key ring.
    const AIConfiguration &configuration() const;
    QCoro::Task<> loadKey(AIProviderType provider);
    /// Takes a changed copy of `configuration()`, made just now: a key that differs is stored, or deleted when it was
    /// emptied. The change is in force at once. When it cannot be saved this throws, and it serves until quit.
    QCoro::Task<> saveConfiguration(AIConfiguration configuration);

    /// `onPartial` gets the whole answer so far. After a stop the error is a cancellation.
    QCoro::Task<AIResponse> streamResponse(AIRequest request, DatabaseType databaseType, SnapshotHandler onPartial,
                                           std::stop_token stop = {});
    /// Throws unless the selected provider answers a simple request with SQL.
    QCoro::Task<> testConnection(std::stop_token stop = {});
    /// Nothing for a provider that is no program. A status is remembered until the configuration changes.
    QCoro::Task<std::optional<CLIProviderStatus>> cliStatus(AIProviderType type, bool forceRefresh);

signals:
    void configurationChanged();

private:
    /// Throws AIError when it is not set up.
    std::unique_ptr<AIProvider> makeProvider(AIProviderType type) const;

    AIEndpoints m_endpoints;
    std::unique_ptr<AIConfigurationStore> m_store;
    std::map<AIProviderType, CLIProviderStatus> m_statuses;
};
