#pragma once

// What the benchmarks share: clocks, memory, and one form for a figure beside its reference.

#include "platform/files/Files.h"

#include <QElapsedTimer>
#include <QList>
#include <QRegularExpression>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <functional>

inline double millisecondsOf(const std::function<void()> &action)
{
    QElapsedTimer timer;
    timer.start();
    action();
    return double(timer.nsecsElapsed()) / 1e6;
}

/// In milliseconds. On a busy machine only the processor's figure says something about the program.
struct LongestPause {
    void note(const std::function<void()> &action)
    {
        const double before = processorTime();
        byClock = std::max(byClock, millisecondsOf(action));
        ofProcessor = std::max(ofProcessor, processorTime() - before);
    }

    static double processorTime()
    {
        timespec time {};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    }

    double byClock = 0;
    double ofProcessor = 0;
};

/// `share` 0.5 is the median, 1 the worst.
inline double percentile(QList<double> figures, double share)
{
    std::ranges::sort(figures);
    return figures[qRound(share * double(figures.size() - 1))];
}

/// Runs the contestants in turn, so that a machine whose speed drifts treats all alike, and gives the median of the
/// figures that each returned.
inline QList<double> mediansInTurn(const QList<std::function<double()>> &contestants, int rounds = 5)
{
    QList<QList<double>> figures(contestants.size());
    for (int round = 0; round < rounds; ++round) {
        for (qsizetype index = 0; index < contestants.size(); ++index)
            figures[index] << contestants[index]();
    }
    QList<double> medians;
    for (const QList<double> &own : figures)
        medians << percentile(own, 0.5);
    return medians;
}

/// A line of /proc/PROCESS/status: "VmRSS" is the resident memory now, "VmHWM" its peak.
inline double memoryMegabytes(const QString &field = "VmRSS", const QString &process = "self")
{
    const QString status = readFile("/proc/" + process + "/status").value_or("");
    return QRegularExpression(field + R"(:\s*(\d+))").match(status).captured(1).toDouble() / 1024;
}

inline void printHeading(const QString &text) { std::printf("\n%s\n", qUtf8Printable(text)); }

inline void printFigure(const QString &name, double figure, const char *unit)
{
    std::printf("  %-58s %10.2f %s\n", qUtf8Printable(name), figure, unit);
    std::fflush(stdout);
}

enum class Aim { atMost, atLeast };

inline void printFigure(const QString &name, double figure, const char *unit, Aim aim, double limit)
{
    const bool isMet = aim == Aim::atMost ? figure <= limit : figure >= limit;
    std::printf("  %-58s %10.2f %-5s aim: %s %g, %s\n", qUtf8Printable(name), figure, unit,
                aim == Aim::atMost ? "at most" : "at least", limit, isMet ? "met" : "MISSED");
    std::fflush(stdout);
}
