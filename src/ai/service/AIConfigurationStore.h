#pragma once

#include "ai/service/AIConfiguration.h"
#include "platform/json/JsonFile.h"

#include <QCoroTask>
#include <QObject>

/// The configuration in force and where it lasts: ai_config.json, and the key ring for the three API keys.
class AIConfigurationStore final : public QObject {
    Q_OBJECT
public:
    /// Reads the file. The key ring may ask to be unlocked, so it is left alone until a key is needed.
    AIConfigurationStore();

    const AIConfiguration &configuration() const { return m_configuration; }

    /// Fills in the provider's key, if it has one that is not known yet.
    QCoro::Task<> loadKey(AIProviderType provider);
    /// The same for a request. Throws AIError when there is a key and the key ring does not give it.
    QCoro::Task<> requireKey(AIProviderType provider);
    /// In force at once, whether or not saving then fails.
    QCoro::Task<> save(AIConfiguration configuration);

private:
    struct Key {
        AIProviderType provider;
        QString AIConfiguration::*field;
        const char *account;
        /// Read from the key ring, or set by the user.
        bool isKnown = false;
        bool isUnsaved = false;
        /// Earlier versions wrote keys into the file. Such a one stays there until the key ring has one.
        QString inFile;
    };

    QCoro::Task<> saveKey(Key *key);
    void writeFile();

    JsonFile m_file;
    AIConfiguration m_configuration;
    std::array<Key, 3> m_keys;
};
