#pragma once

#include "platform/Asker.h"
#include "platform/Error.h"

#include <QCoroTask>
#include <QFuture>
#include <functional>
#include <optional>

// The secrets of the program, in the desktop's Secret Service and nowhere else. Each is found by its account name.
// Any of these may wait for the user to unlock the key ring, so all run in order on a thread of their own.

class KeychainError final : public Error {
public:
    static KeychainError saveFailed(int status, const QString &reason);
    static KeychainError deleteFailed(const QString &reason);
    static KeychainError noAnswer();

private:
    using Error::Error;
};

/// Whether this desktop has a Secret Service at all, locked or not.
QFuture<bool> hasKeyRing();

/// Whether it may be used for the asker. The desktop's own dialog takes the keyboard from whoever types, so while the
/// key ring is locked the user is asked first. Without a prompt the answer is then no.
QCoro::Task<bool> mayUseKeyRing(Asker asker);

/// Asks the user whether to unlock the key ring. The views hand it in.
using UnlockPrompt = std::function<QFuture<bool>(const Asker &asker)>;
void setUnlockPrompt(UnlockPrompt prompt);

/// Nothing when there is no such secret, no key ring, or the key ring stays locked.
QFuture<std::optional<QString>> keychainRead(QString account);

/// Whether there is such a secret, without reading it or unlocking anything.
QFuture<bool> keychainContains(QString account);

/// Replaces what the account held. Throws KeychainError.
QFuture<void> keychainSave(QString value, QString account);

/// A failure is only logged.
QFuture<void> keychainDelete(QString account);

/// Deletes the secrets of all accounts whose name begins so. Throws KeychainError.
QFuture<void> keychainDeleteAll(QString prefix);
