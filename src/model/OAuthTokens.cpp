#include "model/OAuthTokens.h"

#include "platform/Await.h"
#include "platform/Keychain.h"
#include "platform/UUID.h"
#include "platform/json/Json.h"

static QString tokensAccount(const QUuid &accountID) { return "cloud." + uuidText(accountID) + ".tokens"; }

QCoro::Task<std::optional<OAuthTokens>> keychainLoadTokens(QUuid accountID)
{
    const auto stored = co_await asTask(keychainRead(tokensAccount(accountID)));
    try {
        const Json json = parseJson(stored.value_or("").toUtf8());
        co_return OAuthTokens { json.at("accessToken").get<QString>(), json.at("refreshToken").get<QString>(),
                                json.at("expiresAt").get<Timestamp>() };
    } catch (const std::exception &) {
        co_return std::nullopt;
    }
}

QFuture<void> keychainSaveTokens(const OAuthTokens &tokens, const QUuid &accountID)
{
    const Json json { { "accessToken", tokens.accessToken },
                      { "refreshToken", tokens.refreshToken },
                      { "expiresAt", tokens.expiresAt } };
    return keychainSave(jsonBytes(json), tokensAccount(accountID));
}
