#include "ai/service/AIConfigurationStore.h"

#include "ai/service/AIError.h"
#include "platform/waiting/Await.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"

AIConfigurationStore::AIConfigurationStore()
    : m_file(applicationSupportFolder() + "/ai_config.json", "AIService"),
      m_configuration(m_file.load<AIConfiguration>().value_or(AIConfiguration())),
      m_keys { { { AIProviderType::openai, &AIConfiguration::openAIKey, "brindle.ai.openai" },
                 { AIProviderType::anthropic, &AIConfiguration::anthropicKey, "brindle.ai.anthropic" },
                 { AIProviderType::custom, &AIConfiguration::customAPIKey, "brindle.ai.custom" } } }
{
    for (Key &key : m_keys)
        key.inFile = m_configuration.*key.field;
}

QCoro::Task<> AIConfigurationStore::loadKey(AIProviderType provider)
{
    const auto key = std::ranges::find(m_keys, provider, &Key::provider);
    if (key == m_keys.end() || key->isKnown)
        co_return;
    const QString stored = (co_await awaitFor(this, keychainRead(key->account))).value_or("");
    // Nothing may also mean a locked key ring, so the next need asks again.
    if (stored.isEmpty() || key->isKnown)
        co_return;
    m_configuration.*key->field = stored;
    key->isKnown = true;
    key->inFile.clear();
}

QCoro::Task<> AIConfigurationStore::requireKey(AIProviderType provider)
{
    co_await loadKey(provider);
    const auto key = std::ranges::find(m_keys, provider, &Key::provider);
    if (key != m_keys.end() && !key->isKnown && (m_configuration.*key->field).isEmpty()
        && co_await awaitFor(this, keychainContains(key->account)))
        throw AIError::serviceFailed("The key ring is locked. Unlock it and try again.");
}

QCoro::Task<> AIConfigurationStore::save(AIConfiguration configuration)
{
    for (Key &key : m_keys) {
        if (configuration.*key.field != m_configuration.*key.field)
            key.isKnown = key.isUnsaved = true;
    }
    m_configuration = configuration;

    // One failure must not keep the rest from being saved.
    std::exception_ptr failure;
    try {
        writeFile();
    } catch (const std::exception &) {
        failure = std::current_exception();
    }
    for (Key &key : m_keys) {
        try {
            if (key.isUnsaved || !key.inFile.isEmpty())
                co_await saveKey(&key);
        } catch (const std::exception &) {
            failure = std::current_exception();
        }
    }
    if (failure)
        std::rethrow_exception(failure);
}

QCoro::Task<> AIConfigurationStore::saveKey(Key *key)
{
    // A key in the key ring is newer than one in an old file.
    co_await loadKey(key->provider);
    const QString value = m_configuration.*key->field;
    // Unlike `keychainDelete`, this tells when it fails; no account's name begins with another's.
    co_await awaitFor(this, value.isEmpty() ? keychainDeleteAll(key->account) : keychainSave(value, key->account));
    key->isUnsaved = m_configuration.*key->field != value;
    key->inFile.clear();
    writeFile();
}

void AIConfigurationStore::writeFile()
{
    AIConfiguration written = m_configuration;
    for (const Key &key : m_keys)
        written.*key.field = (written.*key.field).isEmpty() ? QString() : key.inFile;
    m_file.save(written);
}
