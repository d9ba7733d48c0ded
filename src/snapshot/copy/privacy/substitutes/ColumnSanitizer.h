#pragma once

#include "snapshot/copy/privacy/substitutes/KeyedDigest.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

/// Applies one rule to the values of one column.
class ColumnSanitizer {
public:
    /// `characterLimit` may be less than the column's own, where a related column is shorter.
    ColumnSanitizer(const QByteArray &key, SnapshotSanitizationRule rule, const SnapshotTableID &table,
                    ColumnDefinition column, qint64 characterLimit);

    /// Throws SnapshotPrivacyError.
    DatabaseValue operator()(const DatabaseValue &value) const;

private:
    void validateRule() const;
    DatabaseValue fakePhone(const DatabaseValue &value) const;
    DatabaseValue shiftDate(const DatabaseValue &value) const;
    DatabaseValue placeholder(const DatabaseValue &value) const;
    DatabaseValue redact(const DatabaseValue &value) const;
    DatabaseValue redactArray(const DatabaseValue &value) const;
    /// One value of the column's family, or one element where the column is an array.
    DatabaseValue redactSingle(const DatabaseValue &value) const;
    DatabaseValue textWithinLimit(const QString &text) const;
    [[noreturn]] void refuse(const QString &reason) const;

    KeyedDigest m_digest;
    SnapshotSanitizationRule m_rule;
    SnapshotColumnID m_id;
    ColumnDefinition m_column;
    SnapshotColumnType m_type;
    qint64 m_limit;
    int m_dateShiftDays;
};
