#pragma once

#include "platform/Error.h"

class AIError final : public Error {
public:
    /// No setting is to blame: the service was overloaded, or did not finish its answer.
    bool isServicesFault() const { return m_isServicesFault; }

    static AIError notSetUp(const QString &provider, const QString &missing)
    {
        return AIError("AI provider '" + provider + "' is not available: " + missing + " is missing");
    }
    static AIError requestFailed(const QString &message) { return AIError("AI request failed: " + message); }
    static AIError serviceFailed(const QString &message)
    {
        AIError error = requestFailed(message);
        error.m_isServicesFault = true;
        return error;
    }
    static AIError cutOff() { return serviceFailed("The answer was cut off, because it grew too long."); }
    static AIError invalidResponse() { return AIError("Could not parse AI response"); }

private:
    using Error::Error;

    bool m_isServicesFault = false;
};
