#pragma once

#include "platform/Error.h"

/// The account's tokens are missing or were not renewed: only a new sign-in helps.
class SignInExpired final : public Error {
public:
    SignInExpired() : Error("The sign-in has expired. Reconnect the account.") { }
};

class AlreadyLinked final : public Error {
public:
    explicit AlreadyLinked(const QString &userEmail)
        : Error(userEmail + " is already linked. Refresh it from the sidebar or Settings instead.")
    {
    }
};
