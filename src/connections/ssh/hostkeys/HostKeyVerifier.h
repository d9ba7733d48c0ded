#pragma once

#include "connections/ssh/hostkeys/HostKey.h"
#include "platform/Asker.h"

#include <QCoroTask>
#include <QFuture>
#include <QStringList>
#include <functional>
#include <stop_token>

struct HostKeyQuestion {
    enum class Kind { unknownHost, keyChanged };

    Kind kind = Kind::unknownHost;
    /// With the port, unless that is 22.
    QString host;
    HostKey key;
    Asker asker {};
};

enum class HostKeyAnswer { refuse, connectOnce, trustAndSave };

/// Puts a key to the user. On a stop it takes the question back and answers `refuse`.
using HostKeyPrompt = std::function<QFuture<HostKeyAnswer>(const HostKeyQuestion &, std::stop_token)>;

/// Decides whether one server's key is trusted. Without a prompt only known keys are. For the main thread.
class HostKeyVerifier {
public:
    HostKeyVerifier(QString host, quint16 port, HostKeyPrompt prompt);

    /// A server has several keys: one of these types must be asked for, or a known server would look changed.
    QStringList knownKeyTypes() const;

    /// Throws SSHTunnelError unless the key is trusted, and UserCancelled on a stop.
    QCoro::Task<> verify(HostKey key, std::stop_token stop) const;

private:
    QString m_host;
    QString m_hostText;
    HostKeyPrompt m_prompt;
    QList<HostKey> m_keysOfPort;
    /// Also those of port 22, which vouch for another port but never speak against it: it may lead to another machine.
    QList<HostKey> m_trustedKeys;
};
