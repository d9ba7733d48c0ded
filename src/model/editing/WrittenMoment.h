#pragma once

#include <QDate>
#include <QStringList>

/// A date, a time or both, as people and servers write them: "2026-05-13 09:30:00+02", "13.05.2026", "May 13, 9:30 pm 2026".
struct WrittenMoment {
    explicit WrittenMoment(QString text);

    /// The days as which one reader or another may take it: two for "03.04.2026". None without a whole date.
    QList<QDate> dates;
    /// Zero without a time.
    qint64 microseconds = 0;
    /// "+05:30" or "CET"; empty without one.
    QString zone;
    /// What is neither of a date nor of a time.
    QStringList others;

    /// Whether they are the same day and time, wherever each of them stands.
    bool hasSameTime(const WrittenMoment &other) const
    {
        return dates == other.dates && microseconds == other.microseconds && others == other.others;
    }
};
