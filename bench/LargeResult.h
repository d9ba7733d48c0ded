#pragma once

// Loading one large result through an engine, beside the bare client library and the database's own shell.

#include "Measuring.h"
#include "model/engine/DatabaseEngine.h"

#include <QProcess>
#include <QThreadPool>
#include <malloc.h>

struct LargeResult {
    /// The table `orders` has so many rows of 8 columns.
    static constexpr int rowCount = 1'000'000;
    static constexpr auto statement = "SELECT * FROM orders";

    /// The rows in the library's own form, which live as long as `result`.
    struct Loaded {
        std::shared_ptr<const void> result;
        qint64 rowCount = 0;
    };

    QString bareName;
    std::function<Loaded()> loadBare;
    /// A program and its arguments; it prints the rows.
    QStringList shell;
    // The most that our figure may be of the bare library's.
    double timeAim = 1;
    std::optional<double> memoryAim;

    void measure(SQLDatabaseEngine &engine) const
    {
        const auto loadOurs = [&engine] {
            // Without an event loop, whose polling would be measured too.
            const auto rows = engine.execute(statement).result().rows;
            return Loaded { rows, rows->count() };
        };
        QList<double> ourMemory, bareMemory;
        const QList<double> times = mediansInTurn({ [&] { return millisecondsOfLoading(loadOurs, ourMemory); },
                                                    [&] { return millisecondsOfLoading(loadBare, bareMemory); },
                                                    [&] { return millisecondsOf([this] { runShell(); }); } },
                                                  7);
        printHeading(displayName(engine.databaseType()) + ": 1,000,000 rows of 8 columns, until they can be shown");
        printFigure("Brindle", times[0], "ms");
        printFigure("bare " + bareName, times[1], "ms");
        printFigure(shell.first(), times[2], "ms");
        printFigure("time against " + bareName, times[0] / times[1], "x", Aim::atMost, timeAim);
        printFigure("time against " + shell.first(), times[0] / times[2], "x", Aim::atMost, 1);

        const double ours = percentile(ourMemory, 0.5);
        const double bare = percentile(bareMemory, 0.5);
        printFigure("memory, Brindle", ours, "MB");
        printFigure("memory, bare " + bareName, bare, "MB");
        if (memoryAim)
            printFigure("memory against " + bareName, ours / bare, "x", Aim::atMost, *memoryAim);
    }

private:
    /// What `load` gives is held until the memory that it costs is noted.
    static double millisecondsOfLoading(const std::function<Loaded()> &load, QList<double> &megabytes)
    {
        QThreadPool::globalInstance()->waitForDone();
        malloc_trim(0);
        const double before = memoryMegabytes();
        Loaded held;
        const double milliseconds = millisecondsOf([&] { held = load(); });
        megabytes << memoryMegabytes() - before;
        if (held.rowCount != rowCount)
            throw Error("Not all rows were loaded");
        return milliseconds;
    }

    void runShell() const
    {
        QProcess process;
        process.setStandardOutputFile(QProcess::nullDevice());
        process.start(shell.first(), shell.mid(1));
        if (!process.waitForFinished(-1) || process.exitCode() != 0)
            throw Error(shell.first() + " failed: " + process.readAllStandardError());
    }
};
