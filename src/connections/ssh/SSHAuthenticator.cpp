#include "connections/ssh/SSHAuthenticator.h"

#include "connections/ssh/AgentSocket.h"
#include "connections/ssh/SSHSession.h"
#include "platform/files/Folders.h"

#include <QFile>
#include <QScopedValueRollback>
#include <cstring>
#include <span>

namespace {

using Reason = SSHTunnelError::AuthFailureReason;

void checkLogin(const SSHSession &session, int result, Reason whenRefused)
{
    if (result != 0)
        throw session.isLost() ? SSHTunnelError::noAnswerDuringLogin()
                               : SSHTunnelError::authenticationFailed(whenRefused);
}

/// What the thread's keyboard-interactive login answers.
thread_local const char *typedPassword = nullptr;

void answerPrompts(const char *, int, const char *, int, int count, const LIBSSH2_USERAUTH_KBDINT_PROMPT *,
                   LIBSSH2_USERAUTH_KBDINT_RESPONSE *responses, void **)
{
    for (LIBSSH2_USERAUTH_KBDINT_RESPONSE &response : std::span(responses, size_t(count)))
        response = { strdup(typedPassword), unsigned(strlen(typedPassword)) }; // the library frees it
}

class PasswordAuthenticator final : public SSHAuthenticator {
public:
    explicit PasswordAuthenticator(const QString &password) : m_password(password.toUtf8()) { }

    void authenticate(SSHSession &session, const QByteArray &user) const override
    {
        const QByteArrayList methods = offeredMethods(session, user);
        if (libssh2_userauth_authenticated(session.handle()))
            return; // the server wants no password
        // Some servers take a password only as the answer to a question of theirs.
        const bool isAsked = methods.contains("keyboard-interactive") && !methods.contains("password");
        const QScopedValueRollback typed(typedPassword, m_password.constData());
        const int result = session.complete([&] {
            return isAsked
                ? libssh2_userauth_keyboard_interactive_ex(session.handle(), user, unsigned(user.size()), answerPrompts)
                : libssh2_userauth_password_ex(session.handle(), user, unsigned(user.size()), m_password,
                                               unsigned(m_password.size()), nullptr);
        });
        checkLogin(session, result, Reason::password);
    }

private:
    static QByteArrayList offeredMethods(SSHSession &session, const QByteArray &user)
    {
        const char *methods = nullptr;
        session.complete([&] {
            methods = libssh2_userauth_list(session.handle(), user, unsigned(user.size()));
            const bool isAnswered = methods || libssh2_userauth_authenticated(session.handle());
            return isAnswered ? 0 : libssh2_session_last_errno(session.handle());
        });
        return QByteArray(methods).split(',');
    }

    QByteArray m_password;
};

class PublicKeyAuthenticator final : public SSHAuthenticator {
public:
    PublicKeyAuthenticator(const QString &privateKeyPath, const QString &passphrase)
        : m_privateKeyPath(expandTilde(privateKeyPath).toUtf8()),
          m_passphrase(passphrase.toUtf8())
    {
    }

    void authenticate(SSHSession &session, const QByteArray &user) const override
    {
        // Without the public half, the library derives it from the private one.
        const QByteArray publicKeyPath = m_privateKeyPath + ".pub";
        const char *publicKey = QFile::exists(publicKeyPath) ? publicKeyPath.constData() : nullptr;
        const int result = session.complete([&] {
            return libssh2_userauth_publickey_fromfile_ex(session.handle(), user, unsigned(user.size()), publicKey,
                                                          m_privateKeyPath, m_passphrase);
        });
        checkLogin(session, result, wasRefusedByServer(session, result) ? Reason::privateKey : Reason::unreadableKey);
    }

private:
    /// Else the key could not even sign. The library has one code for that and for a refused signature.
    static bool wasRefusedByServer(const SSHSession &session, int result)
    {
        char *words = nullptr;
        libssh2_session_last_error(session.handle(), &words, nullptr, 0);
        return result == LIBSSH2_ERROR_AUTHENTICATION_FAILED || QByteArrayView(words).contains("signature");
    }

    QByteArray m_privateKeyPath;
    QByteArray m_passphrase;
};

class AgentAuthenticator final : public SSHAuthenticator {
public:
    explicit AgentAuthenticator(const QString &socketPath) : m_socketPath(socketPath.toUtf8()) { }

    void authenticate(SSHSession &session, const QByteArray &user) const override
    {
        const std::unique_ptr<LIBSSH2_AGENT, decltype(&libssh2_agent_free)> agent(libssh2_agent_init(session.handle()),
                                                                                  libssh2_agent_free);
        if (agent && listIdentities(agent.get())) {
            libssh2_agent_publickey *identity = nullptr;
            while (libssh2_agent_get_identity(agent.get(), &identity, identity) == 0) {
                if (session.complete([&] { return libssh2_agent_userauth(agent.get(), user, identity); }) == 0)
                    return;
            }
        }
        throw SSHTunnelError::authenticationFailed(Reason::agentRejected);
    }

private:
    bool listIdentities(LIBSSH2_AGENT *agent) const
    {
        libssh2_agent_set_identity_path(agent, m_socketPath);
        return !m_socketPath.isEmpty() && libssh2_agent_connect(agent) == 0
            && libssh2_agent_list_identities(agent) == 0;
    }

    QByteArray m_socketPath;
};

}

QCoro::Task<std::shared_ptr<const SSHAuthenticator>> makeAuthenticator(SSHConfig config, std::optional<QString> secret)
{
    switch (config.authMethod) {
    case SSHAuthMethod::password: co_return std::make_shared<PasswordAuthenticator>(secret.value_or(""));
    case SSHAuthMethod::keyFile:
        co_return std::make_shared<PublicKeyAuthenticator>(config.keyPath.value_or("~/.ssh/id_rsa"),
                                                           secret.value_or(""));
    case SSHAuthMethod::agent:
        co_return std::make_shared<AgentAuthenticator>(co_await chooseAgentSocket(config.agentSocket));
    }
}
