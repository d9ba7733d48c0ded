#pragma once

#include "platform/Error.h"
#include "platform/RawValue.h"
#include "snapshot/copy/privacy/SnapshotColumnID.h"

/// What becomes of the values of one column on their way into a snapshot.
struct SnapshotSanitizationRule {
    enum Kind {
        /// Kept, because nothing was decided.
        preserve,
        /// Kept, because the user said so.
        safeToPreserve,
        fakeEmail,
        fakeName,
        fakePhone,
        fakeIPAddress,
        shiftDate,
        redact,
        null,
        placeholder,
    };

    SnapshotSanitizationRule(Kind kind = preserve, QString text = {}) : kind(kind), text(std::move(text)) { }

    bool keepsValues() const { return kind == preserve || kind == safeToPreserve; }
    bool operator==(const SnapshotSanitizationRule &) const = default;

    Kind kind;
    /// What `placeholder` writes.
    QString text;
};

constexpr auto rawValues(SnapshotSanitizationRule::Kind)
{
    return std::array { "preserve",      "safeToPreserve", "fakeEmail", "fakeName", "fakePhone",
                        "fakeIPAddress", "shiftDate",      "redact",    "null",     "placeholder" };
}

/// A column without an entry is copied unchanged.
using SnapshotSanitizationRules = QHash<SnapshotColumnID, SnapshotSanitizationRule>;

/// The columns whose substitutes a database did not take. For each constraint that refused them there is a list of what
/// it compares the column with; a unique index has none.
using SnapshotRefusals = QHash<SnapshotColumnID, QList<QStringList>>;

class SnapshotPrivacyError final : public Error {
public:
    static SnapshotPrivacyError unresolvedColumns(const QList<SnapshotColumnID> &columns);
    static SnapshotPrivacyError nullNotAllowed(const SnapshotColumnID &column);
    static SnapshotPrivacyError relationshipRuleMismatch(const QList<SnapshotColumnID> &columns);
    static SnapshotPrivacyError unsupportedSanitization(const SnapshotColumnID &column, const QString &reason);

    bool isAboutUnresolvedColumns() const { return m_isAboutUnresolvedColumns; }

private:
    using Error::Error;

    bool m_isAboutUnresolvedColumns = false;
};
