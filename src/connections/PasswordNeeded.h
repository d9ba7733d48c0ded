#pragma once

#include "platform/Error.h"

/// A login was refused for want of a secret that is not saved.
class PasswordNeeded final : public Error {
public:
    /// `refusal` is what the server said. It is missing where the desktop has nowhere to keep secrets.
    PasswordNeeded(const std::optional<QString> &refusal, bool isForSSH);

    bool hasKeyRing() const { return m_hasKeyRing; }
    /// Else it is the database that asks.
    bool isForSSH() const { return m_isForSSH; }

    /// Whether a password could have helped. Each driver words that in its own way, and few give a code.
    static bool mayExplain(const std::exception &failure);

private:
    bool m_hasKeyRing;
    bool m_isForSSH;
};
