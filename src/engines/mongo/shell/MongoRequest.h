#pragma once

#include "platform/RawValue.h"

#include <QStringList>
#include <optional>
#include <variant>

enum class ExplainVerbosity { queryPlanner, executionStats, allPlansExecution };
constexpr auto rawValues(ExplainVerbosity)
{
    return std::array { "queryPlanner", "executionStats", "allPlansExecution" };
}

struct FindOptions {
    // Extended JSON; an empty text counts as absent.
    std::optional<QString> sort;
    std::optional<QString> projection;
    // Sent only when greater than 0.
    std::optional<qint64> limit;
    std::optional<qint64> skip;

    bool operator==(const FindOptions &) const = default;
};

/// One statement of the shell language. Filters, projections, stages and commands are Extended JSON.
struct MongoRequest {
    struct Find {
        QString collection;
        QString filter = "{}";
        FindOptions options;

        bool operator==(const Find &) const = default;
    };

    struct FindOne {
        QString collection;
        QString filter = "{}";
        std::optional<QString> projection;

        Find asFind() const { return { collection, filter, { .projection = projection, .limit = 1 } }; }
        bool operator==(const FindOne &) const = default;
    };

    struct Aggregate {
        QString collection;
        QStringList pipeline;

        bool operator==(const Aggregate &) const = default;
    };

    struct Count {
        QString collection;
        QString filter = "{}";

        bool operator==(const Count &) const = default;
    };

    struct Distinct {
        QString collection;
        QString field;
        QString filter = "{}";

        bool operator==(const Distinct &) const = default;
    };

    struct RunCommand {
        QString commandJSON;

        bool operator==(const RunCommand &) const = default;
    };

    using Operation = std::variant<Find, FindOne, Aggregate, Count, Distinct, RunCommand>;

    Operation operation;
    /// Present when the statement ends with `.explain()`: it then asks for the operation's plan.
    std::optional<ExplainVerbosity> explain;

    bool operator==(const MongoRequest &) const = default;
};
