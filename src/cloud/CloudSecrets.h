#pragma once

#include "cloud/CloudProject.h"

#include <QCoroTask>
#include <QFuture>

/// What a cloud account logs in with.
struct OAuthTokens {
    QString accessToken;
    QString refreshToken;
    Timestamp expiresAt;
};

/// Where the secrets of cloud accounts lie in the Keychain. They lie nowhere else.
namespace CloudSecrets {

/// That of the Supabase application, which all accounts share.
inline constexpr auto clientSecretAccount = "cloud.supabase.client-secret";

QString passwordAccount(const CloudProject &project);

/// Nothing only when there is no such secret. Throws when the key ring is missing or stays locked, so that a secret
/// which is merely out of reach is not taken for lost.
QCoro::Task<std::optional<QString>> read(QString account);
/// Throws as `read` does, and then the secret stays.
QCoro::Task<> remove(QString account);

/// As `read`; tokens that make no sense count as none.
QCoro::Task<std::optional<OAuthTokens>> loadTokens(QUuid accountID);

// These two throw KeychainError.
QFuture<void> saveTokens(const OAuthTokens &tokens, const QUuid &accountID);
/// The tokens and the passwords of all projects, also of those that are not listed now.
QFuture<void> removeAll(const QUuid &accountID);

}
