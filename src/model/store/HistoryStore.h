#pragma once

#include "model/store/HistoryEntry.h"

#include <QFuture>

class AppDatabase;

/// The query history. A store is a handle to its database: cheap to copy, and free to go while its work runs.
class HistoryStore {
public:
    static constexpr int maxEntries = 10'000;

    explicit HistoryStore(AppDatabase &database) : m_database(&database) { }
    static HistoryStore shared();

    /// Also drops the oldest entries beyond `maxEntries`.
    QFuture<void> add(const HistoryEntry &entry) const;

    /// Newest first.
    QFuture<QList<HistoryEntry>> recent(int limit = 500, int offset = 0) const;
    /// The entries that hold any of the query's words as a whole word, newest first. A query without a word gives
    /// the recent ones.
    QFuture<QList<HistoryEntry>> search(const QString &query, int limit = 500) const;
    QFuture<qint64> count() const;

    /// Whether it was there.
    QFuture<bool> remove(const HistoryEntry &entry) const;
    QFuture<void> clear() const;

private:
    AppDatabase *m_database;
};
