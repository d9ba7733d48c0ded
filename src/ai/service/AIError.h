#pragma once

#include "platform/Error.h"

class AIError final : public Error {
public:
    static AIError providerNotAvailable(const QString &name)
    {
        return AIError("AI provider '" + name + "' is not available");
    }
    static AIError requestFailed(const QString &message) { return AIError("AI request failed: " + message); }
    static AIError invalidResponse() { return AIError("Could not parse AI response"); }

private:
    using Error::Error;
};
