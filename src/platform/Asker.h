#pragma once

#include <QString>
#include <memory>
#include <stop_token>

/// Somebody other than the person at the keyboard who causes a question, like an agent. Without a request it is that
/// person.
struct Asker {
    /// The question begins with it, like "An AI agent wants to connect to “Ledger”."
    QString request;
    /// Takes the question back.
    std::stop_token gone {};
    /// Refers to the question while it is open, if the asker must say that it waits.
    std::shared_ptr<std::weak_ptr<const void>> question {};

    explicit operator bool() const { return !request.isEmpty(); }
};
