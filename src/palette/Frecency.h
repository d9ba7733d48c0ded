#pragma once

#include "platform/Timestamp.h"

#include <QHash>

/// How often and how lately each item was chosen. It is kept among the settings.
class Frecency {
public:
    /// Reads the uses of the last 90 days. What cannot be read counts as none.
    explicit Frecency(Timestamp now = currentTimestamp());

    /// 1 for an item that was never chosen. Each use adds 1, which fades by a factor of e in a week.
    double score(const QString &id) const;
    void recordUse(const QString &id);

private:
    struct Entry {
        qint64 useCount = 0;
        Timestamp lastUsed;
    };

    Timestamp m_now;
    QHash<QString, Entry> m_entries;
};
