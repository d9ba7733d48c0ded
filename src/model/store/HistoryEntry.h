#pragma once

#include "platform/RawValue.h"
#include "platform/Timestamp.h"

/// One recorded run of a query.
struct HistoryEntry {
    enum class Status { success, error, cancelled };

    /// Absent until the entry is stored.
    std::optional<qint64> id;
    QString sql;
    /// The `uuidText` of the saved connection; empty when there was none.
    QString connectionId;
    QString databaseName;
    /// Stored to the millisecond.
    Timestamp executedAt = currentTimestamp();
    qint64 durationMs = 0;
    /// Negative where the server did not count them.
    qint64 rowsAffected = 0;
    Status status = Status::success;
    /// Of a success: what the server warned of.
    std::optional<QString> errorMessage;

    bool operator==(const HistoryEntry &) const = default;
};

constexpr auto rawValues(HistoryEntry::Status) { return std::array { "success", "error", "cancelled" }; }
