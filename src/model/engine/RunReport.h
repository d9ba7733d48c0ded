#pragma once

#include <QString>
#include <optional>

/// How something ended that the user has run.
enum class RunEnd {
    /// It never began.
    refused,
    /// The message also says what of it stays done.
    stopped,
    failed,
    done,
    /// The line or the stop has left open whether the server carried it out.
    unknown,
};

template <typename Answer = void> struct RunReport;

template <> struct RunReport<void> {
    RunEnd end = RunEnd::refused;
    /// For the user. Empty where they know already: they said no, or pressed twice. When it is done, it can only say what
    /// the session lacks.
    QString message {};
    /// Where it may only read: it would change something, and nothing has happened.
    bool wouldChange = false;
    /// The message is of no use any more once the user has connected again.
    bool isConnectionLost = false;
};

template <typename Answer> struct RunReport : RunReport<void> {
    /// Present exactly when it is done.
    std::optional<Answer> answer {};
};
