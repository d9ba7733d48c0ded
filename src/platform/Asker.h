#pragma once

#include <QString>
#include <stop_token>

/// Somebody other than the person at the keyboard who causes a question, like an agent. Without a request it is that
/// person.
struct Asker {
    /// The question begins with it, like "An AI agent wants to connect to “Ledger”."
    QString request;
    /// Takes the question back.
    std::stop_token gone {};

    explicit operator bool() const { return !request.isEmpty(); }
};
