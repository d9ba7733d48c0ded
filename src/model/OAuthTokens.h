#pragma once

#include "platform/Timestamp.h"

#include <QCoroTask>
#include <QFuture>
#include <QUuid>

/// What a cloud account logs in with. It is kept in the Keychain only.
struct OAuthTokens {
    QString accessToken;
    QString refreshToken;
    Timestamp expiresAt;

    bool operator==(const OAuthTokens &) const = default;
};

/// Nothing when there are none, or none that can be read.
QCoro::Task<std::optional<OAuthTokens>> keychainLoadTokens(QUuid accountID);
QFuture<void> keychainSaveTokens(const OAuthTokens &tokens, const QUuid &accountID);
