#include "connections/ssh/hostkeys/HostKeyVerifier.h"

#include "connections/ssh/SSHTunnelError.h"
#include "connections/ssh/hostkeys/HostKeyStore.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"

HostKeyVerifier::HostKeyVerifier(QString host, quint16 port, HostKeyPrompt prompt)
    : m_host(std::move(host)),
      m_hostText(HostKeyStore::hostText(m_host, port)),
      m_prompt(std::move(prompt)),
      m_keysOfPort(HostKeyStore::knownKeys(m_hostText)),
      m_trustedKeys(m_keysOfPort)
{
    if (port != HostKeyStore::defaultPort)
        m_trustedKeys += HostKeyStore::knownKeys(m_host);
}

QStringList HostKeyVerifier::knownKeyTypes() const
{
    QStringList types;
    for (const HostKey &key : m_trustedKeys)
        types.append(key.type);
    return types;
}

QCoro::Task<> HostKeyVerifier::verify(HostKey key, std::stop_token stop) const
{
    if (HostKeyStore::isRevoked(key))
        throw SSHTunnelError::hostKeyRevoked(m_host, key.fingerprint());
    if (m_trustedKeys.contains(key)) {
        logInfo("HostKeyVerifier", "Host key match for " + m_hostText);
        co_return;
    }
    const bool hasChanged = !m_keysOfPort.isEmpty();
    if (hasChanged)
        logError("HostKeyVerifier", "Host key MISMATCH for " + m_hostText);
    else
        logInfo("HostKeyVerifier", "Unknown host: " + m_hostText);

    using enum HostKeyQuestion::Kind;
    HostKeyAnswer answer = HostKeyAnswer::refuse;
    if (m_prompt)
        answer = co_await asTask(m_prompt({ hasChanged ? keyChanged : unknownHost, m_hostText, key }, stop));
    throwIfStopped(stop);
    if (answer == HostKeyAnswer::refuse) {
        throw hasChanged ? SSHTunnelError::hostKeyMismatch(m_host, "stored key", key.fingerprint())
                         : SSHTunnelError::hostKeyVerificationFailed();
    }
    if (answer == HostKeyAnswer::trustAndSave)
        HostKeyStore::saveHostKey(m_hostText, key);
}
