#pragma once

#include "platform/Error.h"

class AIError final : public Error {
public:
    /// No setting is to blame: the service was overloaded or silent, refused, or did not finish its answer.
    bool isServicesFault() const { return m_isServicesFault; }

    static AIError notSetUp(const QString &provider, const QString &missing)
    {
        return AIError("AI provider '" + provider + "' is not available: " + missing + " is missing");
    }
    static AIError requestFailed(const QString &message) { return AIError("AI request failed: " + message); }
    static AIError serviceFailed(const QString &message) { return servicesFault(requestFailed(message)); }
    static AIError cutOff() { return serviceFailed("The answer was cut off, because it grew too long."); }
    static AIError brokenOff() { return serviceFailed("The answer broke off."); }
    static AIError empty() { return serviceFailed("The answer was empty."); }
    /// In the words of the model or its service.
    static AIError refused(const QString &words) { return servicesFault(AIError("The service refused: " + words)); }
    static AIError timedOut(const Error &error) { return servicesFault(AIError(error.message())); }
    static AIError invalidResponse() { return AIError("Could not parse AI response"); }

private:
    using Error::Error;

    static AIError servicesFault(AIError error)
    {
        error.m_isServicesFault = true;
        return error;
    }

    bool m_isServicesFault = false;
};
