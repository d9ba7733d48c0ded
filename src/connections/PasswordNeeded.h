#pragma once

#include "platform/Error.h"

/// A login was refused for want of a secret that this desktop has nowhere to keep.
class PasswordNeeded final : public Error {
public:
    PasswordNeeded()
        : Error("This desktop has no key ring, so no password is saved. Type it in the connection's editor.")
    {
    }

    /// Whether a password could have helped. Each driver words that in its own way, and few give a code.
    static bool mayExplain(const std::exception &failure);
};
