#include "cloud/CloudSecrets.h"

#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "platform/UUID.h"
#include "platform/json/JsonFields.h"

namespace {

QString prefixOf(const QUuid &accountID) { return "cloud." + uuidText(accountID) + '.'; }

QString tokensAccount(const QUuid &accountID) { return prefixOf(accountID) + "tokens"; }

void tokenFields(auto &tokens, const auto &field)
{
    field("accessToken", tokens.accessToken);
    field("refreshToken", tokens.refreshToken);
    field("expiresAt", tokens.expiresAt);
}

/// Reading and deleting pass over a secret that is out of reach as if there were none.
QCoro::Task<> requireAbsent(QString account)
{
    if (co_await asTask(keychainContains(account)))
        throw Error("The key ring is locked. Unlock it and try again.");
    if (!co_await asTask(hasKeyRing()))
        throw Error("This desktop has no key ring, in which a cloud account keeps its sign-in.");
}

}

QString CloudSecrets::passwordAccount(const CloudProject &project)
{
    return prefixOf(project.accountID) + "dbpassword." + project.id;
}

QCoro::Task<std::optional<QString>> CloudSecrets::read(QString account)
{
    if (const auto secret = co_await asTask(keychainRead(account)))
        co_return secret;
    co_await requireAbsent(account);
    co_return std::nullopt;
}

QCoro::Task<> CloudSecrets::remove(QString account)
{
    co_await asTask(keychainDelete(account));
    co_await requireAbsent(account);
}

QCoro::Task<std::optional<OAuthTokens>> CloudSecrets::loadTokens(QUuid accountID)
{
    const auto stored = co_await read(tokensAccount(accountID));
    try {
        OAuthTokens tokens;
        tokenFields(tokens, FieldReader { parseJson(stored.value_or("").toUtf8()) });
        co_return tokens;
    } catch (const std::exception &) {
        co_return std::nullopt;
    }
}

QFuture<void> CloudSecrets::saveTokens(const OAuthTokens &tokens, const QUuid &accountID)
{
    Json json;
    tokenFields(tokens, FieldWriter { json });
    return keychainSave(jsonBytes(json), tokensAccount(accountID));
}

QFuture<void> CloudSecrets::removeAll(const QUuid &accountID) { return keychainDeleteAll(prefixOf(accountID)); }
