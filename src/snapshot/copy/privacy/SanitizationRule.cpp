#include "snapshot/copy/privacy/SanitizationRule.h"

namespace {

QString listed(const QList<SnapshotColumnID> &columns)
{
    QStringList descriptions;
    for (const SnapshotColumnID &column : columns)
        descriptions.append(column.description());
    return descriptions.join(", ");
}

}

SnapshotPrivacyError SnapshotPrivacyError::unresolvedColumns(const QList<SnapshotColumnID> &columns)
{
    SnapshotPrivacyError error("Privacy review is incomplete for: " + listed(columns) + '.');
    error.m_isAboutUnresolvedColumns = true;
    return error;
}

SnapshotPrivacyError SnapshotPrivacyError::nullNotAllowed(const SnapshotColumnID &column)
{
    return SnapshotPrivacyError("Cannot sanitize " + column.description()
                                + " as NULL because the database column is NOT NULL.");
}

SnapshotPrivacyError SnapshotPrivacyError::relationshipRuleMismatch(const QList<SnapshotColumnID> &columns)
{
    return SnapshotPrivacyError("Related FK columns must use the same sanitization rule: " + listed(columns) + '.');
}

SnapshotPrivacyError SnapshotPrivacyError::unsupportedSanitization(const SnapshotColumnID &column,
                                                                   const QString &reason)
{
    return SnapshotPrivacyError("Cannot safely sanitize " + column.description() + ": " + reason + '.');
}
