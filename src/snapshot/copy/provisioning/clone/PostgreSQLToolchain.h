#pragma once

#include <QCoroTask>
#include <QStringList>
#include <optional>
#include <stop_token>

/// A `pg_dump` and the `psql` beside it, on this machine.
struct PostgreSQLToolchain {
    QString pgDump;
    QString psql;

    /// Older releases come first: the one nearest to the source writes the dump that its like reads best.
    static QStringList candidateDirectories();

    /// The first pair that is not older than `minimumMajor`, or does not tell its version. Fails only for a stop.
    static QCoro::Task<std::optional<PostgreSQLToolchain>>
    locate(std::optional<int> minimumMajor, std::stop_token stop = {}, QStringList folders = candidateDirectories());
};
